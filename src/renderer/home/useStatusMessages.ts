import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { runNotificationName, type WatchedRun } from '#renderer/shell/runs/watchedRun.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';

const WAITING = new Set<RunStatus>(['awaiting_approval', 'awaiting_input', 'awaiting_step_advance']);

const isActive = ({ status }: WatchedRun) => ACTIVE_RUN_STATUSES.has(status);

/** What the agents are at, and what they did last. Says nothing in a workspace that has no work yet. */
export function useStatusMessages(runs: readonly WatchedRun[]): string[] {
  const now = useMinute();
  const active = runs.filter(isActive);
  const [first] = active;
  if (first) {
    const name = runNotificationName(first);
    if (active.length > 1) return [`${active.length} tasks are under way`];
    return [WAITING.has(first.status) ? `${name} waits for you` : `${name} is under way`];
  }
  const last = runs.find(({ status, endTime }) => status === 'completed' && endTime);
  return last?.endTime
    ? ['Nothing is under way', `${runNotificationName(last)} finished ${formatTimeAgo(last.endTime, now)}`]
    : [];
}
