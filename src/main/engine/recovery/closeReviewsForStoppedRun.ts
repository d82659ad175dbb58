/*
 * Tells the hosts of runs that this one has stopped, and only logs a failure so the caller can go
 * on.
 */
import { createLogger } from '#main/log/index.ts';
import { runHosts } from '../hosts.ts';

const log = createLogger('run-recovery');

export function closeReviewsForStoppedRun(workspaceId: string, runId: string): void {
  try {
    runHosts.stopped({ id: runId, workspaceId });
  } catch (err) {
    log.warn({ err, runId }, 'Closing Program reviews after a stopped run failed (non-fatal)');
  }
}
