import { and, eq } from 'drizzle-orm';
import { roomQueue, roomRuns } from '#main/contracts/engine.ts';
import { getDb, runSteps } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { nextQueuePlace } from '../queue/queuePlace.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { clearTransientRetry } from './stopRun.ts';

const log = createLogger('run-control');

/** The owner must look at the card before the run may go on. The message is written for him. */
export class UncertainOutcomeError extends Error {
  override readonly name = 'UncertainOutcomeError';

  constructor(cause?: unknown) {
    super('Check the uncertain QuickBooks outcome on this card before continuing its case.', { cause });
  }
}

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
  if (explicitContinue) continueRoomCase(run);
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

/** Lets a case run start although its room does not process cases by itself. */
function continueRoomCase(run: RunRow): void {
  const { id, workspaceId, roomId, roomItemId, inputs } = run;
  if (inputs.roomWorkRole !== 'case' || !roomId || !roomItemId || !roomQueue.roomQueueEnabled(roomId)) return;
  const programId = roomRuns.resolveProgramRoomRequestScope(workspaceId, id)?.programId;
  if (!programId) throw new UncertainOutcomeError();
  const { result: card } = roomRuns.getRoomRecord(workspaceId, programId, roomItemId);
  const state = card.expenseCandidate?.action?.state;
  if (
    card.resolutionBlocker?.kind === 'unconfirmed_external_write' ||
    state === 'submitting' ||
    state === 'outcome_unknown'
  ) {
    throw new UncertainOutcomeError();
  }
  writeRun(id, { inputs: { ...inputs, roomCaseExplicitContinue: true } });
}
