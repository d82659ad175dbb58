/*
 * Ends builds, and tidies up after those that a stopped process left behind. An ending first
 * aborts the loop in memory, then changes the row, the session's pointer and the event log in one
 * write. A shut-down only aborts, which leaves live rows for the recovery at the next start.
 * Recovery changes the rows first and announces afterwards, so a failed announcement undoes
 * nothing.
 */
import { eq, isNotNull } from 'drizzle-orm';
import { authoringCompileSessions, authoringSessions, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isTerminalState } from '#shared/schemas/compileSession.ts';
import { recordAndPublish, recordInTxAndQueueEmit, writeAndPublish } from '../events/eventLog.ts';
import {
  getCompileSessionRow,
  isLive,
  setActiveCompileSession,
  transitionSessionState,
  updateLiveBuild,
} from './compileSessions.ts';
import type { ActiveTimeClock } from './gates.ts';

const log = createLogger('compile-agent');

const AFTER_RESTART = 'recovered after process restart';

/** The builds whose loop runs in this process. */
export const activeControllers = new Map<
  string,
  { authoringSessionId: string; controller: AbortController; clock: ActiveTimeClock }
>();

export type Ending = { state: 'completed' | 'timed_out' } | { state: 'cancelled' | 'failed'; reason: string };

/** The first ending holds; false for any later one. Its abort ends a wait at any gate, a model call and a test. */
export function endCompileSession(id: string, ending: Ending): boolean {
  // This comes before the look at the row, so a loop is stopped even when its build has already
  // ended in the database.
  const active = activeControllers.get(id);
  activeControllers.delete(id);
  active?.controller.abort();
  const row = getCompileSessionRow(id);
  if (!row || isTerminalState(row.state)) return false;
  const { authoringSessionId } = row;
  // The clock in memory is ahead of the row, which is written only now and then. With no loop in
  // this process, the stored time is all there is.
  const elapsedMs = active?.clock.elapsedMs ?? row.wallClockElapsedMs;
  const build = { compileSessionId: id };
  writeAndPublish((tx, queue) => {
    // Must come before the state changes: it matches live rows only and would find nothing after
    // the transition.
    updateLiveBuild(id, { wallClockElapsedMs: elapsedMs, wallClockPausedAt: null }, tx);
    const cancelReason = 'reason' in ending ? ending.reason : null;
    transitionSessionState(id, ending.state, { cancelReason, endedAt: timestamp() }, tx);
    // Passing `id` as the last argument spares a pointer that already names a newer build.
    setActiveCompileSession(tx, authoringSessionId, null, id);
    // Both "cancelled" and "failed" carry a reason, so both are announced as
    // `compile_session_cancelled`; only the row's state tells them apart.
    if (cancelReason !== null) {
      const payload = { ...build, reason: cancelReason };
      recordInTxAndQueueEmit(tx, queue, authoringSessionId, 'compile_session_cancelled', payload);
    } else if (ending.state === 'timed_out') {
      recordInTxAndQueueEmit(tx, queue, authoringSessionId, 'compile_session_timed_out', {
        ...build,
        elapsedMs,
      });
    } else {
      const payload = { ...build, authoringSessionId, globalJudgeVerdict: null, costUsd: row.budgetSpentUsd };
      recordInTxAndQueueEmit(tx, queue, authoringSessionId, 'compile_session_completed', payload);
    }
  });
  return true;
}

export function cancelCompileSession(id: string, reason: string): void {
  if (!endCompileSession(id, { state: 'cancelled', reason })) log.info({ id }, 'no live build to cancel');
}

/** At shut-down. The rows stay live, for the next start to mark as interrupted. */
export function stopActiveBuilds(): void {
  for (const { controller } of activeControllers.values()) controller.abort();
  activeControllers.clear();
}

/**
 * Each failure is caught by itself, so that one build's event cannot keep the others from being
 * announced.
 */
function announceRecovery(authoringSessionId: string, compileSessionId: string, reason: string): void {
  try {
    recordAndPublish(authoringSessionId, 'compile_session_cancelled', { compileSessionId, reason });
  } catch (err) {
    log.warn({ err, compileSessionId }, 'could not announce a recovered build (non-fatal)');
  }
}

/**
 * Call it before any build starts in this process: it takes every live row for a leftover and does
 * not consult `activeControllers`.
 */
export function recoverInterruptedCompileSessions(): { recovered: number } {
  const live = getDb().select().from(authoringCompileSessions).where(isLive()).all();
  if (live.length === 0) return { recovered: 0 };
  getDb().transaction((tx) => {
    for (const { id, authoringSessionId } of live) {
      transitionSessionState(id, 'interrupted', { cancelReason: AFTER_RESTART, endedAt: timestamp() }, tx);
      setActiveCompileSession(tx, authoringSessionId, null, id);
    }
  });
  for (const { id, authoringSessionId } of live) announceRecovery(authoringSessionId, id, AFTER_RESTART);
  return { recovered: live.length };
}

export function recoverOrphanedCompilePointers(): { cleared: number } {
  const { id, activeCompileSessionId } = authoringSessions;
  // The left join keeps pointers whose build no longer exists; their `state` is null.
  const pointers = getDb()
    .select({ id, buildId: activeCompileSessionId, state: authoringCompileSessions.state })
    .from(authoringSessions)
    .leftJoin(authoringCompileSessions, eq(authoringCompileSessions.id, activeCompileSessionId))
    .where(isNotNull(activeCompileSessionId))
    .all();
  let cleared = 0;
  for (const { id: sessionId, buildId, state } of pointers) {
    // A pointer stays only if its build exists and has not ended. The null check is there for the
    // type, since the query already leaves out empty pointers.
    if (buildId === null || (state && !isTerminalState(state))) continue;
    setActiveCompileSession(getDb(), sessionId, null, buildId);
    cleared += 1;
    announceRecovery(sessionId, buildId, `recovered orphan pointer to ${state ?? 'missing'} compile session`);
  }
  return { cleared };
}
