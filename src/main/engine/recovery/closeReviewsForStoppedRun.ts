import { roomRuns } from '#main/contracts/engine.ts';
import { isProvided } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-recovery');

export function closeReviewsForStoppedRun(workspaceId: string, runId: string): void {
  if (!isProvided(roomRuns)) return;
  try {
    const closed = roomRuns.finalizeAbandonedProgramWorkSessions(workspaceId, runId);
    if (closed.length === 0) return;
    const statuses = closed.map(({ status }) => status);
    log.info({ runId, statuses }, 'Closed Program reviews left open by a stopped run');
  } catch (err) {
    log.warn({ err, runId }, 'Closing Program reviews after a stopped run failed (non-fatal)');
  }
}
