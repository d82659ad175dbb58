import { useEffect, useRef } from 'react';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { later, offered } from '../laterProcedures.ts';
import type { AdviceLine } from './homepage.ts';

/** Stands for a workspace that needs no advice. */
const ALL_SET = 'all-set';

export interface EducationAdvice {
  tip: AdviceLine | undefined;
  workspaceId: string;
  dismiss: () => void;
}

/** The one thing to tell the owner now. Counted once each time it comes into view. */
export function useEducationAdvice(visible = true): EducationAdvice {
  const workspaceId = useActiveProjectId();
  const utils = later.useUtils();
  const query = { workspaceId, kind: 'education' } as const;
  const { data, isError } = later.advice.list.useQuery(query, {
    staleTime: Infinity,
    refetchOnWindowFocus: false,
    enabled: offered.advice,
  });
  const dismissal = later.advice.dismiss.useMutation({
    onSuccess: () => utils.advice.list.invalidate(query),
  });
  const tip = data && !isError && data.id !== ALL_SET ? data : undefined;

  const { client } = utils;
  const tipId = tip?.id;
  const counted = useRef<string>(undefined);
  useEffect(() => {
    const key = `${workspaceId}:${tipId}`;
    if (!visible || tipId === undefined || counted.current === key) return;
    counted.current = key;
    // A showing that is not counted does no harm.
    client.advice.recordImpression.mutate({ workspaceId, id: tipId }).catch(() => {});
  }, [visible, workspaceId, tipId, client]);

  return { tip, workspaceId, dismiss: () => tip && dismissal.mutate({ workspaceId, id: tip.id }) };
}
