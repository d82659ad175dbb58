import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { IN_PROGRESS_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';

export type Answers = inferRouterOutputs<AppRouter>;
export type Job = Answers['jobs']['list'][number];
export type ListedRun = Answers['runs']['list'][number];

/** How often the lists of jobs and runs are read again while they show. */
export const LIST_POLL = { refetchInterval: 5000, staleTime: 0 };

export interface AttentionJob {
  id: string;
  name: string;
  triggerLabel: string | null;
  reason: 'failed' | 'overdue';
}

/** The jobs that need the owner, and the runs that are not over. A run may stand in several of the given lists. */
export function partitionRunAttention<Run extends { id: string; status: RunStatus }>(
  jobs: readonly Pick<Job, 'id' | 'name' | 'trigger' | 'latestRun' | 'overdue'>[],
  runs: readonly Run[],
): { attentionJobs: AttentionJob[]; inFlightRuns: Run[] } {
  const attentionJobs = jobs.flatMap(({ id, name, trigger, latestRun, overdue }): AttentionJob[] => {
    const hasFailed = latestRun?.status === 'failed';
    if (!overdue && !(hasFailed && trigger?.active)) return [];
    return [{ id, name, triggerLabel: trigger?.label ?? null, reason: hasFailed ? 'failed' : 'overdue' }];
  });
  const inFlightRuns = runs.filter(
    (run, index) =>
      IN_PROGRESS_RUN_STATUSES.has(run.status) && runs.findIndex(({ id }) => id === run.id) === index,
  );
  return { attentionJobs, inFlightRuns };
}
