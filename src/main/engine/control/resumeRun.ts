import { and, eq } from 'drizzle-orm';
import { getDb, runSteps } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts } from '../hosts.ts';
import { nextQueuePlace } from '../queue/queuePlace.ts';
import { readRun, writeRun } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { clearTransientRetry } from './stopRun.ts';

const log = createLogger('run-control');

export function resumeRun(context: EngineContext, runId: string, explicitContinue = false): void {
  const { registers } = context;
  const run = readRun(runId);
  if (!run) {
    log.error({ runId }, 'resumeRun: run not found');
    return;
  }
  if (run.status !== 'paused' && run.status !== 'interrupted' && run.status !== 'queued') {
    log.warn({ runId, status: run.status }, 'resumeRun: invalid status');
    return;
  }
  if (explicitContinue) runHosts.takeUp(run);
  clearTransientRetry(context, runId);
  if (run.autoApproveAll) registers.autoApproveRuns.add(runId);
  if (run.autoApproveTools) registers.autoApproveToolsForRun.add(runId);
  // A step that waited for its approval asks again, unless the answer has been stored meanwhile.
  getDb()
    .update(runSteps)
    .set({ status: 'pending' })
    .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'awaiting_approval')))
    .run();
  if (run.status !== 'queued') stateMachine.transition(runId, 'queued');
  // Left in place, it would make the owner's next pause read as one of the budget, which ends by itself.
  const { roomBudgetPause, ...inputs } = readRun(runId)?.inputs ?? {};
  writeRun(runId, { queuedAt: nextQueuePlace(context), ...(roomBudgetPause !== undefined && { inputs }) });
  context.engine.startRun(runId, run.status !== 'queued');
}
