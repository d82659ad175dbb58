import { roomRuns } from '#main/contracts/engine.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-recovery');

export function closeReviewsForStoppedRun(workspaceId: string, runId: string): void {
  try {
    const closed = roomRuns.finalizeAbandonedProgramWorkSessions(workspaceId, runId);
    if (closed.length === 0) return;
    const statuses = closed.map(({ status }) => status);
    log.info({ runId, statuses }, 'Closed Program reviews left open by a stopped run');
  } catch (err) {
    log.warn({ err, runId }, 'Closing Program reviews after a stopped run failed (non-fatal)');
  }
}
