/*
 * Supplies the current tip for the active workspace, records that it was shown, and offers a way
 * to dismiss it. A dismissal invalidates the query, which fetches the next tip; with an infinite
 * stale time and no refetch on focus, the tip otherwise stays put.
 */
import { useEffect, useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { type AdviceLine, ALL_SET } from '#shared/homepage.ts';

export interface EducationAdvice {
  tip: AdviceLine | undefined;
  workspaceId: string;
  dismiss: () => void;
}

/** The one thing to tell the owner now. Counted once each time it comes into view. */
export function useEducationAdvice(visible = true): EducationAdvice {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const query = { workspaceId, kind: 'education' } as const;
  const { data, isError } = api.advice.list.useQuery(query, {
    staleTime: Infinity,
    refetchOnWindowFocus: false,
  });
  const dismissal = api.advice.dismiss.useMutation({
    onSuccess: () => utils.advice.list.invalidate(query),
  });
  // A failed refetch can leave the old tip in `data`, so `isError` is checked as well.
  const tip = data && !isError && data.id !== ALL_SET ? data : undefined;

  const { client } = utils;
  const tipId = tip?.id;
  const counted = useRef<string>(undefined);
  useEffect(() => {
    // Set before the call, so a failure is not retried. Only the last key is kept: hiding and
    // reshowing a tip adds nothing, but a, b, a counts three times.
    const key = `${workspaceId}:${tipId}`;
    if (!visible || tipId === undefined || counted.current === key) return;
    counted.current = key;
    // A showing that is not counted does no harm.
    client.advice.recordImpression.mutate({ workspaceId, id: tipId }).catch(() => {});
  }, [visible, workspaceId, tipId, client]);

  return { tip, workspaceId, dismiss: () => tip && dismissal.mutate({ workspaceId, id: tip.id }) };
}
