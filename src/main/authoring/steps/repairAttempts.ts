/*
 * Follows each request to repair compile errors from its creation to its end. An attempt is stored
 * as an event and held in memory; a later compile compares its target errors with those that
 * remain, or a failed start ends it early. Both ends go through one function, which stores the
 * resolution events before it forgets the attempts. The in-memory map decides what is still open,
 * so an attempt that is not in it cannot be resolved here.
 */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AuthoringEventPayload } from '#shared/schemas/authoringEvent.ts';
import { recordAndPublish, recordInTxAndQueueEmit, writeAndPublish } from '../events/eventLog.ts';

const log = createLogger('compile-repair-attempts');

export type CompileRepairAttempt = AuthoringEventPayload<'compile_repair_requested'>['attempt'];
type Resolution = AuthoringEventPayload<'compile_repair_resolved'>;

/** By session and id. Lost at a restart, after which only the request's event is left. */
const activeAttempts = new Map<string, Map<string, CompileRepairAttempt>>();

/** The owner asks the planner to remove compile errors; the next compile says whether it did. */
export function createRepairAttempt(
  sessionId: string,
  {
    scope,
    targetErrorIds,
    targetStepIds,
  }: Pick<CompileRepairAttempt, 'scope' | 'targetErrorIds' | 'targetStepIds'>,
): CompileRepairAttempt {
  const attemptId = generateId();
  const attempt = {
    attemptId,
    scope,
    targetErrorIds,
    targetStepIds,
    createdAt: timestamp(),
    status: 'requested' as const,
  };
  // The event goes first: if recording it throws, no attempt is left in memory that has no request
  // in the log.
  recordAndPublish(sessionId, 'compile_repair_requested', { attempt });
  activeAttempts.set(sessionId, (activeAttempts.get(sessionId) ?? new Map()).set(attemptId, attempt));
  log.info({ sessionId, attemptId, scope, errors: targetErrorIds.length }, 'compile repair attempt created');
  return attempt;
}

/** Attempts whose end cannot be stored stay live, for the next compile to settle. */
function settle(sessionId: string, resolutions: readonly Resolution[], warning: string): void {
  try {
    // All resolutions share one transaction, so they are stored together or stay live together.
    writeAndPublish((tx, queue) => {
      for (const resolution of resolutions) {
        recordInTxAndQueueEmit(tx, queue, sessionId, 'compile_repair_resolved', resolution);
      }
    });
  } catch (err) {
    log.warn({ err, sessionId, attempts: resolutions.length }, warning);
    return;
  }
  const live = activeAttempts.get(sessionId);
  for (const { attemptId, status, remainingErrorIds } of resolutions) {
    live?.delete(attemptId);
    log.info(
      { sessionId, attemptId, status, remaining: remainingErrorIds.length },
      'compile repair attempt resolved',
    );
  }
  // Dropping the empty inner map keeps finished sessions from piling up and lets the next
  // reconcile return at once.
  if (live?.size === 0) activeAttempts.delete(sessionId);
}

export function reconcileAttempts(
  sessionId: string,
  errorIds: Iterable<string>,
  stepsWithQuestion: ReadonlySet<string>,
): void {
  const live = activeAttempts.get(sessionId);
  if (!live) return;
  const remaining = new Set(errorIds);
  // Every live attempt of the session ends here, whatever its result. With targets e1 and e2 and a
  // compile that reports e2 and e3, e2 remains: the status is needs_input if a target step has a
  // question, otherwise still_failing. The new error e3 does not count against the attempt.
  const resolutions = [...live.values()].map(({ attemptId, targetErrorIds, targetStepIds }): Resolution => {
    const remainingErrorIds = targetErrorIds.filter((id) => remaining.has(id));
    const unfixed = targetStepIds.some((id) => stepsWithQuestion.has(id)) ? 'needs_input' : 'still_failing';
    return { attemptId, status: remainingErrorIds.length === 0 ? 'fixed' : unfixed, remainingErrorIds };
  });
  settle(sessionId, resolutions, 'reconcileAttempts tx failed — in-memory state preserved');
}

export function failAttempt(sessionId: string, attemptId: string, failureReason: string): void {
  const attempt = activeAttempts.get(sessionId)?.get(attemptId);
  // An attempt that was already settled is ignored, so a late failure cannot add a second
  // resolution.
  if (!attempt) return;
  settle(
    sessionId,
    [{ attemptId, status: 'failed_to_start', remainingErrorIds: attempt.targetErrorIds, failureReason }],
    'failAttempt tx failed — in-memory state preserved',
  );
}
