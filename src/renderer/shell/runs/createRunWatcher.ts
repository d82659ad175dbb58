import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { rfpScanGroupOf, SCAN_GROUP_DONE_STATUSES, type WatchedRun } from './watchedRun.ts';

type RunNews = { kind: 'run'; run: WatchedRun } | { kind: 'scanGroup'; groupId: string };

interface RunWatcher {
  /** What has ended since the list before. The first list says nothing: it has no list before it. */
  next: (runs: readonly WatchedRun[]) => RunNews[];
  /** A group had nothing to tell yet: a later list may bring it up again. */
  release: (groupId: string) => void;
}

/** Compares the run lists as they arrive. Runs of one group are news only together, once all are done. */
export function createRunWatcher(): RunWatcher {
  let previous = new Map<string, RunStatus>();
  const announced = new Set<string>();

  const isGroupDone = (runs: readonly WatchedRun[], groupId: string) =>
    runs.every((run) => rfpScanGroupOf(run) !== groupId || SCAN_GROUP_DONE_STATUSES.has(run.status));

  return {
    next(runs) {
      const news: RunNews[] = [];
      for (const run of runs) {
        const before = previous.get(run.id);
        if (before === undefined || !ACTIVE_RUN_STATUSES.has(before)) continue;
        const groupId = rfpScanGroupOf(run);
        if (groupId === undefined || run.status === 'interrupted') {
          if (!ACTIVE_RUN_STATUSES.has(run.status)) news.push({ kind: 'run', run });
        } else if (!announced.has(groupId) && isGroupDone(runs, groupId)) {
          announced.add(groupId);
          news.push({ kind: 'scanGroup', groupId });
        }
      }
      previous = new Map(runs.map(({ id, status }) => [id, status]));
      return news;
    },
    release: (groupId) => void announced.delete(groupId),
  };
}
