import { and, eq, inArray } from 'drizzle-orm';
import { roomQueue } from '#main/contracts/engine.ts';
import { getDb, runSteps } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { readRunRetryPolicy } from '#shared/schemas/runRetryPolicy.ts';
import { MAX_TRANSIENT_RETRIES, TRANSIENT_BACKOFF_BASE_MS } from '../constants.ts';
import { clearTransientRetry } from '../control/stopRun.ts';
import type { EngineContext } from '../EngineContext.ts';
import { mayWait } from '../presence.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { transientFailureKind } from './failureKinds.ts';

const log = createLogger('run-recovery');

/** A replay meets the run's approvals again instead of acting unasked. */
export const isReplaySafe = (run: RunRow): boolean => !run.autoApproveAll && mayWait(run);

/** Without a policy nobody knows what the run may change, so it counts as unsafe. */
export const isSideEffectSafe = ({ inputs }: RunRow): boolean =>
  readRunRetryPolicy(inputs)?.autoRetryAllowed === true;

/** Parks a run that failed for a reason that is likely to pass; false when it has to fail. */
export function maybeScheduleTransientRetry(
  context: EngineContext,
  { id: runId }: Pick<RunRow, 'id'>,
  error: unknown,
  errorMessage: string,
): boolean {
  const run = readRun(runId);
  if (!run || run.inputs.roomBackground || !isReplaySafe(run) || !isSideEffectSafe(run)) return false;
  // Its purchase may have reached the books.
  if (roomQueue.isApprovedExpenseCommit(runId)) return false;
  const spent = run.transientRetryCount ?? 0;
  if (spent >= MAX_TRANSIENT_RETRIES) return false;
  const kind = transientFailureKind(errorMessage, error instanceof Error ? error.name : undefined);
  if (!kind) return false;

  const attempt = spent + 1;
  getDb()
    .update(runSteps)
    .set({ status: 'pending', endTime: null })
    .where(
      and(eq(runSteps.runId, runId), inArray(runSteps.status, ['running', 'pending', 'awaiting_approval'])),
    )
    .run();
  writeRun(runId, {
    transientRetryCount: attempt,
    error: `Transient ${kind} error — retrying automatically (attempt ${attempt} of ${MAX_TRANSIENT_RETRIES}).`,
  });
  try {
    stateMachine.transition(runId, 'interrupted');
  } catch (err) {
    log.debug({ err, runId }, 'maybeScheduleTransientRetry: transition skipped');
  }
  const delayMs = TRANSIENT_BACKOFF_BASE_MS * 2 ** spent;
  log.info({ runId, attempt, delayMs, kind }, 'Scheduled transient auto-retry');
  context.engine.emitProgress(runId, { type: 'run_retrying', runId, attempt, delayMs, kind });
  clearTransientRetry(context, runId);
  const timer = setTimeout(() => {
    context.registers.transientRetryTimers.delete(runId);
    try {
      context.engine.resumeRun(runId);
    } catch (err) {
      log.warn({ err, runId }, 'transient auto-retry resume failed');
    }
  }, delayMs).unref();
  context.registers.transientRetryTimers.set(runId, timer);
  return true;
}
