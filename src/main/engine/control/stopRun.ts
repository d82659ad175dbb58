/*
 * Stops one run, either to go on later or for good. Both ways first end the loop and drop its
 * registers, then ask the state machine for the new status. Only when that is accepted are
 * progress listeners and the room stream told, so a run that had already ended causes no second
 * announcement.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, runSteps } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts } from '../hosts.ts';
import { unparkRun } from '../queue/parking.ts';
import { auditRunLifecycle } from '../recovery/auditRunLifecycle.ts';
import { closeReviewsForStoppedRun } from '../recovery/closeReviewsForStoppedRun.ts';
import { readRun } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { roomStreamEvents } from '../streams/RoomStreamEvents.ts';
import { clearTimeLimits } from '../timeLimits.ts';

const log = createLogger('run-control');

export function pauseRun(context: EngineContext, runId: string): void {
  stopLoop(context, runId);
  clearTimeLimits(context, runId);
  const db = getDb();
  for (const { id } of db.select({ id: runSteps.id }).from(runSteps).where(eq(runSteps.runId, runId)).all()) {
    // Approval gates are keyed by step id, not run id, so the steps are read first. A waiter gets
    // `false` instead of waiting on a paused run.
    context.registers.approvalGates.get(id)?.(false);
    context.registers.approvalGates.delete(id);
  }
  // Steps caught in the middle go back to `pending`; steps with another status keep it.
  db.update(runSteps)
    .set({ status: 'pending' })
    .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'running')))
    .run();
  try {
    stateMachine.transition(runId, 'paused');
  } catch (err) {
    log.debug({ err, runId }, 'pauseRun: transition failed (run may already be terminal)');
    return;
  }
  context.engine.emitProgress(runId, { type: 'run_paused', runId });
  roomStreamEvents.invalidateRun(runId);
}

export function cancelRun(context: EngineContext, runId: string): void {
  stopLoop(context, runId);
  try {
    // The open question is cleared together with the change of status.
    stateMachine.transition(runId, 'cancelled', { pendingInput: null });
  } catch (err) {
    log.debug({ err, runId }, 'cancelRun: transition failed (run may already be terminal)');
    return;
  }
  // Read after the transition, so the audit gets the run as it now stands.
  const run = readRun(runId);
  if (run) {
    auditRunLifecycle(run, 'run.cancel', { reason: 'Cancelled by user' });
    closeReviewsForStoppedRun(run.workspaceId, runId);
  }
  context.engine.emitProgress(runId, { type: 'run_cancelled', runId });
  roomStreamEvents.invalidateRun(runId);
}

/** The loop ends at its next look at the signal; the status is the caller's. */
function stopLoop(context: EngineContext, runId: string): void {
  const { registers } = context;
  clearTransientRetry(context, runId);
  const run = readRun(runId);
  // The host hears of the stop before the abort reaches the loop.
  if (run) runHosts.stopping(run);
  registers.activeRuns.get(runId)?.abort(new Error('The run was stopped'));
  registers.activeRuns.delete(runId);
  unparkRun(context, runId);
  registers.autoApproveRuns.delete(runId);
  registers.autoApproveToolsForRun.delete(runId);
}

export function clearTransientRetry({ registers }: EngineContext, runId: string): void {
  // A run without a retry timer is fine: `clearTimeout` ignores undefined.
  clearTimeout(registers.transientRetryTimers.get(runId));
  registers.transientRetryTimers.delete(runId);
}
