import type { workflowRuns } from '#main/db/index.ts';

type RunStatus = (typeof workflowRuns.$inferSelect)['status'];

export interface JobStats {
  jobsStarted: number;
  jobsFinished: number;
  /** Finished without errors. */
  jobsClean: number;
  jobsFailed: number;
}

/** Dollars to cents. */
export const round2 = (amount: number): number => Math.round(amount * 100) / 100;

/** It is a whole percentage, and null of nothing. */
export const pct = (part: number, whole: number): number | null =>
  whole === 0 ? null : Math.round((part / whole) * 100);

/** In whole percent; null when there is nothing to compare with. */
export const changePct = (current: number, previous: number): number | null =>
  previous > 0 ? pct(current - previous, previous) : null;

export const finishedCount = (statuses: readonly RunStatus[]): number =>
  statuses.filter((status) => status === 'completed' || status === 'completed_with_errors').length;

export function armJobStats(runs: readonly { status: RunStatus }[]): JobStats {
  return {
    jobsStarted: runs.length,
    jobsFinished: finishedCount(runs.map(({ status }) => status)),
    jobsClean: runs.filter(({ status }) => status === 'completed').length,
    jobsFailed: runs.filter(({ status }) => status === 'failed').length,
  };
}
