import { and, eq, inArray } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ClassifiedError, classifyError, modelFailureIn } from '#main/models/index.ts';
import { RETRY_AT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { readRunRetryPolicy } from '#shared/schemas/runRetryPolicy.ts';
import { MAX_TRANSIENT_RETRIES, TRANSIENT_BACKOFF_BASE_MS } from '../constants.ts';
import { clearTransientRetry } from '../control/stopRun.ts';
import type { EngineContext } from '../EngineContext.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { standsAlone } from '../specialRuns/runExecutors.ts';
import { stateMachine } from '../stateMachine.ts';
import { transientFailureKind, type TransientFailureKind } from './failureKinds.ts';
import { mayHaveActed } from './mayHaveActed.ts';

const log = createLogger('run-recovery');

/** A replay meets the run's approvals again instead of acting unasked. */
export const isReplaySafe = (run: RunRow): boolean => !run.autoApproveAll;

/**
 * Nothing outside Tavrin can happen twice: the run may only read, or has not acted yet. Without a policy nobody knows
 * what it may change, and the owner may not want any repetition.
 */
export function isSideEffectSafe(run: RunRow): boolean {
  const policy = readRunRetryPolicy(run.inputs);
  if (!policy || policy.maxVerifierRetries === 0) return false;
  return policy.autoRetryAllowed || !mayHaveActed(run);
}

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
  if (standsAlone(runId)) return false;
  const spent = run.transientRetryCount ?? 0;
  if (spent >= MAX_TRANSIENT_RETRIES) return false;
  const kind = passingFailure(error, errorMessage);
  if (!kind) return false;

  const attempt = spent + 1;
  getDb()
    .update(runSteps)
    .set({ status: 'pending', endTime: null })
    .where(
      and(eq(runSteps.runId, runId), inArray(runSteps.status, ['running', 'pending', 'awaiting_approval'])),
    )
    .run();
  const delayMs = TRANSIENT_BACKOFF_BASE_MS * 2 ** spent;
  writeRun(runId, {
    transientRetryCount: attempt,
    inputs: { ...run.inputs, [RETRY_AT_INPUT_KEY]: timestamp(context.clock.now() + delayMs) },
    error: `Transient ${kind} error — retrying automatically (attempt ${attempt} of ${MAX_TRANSIENT_RETRIES}).`,
  });
  try {
    stateMachine.transition(runId, 'interrupted');
  } catch (err) {
    log.debug({ err, runId }, 'maybeScheduleTransientRetry: transition skipped');
  }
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

/** What the gateway says of a model's failure holds, whatever its words are. */
function passingFailure(error: unknown, message: string): TransientFailureKind | undefined {
  const ofModel = modelFailureIn(error)?.error;
  const byWords = transientFailureKind(message, error instanceof Error ? error.name : undefined);
  if (ofModel)
    return ofModel instanceof ClassifiedError && ofModel.retryable ? (byWords ?? 'service') : undefined;
  return byWords ?? (classifyError(error, 'tool').retryable ? 'service' : undefined);
}
