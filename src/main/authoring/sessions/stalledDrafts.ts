/*
 * Keeps a count, per session, of planner turns in a row that brought no usable plan.
 * `recordDraftAttemptOutcome` drives the rest: a successful proposal, or a semantic plan whose
 * compilation is not blocked, sets the count to zero. Otherwise the count goes up and an event
 * carries it to the owner, with a diagnosis and a way on.
 */
import { eq, sql } from 'drizzle-orm';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { getById, sessionNotFound } from './sessionRows.ts';

const log = createLogger('authoring-sessions');

/** From this many stalled turns in a row the owner is offered to add steps by hand. */
const STALLS_BEFORE_MANUAL_ENTRY = 3;

/**
 * The database does the addition and returns the new value in one statement, so no outdated count
 * can be written back.
 */
export function incrementDraftAttempts(id: string): number {
  const { draftAttemptCount: count } = authoringSessions;
  const [row] = getDb()
    .update(authoringSessions)
    .set({ draftAttemptCount: sql`${count} + 1` })
    .where(eq(authoringSessions.id, id))
    .returning({ count })
    .all();
  if (!row) throw sessionNotFound(id);
  return row.count;
}

/**
 * Unlike the increment, this passes silently when the session does not exist.
 */
export function resetDraftAttempts(id: string): void {
  getDb().update(authoringSessions).set({ draftAttemptCount: 0 }).where(eq(authoringSessions.id, id)).run();
}

/**
 * Other authoring modes and unreadable sessions give an empty object, which the caller takes for a
 * session without a plan: the turn then counts as stalled.
 */
function semanticWorkOf(sessionId: string): Pick<AuthoringSession, 'semanticPlan' | 'semanticCompileResult'> {
  try {
    const session = getById(sessionId);
    return session.authoringMode === 'semantic_ir' ? session : {};
  } catch (err) {
    log.warn({ err, sessionId }, 'the session of a finished planner turn could not be read (non-fatal)');
    return {};
  }
}

/**
 * A plan outweighs the number of steps: with one present, the blocked compilation is reported even
 * if no step was proposed.
 */
function diagnose(hasPlan: boolean, proposedStepCount: number): string {
  if (hasPlan) {
    return 'A semantic plan was proposed but compilation is blocked. Adjust the plan or fix the compile errors, then retry.';
  }
  return proposedStepCount === 0
    ? 'The planner ended the conversation without proposing any playbook steps.'
    : 'The planner proposed steps but never finalized the playbook.';
}

/** Counts the planner's turns that end without a usable plan, and tells the owner. Never fails. */
export function recordDraftAttemptOutcome(turn: {
  sessionId: string;
  runId?: string | undefined;
  /** The planner's proposal succeeded in this turn. */
  outputPlaybookCalled: boolean;
  proposedStepCount: number;
}): void {
  const { sessionId, runId, proposedStepCount } = turn;
  try {
    if (turn.outputPlaybookCalled) return resetDraftAttempts(sessionId);
    const { semanticPlan, semanticCompileResult: result } = semanticWorkOf(sessionId);
    if (result && result.status !== 'blocked') return resetDraftAttempts(sessionId);
    // Counted before publishing, so that the event includes this turn. The first two stalls give 1
    // and 2 and offer `retry`; the third gives 3, which reaches the limit and offers
    // `manual_step_entry`.
    const attemptCount = incrementDraftAttempts(sessionId);
    recordAndPublish(sessionId, 'authoring_drafting_failed', {
      attemptCount,
      diagnosis: diagnose(semanticPlan !== undefined, proposedStepCount),
      escapeHatch: attemptCount >= STALLS_BEFORE_MANUAL_ENTRY ? 'manual_step_entry' : 'retry',
      proposedStepCount,
      ...(runId && { runId }),
    });
  } catch (err) {
    log.warn({ err, sessionId }, 'the outcome of a planner turn could not be recorded (non-fatal)');
  }
}
