/*
 * Reads and writes the rows of builds and of the attempts made at their steps. Changes to a build
 * go through a condition that matches live rows only, so a late writer cannot alter a build that
 * has ended and learns of it from a false result. Rows are checked against the shared schemas on
 * their way out. Waiting for a build to end is done by polling its row, so it needs no link to the
 * code that runs the build.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { and, asc, eq, inArray, sql } from 'drizzle-orm';
import {
  authoringCompileSessions as builds,
  authoringCompileStepAttempts as attempts,
  authoringSessions,
  getDb,
  timestamp,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  CompileSessionSchema,
  CompileStepAttemptSchema,
  isTerminalState,
  LIVE_COMPILE_STATES,
  type CompileSession,
  type CompileSessionState,
  type CompileStepAttempt,
} from '#shared/schemas/compileSession.ts';
import type { Tx } from '../events/eventLog.ts';

const POLL_MS = 250;
const DEFAULT_WAIT_MS = 30 * 60_000;

type BuildRow = typeof builds.$inferSelect;

/**
 * Made anew for each query and shared by all that must touch live builds only.
 */
export const isLive = () => inArray(builds.state, [...LIVE_COMPILE_STATES]);

/**
 * The JSON column has another name in the schema, hence the extra field. `parse` throws on a row
 * that does not fit.
 */
const rowToCompileSession = (row: BuildRow): CompileSession =>
  CompileSessionSchema.parse({ ...row, globalJudgeVerdict: row.globalJudgeVerdictJson });

const rowToAttempt = (row: typeof attempts.$inferSelect): CompileStepAttempt =>
  CompileStepAttemptSchema.parse({ ...row, reviewDecision: row.reviewDecisionJson });

export const getCompileSessionRow = (id: string): BuildRow | undefined =>
  getDb().select().from(builds).where(eq(builds.id, id)).get();

export function getCompileSession(id: string): CompileSession | null {
  const row = getCompileSessionRow(id);
  return row ? rowToCompileSession(row) : null;
}

/** False when the build has ended, after which it never changes. */
export const updateLiveBuild = (
  id: string,
  change: Partial<Omit<BuildRow, 'id'>>,
  tx: Tx = getDb(),
): boolean =>
  tx
    .update(builds)
    .set(change)
    .where(and(eq(builds.id, id), isLive()))
    .run().changes > 0;

/**
 * Without `tx` the default of `updateLiveBuild` applies, and the change is written outside any
 * transaction of the caller.
 */
export const transitionSessionState = (
  id: string,
  state: CompileSessionState,
  fields: Partial<Pick<BuildRow, 'currentStepId' | 'cancelReason' | 'endedAt'>> = {},
  tx?: Tx,
): boolean => updateLiveBuild(id, { state, ...fields }, tx);

/**
 * The addition happens in the database, so two charges of 0.10 and 0.20 add 0.30, and neither
 * overwrites the other. A charge that comes after the end is dropped.
 */
export function chargeBuild(id: string, costUsd: number): void {
  getDb()
    .update(builds)
    .set({ budgetSpentUsd: sql`${builds.budgetSpentUsd} + ${costUsd}` })
    .where(and(eq(builds.id, id), isLive()))
    .run();
}

/** With `onlyFrom`, a pointer that names another build is left alone. */
export function setActiveCompileSession(
  tx: Tx,
  authoringSessionId: string,
  compileSessionId: string | null,
  onlyFrom?: string,
): void {
  // `and` ignores an undefined condition, so without `onlyFrom` the pointer is replaced whatever
  // it holds.
  const { id, activeCompileSessionId: pointer } = authoringSessions;
  tx.update(authoringSessions)
    .set({ activeCompileSessionId: compileSessionId })
    .where(and(eq(id, authoringSessionId), onlyFrom === undefined ? undefined : eq(pointer, onlyFrom)))
    .run();
}

/** Null when the signal aborts or there is no such build; a live one when time is up, or `orState` is reached. */
export async function awaitCompileSessionTerminal(
  id: string,
  {
    timeoutMs = DEFAULT_WAIT_MS,
    signal,
    orState,
  }: { timeoutMs?: number; signal?: AbortSignal | undefined; orState?: CompileSessionState | undefined } = {},
): Promise<CompileSession | null> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    // Looked at once in each round, so an abort is noticed up to `POLL_MS` late. It comes before
    // the read: an aborted wait gives null even if the build has ended.
    if (signal?.aborted) return null;
    const build = getCompileSession(id);
    // The row is read before the deadline counts, so a `timeoutMs` of 0 still returns the present
    // state.
    if (!build || isTerminalState(build.state) || build.state === orState || Date.now() >= deadline)
      return build;
    await sleep(POLL_MS);
  }
}

/**
 * Attempts that share a start time keep the order in which they were inserted.
 */
export const listAttemptsForSession = (compileSessionId: string): CompileStepAttempt[] =>
  getDb()
    .select()
    .from(attempts)
    .where(eq(attempts.compileSessionId, compileSessionId))
    .orderBy(asc(attempts.startedAt), sql`rowid`)
    .all()
    .map(rowToAttempt);

const ofStep = (compileSessionId: string, stepId: string) =>
  and(eq(attempts.compileSessionId, compileSessionId), eq(attempts.stepId, stepId));

export const listAttemptsForStep = (compileSessionId: string, stepId: string): CompileStepAttempt[] =>
  getDb()
    .select()
    .from(attempts)
    .where(ofStep(compileSessionId, stepId))
    .orderBy(asc(attempts.attemptNumber))
    .all()
    .map(rowToAttempt);

export function recordAttemptRow(
  attempt: Omit<typeof attempts.$inferInsert, 'id' | 'startedAt' | 'endedAt' | 'reviewDecisionJson'>,
): void {
  // Both times are the moment of writing, so their difference says nothing about how long the
  // attempt took.
  const now = timestamp();
  getDb()
    .insert(attempts)
    .values({ ...attempt, id: generateId(), startedAt: now, endedAt: now })
    .run();
}

/** The decision stands on the step's latest attempt, whose candidate the owner saw. */
export function recordReviewDecision(
  compileSessionId: string,
  stepId: string,
  decision: NonNullable<CompileStepAttempt['reviewDecision']>,
): void {
  // The list ascends by attempt number, so the last entry is the latest. For a step without
  // attempts the decision is not stored.
  const latest = listAttemptsForStep(compileSessionId, stepId).at(-1);
  if (latest)
    getDb().update(attempts).set({ reviewDecisionJson: decision }).where(eq(attempts.id, latest.id)).run();
}
