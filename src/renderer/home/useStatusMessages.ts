import { ACTIVE_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { runNotificationName, type WatchedRun } from '#renderer/shell/runs/watchedRun.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';

const isActive = ({ status }: WatchedRun) => ACTIVE_RUN_STATUSES.has(status);

/** What the agents are at, and what they did last. Says nothing in a workspace that has no work yet. */
export function useStatusMessages(runs: readonly WatchedRun[]): string[] {
  const now = useMinute();
  const active = runs.filter(isActive);
  // Those at work come first: the heading tells who waits.
  const working = active.filter(({ status }) => !WAITING_RUN_STATUSES.has(status));
  const [first, second] = working.length > 0 ? working : active;
  if (first) {
    const name = runNotificationName(first);
    if (working.length > 0)
      return [second ? `${working.length} tasks are under way` : `${name} is under way`];
    return [second ? `${active.length} tasks wait for you` : `${name} waits for you`];
  }
  const last = runs.find(({ status, endTime }) => status === 'completed' && endTime);
  return last?.endTime
    ? ['Nothing is under way', `${runNotificationName(last)} finished ${formatTimeAgo(last.endTime, now)}`]
    : [];
}
