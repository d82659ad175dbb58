import { keepPreviousData } from '@tanstack/react-query';
import { useCallback } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useKeptState } from '#renderer/ui/wayBack.ts';

const HOUR_MS = 3_600_000;
const SHOWN_BACK_MS = 72 * HOUR_MS;
const POLL_MS = 15_000;
const WHOLE_STACK = 50;

/** To the full hour, so that coming back to Home shows at once what was shown last. */
const stackStart = (now: number) =>
  new Date(Math.floor((now - SHOWN_BACK_MS) / HOUR_MS) * HOUR_MS).toISOString();

/** What waits for the owner, kept current. `complete`: as many cards as there may be, from the start. */
export function useDecisionStack({ complete = false }: { complete?: boolean } = {}) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  // A page that stays open for days must not go on with what was new on its first.
  const since = stackStart(useMinute());
  const [showAll, setShowAll] = useKeptState('all decisions', false);
  const { data, isLoading, error } = api.home.decisionStack.useQuery(
    { workspaceId, since, ...((showAll || complete) && { cap: WHOLE_STACK }) },
    { refetchInterval: POLL_MS, refetchOnMount: 'always', placeholderData: keepPreviousData },
  );
  const onResolved = useCallback(() => {
    for (const list of [
      utils.home.decisionStack,
      utils.runs.listPending,
      utils.todos.queueItems,
      // Home's own glance at the to-dos.
      utils.todos.list,
      utils.rfp.listOpportunities,
    ])
      void list.invalidate();
  }, [utils]);
  return { data, isLoading, error, onResolved, showAll, setShowAll };
}
