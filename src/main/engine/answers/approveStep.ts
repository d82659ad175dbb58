/*
 * Carries out the owner's yes or no on a waiting step. While the run still holds a gate in memory,
 * the decision resolves it, once a parked run has its capacity back. With no gate and no active
 * run, the decision works on the stored rows instead: an approval resumes the run, a rejection
 * ends it. A decision that finds neither situation is logged and dropped.
 */
import { eq } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { deliverLater, resumeParkedCapacity } from '../queue/parking.ts';
import { auditRunLifecycle } from '../recovery/auditRunLifecycle.ts';
import { closeReviewsForStoppedRun } from '../recovery/closeReviewsForStoppedRun.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { readRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { roomStreamEvents } from '../streams/RoomStreamEvents.ts';
import { clearTimeLimits, resumeTimeLimits } from '../timeLimits.ts';
import { consumeDecisions } from './runCommands.ts';

const log = createLogger('run-approvals');

export const REJECTED_ERROR = 'Rejected at the approval gate.';

export function approveStep(context: EngineContext, runId: string, stepId: string, approved: boolean): void {
  const { registers } = context;
  const resolve = registers.approvalGates.get(stepId);
  if (resolve) {
    // A refusal ends the run, which takes no place.
    const needsPlace = approved || isQueuedRoomRun(runId);
    // Nothing has been consumed or deleted yet, so the whole call can be repeated later. It then
    // looks up the gate afresh and does not resolve one that was settled in between.
    if (needsPlace && !resumeParkedCapacity(context, runId)) {
      deliverLater(context, runId, () => approveStep(context, runId, stepId, approved));
      return;
    }
    // The gate is removed before it is resolved: a second call for the same step finds none and
    // stops at the check on active runs.
    registers.approvalGates.delete(stepId);
    registers.returningRuns.delete(runId);
    // Also one that he has taken back while the run waited for its place.
    for (const type of ['approve', 'reject'] as const) consumeDecisions(runId, stepId, type);
    if (approved) resumeTimeLimits(context, runId);
    else clearTimeLimits(context, runId);
    resolve(approved);
    return;
  }
  // A run at work looks after its own rows; going on from here would set its step back or end it
  // underneath.
  if (registers.activeRuns.has(runId)) {
    log.debug({ runId, stepId }, 'approveStep: gate already consumed by concurrent call — ignoring');
    return;
  }
  const run = readRun(runId);
  // A run that does not exist stops here too, since its status is undefined.
  if (run?.status !== 'awaiting_approval' && run?.status !== 'interrupted') {
    log.debug({ runId, stepId }, 'approveStep: run not in a recoverable state — ignoring');
    return;
  }
  if (approved) goOnAfterRestart(context, run, stepId);
  else endAfterRestart(context, run, stepId);
}

/** The run asks again at this step and finds the stored approval. */
function goOnAfterRestart(context: EngineContext, { id, status }: RunRow, stepId: string): void {
  // The stored approval is left unconsumed here, because the resumed run has to find it when it
  // reaches the step again.
  getDb().update(runSteps).set({ status: 'pending' }).where(eq(runSteps.id, stepId)).run();
  if (status === 'awaiting_approval') stateMachine.transition(id, 'interrupted');
  context.engine.resumeRun(id);
}

function endAfterRestart(context: EngineContext, run: RunRow, stepId: string): void {
  const { id, workspaceId, status } = run;
  // No loop will come to take this rejection, so it is consumed here.
  consumeDecisions(id, stepId, 'reject');
  getDb()
    .update(runSteps)
    .set({ status: 'failed', endTime: timestamp(context.clock.now()) })
    .where(eq(runSteps.id, stepId))
    .run();
  // An interrupted run can't fail any more, and must not stay resumable either.
  const isInterrupted = status === 'interrupted';
  stateMachine.transition(id, isInterrupted ? 'cancelled' : 'failed', { error: REJECTED_ERROR });
  auditRunLifecycle(run, isInterrupted ? 'run.cancel' : 'run.fail', { reason: REJECTED_ERROR });
  closeReviewsForStoppedRun(workspaceId, id);
  context.engine.emitProgress(
    id,
    isInterrupted
      ? { type: 'run_cancelled', runId: id }
      : { type: 'run_failed', runId: id, error: REJECTED_ERROR },
  );
  roomStreamEvents.invalidateRun(id);
}
