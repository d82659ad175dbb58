/*
 * Keeps a log of what happened when a step of a build got stuck: escalations, the planner's
 * responses and resolutions. From it come a text history and a verdict on whether to go on
 * escalating. An escalation stays open until a newer one or a success settles it. Database errors
 * are logged and replaced by a harmless fallback, so callers get no exception and cannot tell a
 * failed read from an empty one.
 */
import { and, desc, eq, gt, max, sql } from 'drizzle-orm';
import {
  authoringCompileSessions as builds,
  authoringCompileStepAttempts as attempts,
  getDb,
  stepNegotiationLog as rows,
  timestamp,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { CompileConvergenceExceededPayload } from '#shared/schemas/compileEvents.ts';
import type { Tx } from '../events/eventLog.ts';

const log = createLogger('compile-escalation-log');

const DEFAULT_MAX_ESCALATIONS_PER_STEP = 3;
const DEFAULT_MAX_COST_PER_STEP_USD = 2;

type Row = typeof rows.$inferSelect;
type StepKey = Pick<Row, 'authoringSessionId' | 'stepId'>;

/** The log only advises: a build goes on without it. */
function absorbing<Result>(
  key: Partial<StepKey>,
  warning: string,
  fallback: Result,
  work: () => Result,
): Result {
  // `work` has to be synchronous: a rejected promise would get past this catch.
  try {
    return work();
  } catch (err) {
    log.warn({ err, authoringSessionId: key.authoringSessionId, stepId: key.stepId }, warning);
    return fallback;
  }
}

/**
 * Without `eventType` the last condition is undefined, which `and` ignores, and rows of every type
 * match.
 */
const ofStep = ({ authoringSessionId, stepId }: StepKey, eventType?: Row['eventType']) =>
  and(
    eq(rows.authoringSessionId, authoringSessionId),
    eq(rows.stepId, stepId),
    eventType && eq(rows.eventType, eventType),
  );
/**
 * Rows written in the same millisecond have equal times, so the row id decides which is newer.
 */
const newestFirst = () => [desc(rows.createdAt), sql`rowid DESC`];

function insert(tx: Tx, row: Omit<typeof rows.$inferInsert, 'id' | 'createdAt'>): void {
  tx.insert(rows)
    .values({ ...row, id: generateId(), createdAt: timestamp() })
    .run();
}

function settlePending(tx: Tx, key: StepKey, outcome: Row['outcome']): void {
  tx.update(rows)
    .set({ outcome })
    .where(and(ofStep(key, 'escalation'), eq(rows.outcome, 'pending')))
    .run();
}

export function appendEscalation(
  escalation: StepKey & Pick<Row, 'failureClass' | 'observation' | 'recommendedChange'>,
): void {
  absorbing(escalation, 'appendEscalation failed — continuing without log row', undefined, () =>
    getDb().transaction((tx) => {
      // The open escalation is settled before the new one is inserted; the other way round, the
      // new row would be marked `re_escalated` too. The transaction keeps the old one open if the
      // insert fails.
      settlePending(tx, escalation, 're_escalated');
      insert(tx, { ...escalation, actor: 'compile_agent', eventType: 'escalation' });
    }),
  );
}

export function appendPlannerResponse({
  plannerAction,
  ...key
}: StepKey & { plannerAction: Record<string, unknown> }): void {
  absorbing(key, 'appendPlannerResponse failed — continuing without log row', undefined, () =>
    insert(getDb(), {
      ...key,
      actor: 'planner',
      eventType: 'planner_response',
      plannerActionJson: plannerAction,
    }),
  );
}

export function appendResolution({
  reason,
  note,
  ...key
}: StepKey & { reason: string; note?: string | undefined }): void {
  // The reason and the note use the columns of an escalation. They are not mistaken for a failure,
  // because the counting below filters by event type.
  const resolution = { failureClass: reason, observation: note, outcome: 'succeeded' as const };
  absorbing(key, 'appendResolution failed — continuing without log row', undefined, () =>
    insert(getDb(), { ...key, ...resolution, actor: 'planner', eventType: 'resolution' }),
  );
}

/**
 * Settles only what is still pending, so earlier escalations keep their `re_escalated`.
 */
export function markResolvedSucceeded(authoringSessionId: string, stepId: string): void {
  const key = { authoringSessionId, stepId };
  absorbing(key, 'markResolvedSucceeded failed — continuing', undefined, () =>
    settlePending(getDb(), key, 'succeeded'),
  );
}

/** Returns the newest rows, the oldest of them first. */
export function readForStep(authoringSessionId: string, stepId: string, limit = 5): Row[] {
  // The limit has to apply to the descending order, or it would keep the oldest rows. Of 7 rows
  // with a limit of 5, rows 7 to 3 are read and then returned as 3 to 7.
  const key = { authoringSessionId, stepId };
  return absorbing(key, 'readForStep failed — returning empty slice', [], () =>
    getDb()
      .select()
      .from(rows)
      .where(ofStep(key))
      .orderBy(...newestFirst())
      .limit(limit)
      .all()
      .toReversed(),
  );
}

export const readEscalatedStepIds = (authoringSessionId: string): string[] =>
  absorbing({ authoringSessionId }, 'readEscalatedStepIds failed — returning empty list', [], () =>
    getDb()
      .selectDistinct({ stepId: rows.stepId })
      .from(rows)
      .where(and(eq(rows.authoringSessionId, authoringSessionId), eq(rows.eventType, 'escalation')))
      .all()
      .map(({ stepId }) => stepId),
  );

function linesOf(row: Row): string[] {
  // Characters 11 to 18 of an ISO time are the clock time: "2026-01-05T08:00:02.000Z" gives
  // "08:00:02".
  const stamp = row.createdAt.slice(11, 19);
  if (row.eventType === 'resolution') return [];
  if (row.eventType === 'planner_response') {
    // The action is free-form JSON, so either field can be absent or be something other than text.
    const { kind = 'unknown', summary = '' } = row.plannerActionJson ?? {};
    return [`- ${stamp} planner responded [${String(kind)}]: ${String(summary)}`];
  }
  const failureClass = row.failureClass ? ` (${row.failureClass})` : '';
  const outcome = row.outcome === 'pending' ? '' : ` [outcome: ${row.outcome}]`;
  return [
    `- ${stamp} compile-agent escalated${failureClass}${outcome}: ${row.observation ?? ''}`,
    ...(row.recommendedChange ? [`    Recommended: ${row.recommendedChange}`] : []),
  ];
}

export const renderHistorySlice = (slice: readonly Row[]): string => slice.flatMap(linesOf).join('\n');

/**
 * The verdict together with the figures behind it. The flags are independent of each other, while
 * `reason` names just one of those that are set.
 */
export interface ConvergenceState {
  escalationCount: number;
  costUsd: number;
  wouldExceedAttempts: boolean;
  exceededCost: boolean;
  repeatedFailureClass: boolean;
  /** The newest comes first. */
  recentFailureClasses: (string | null)[];
  exceeded: boolean;
  reason: CompileConvergenceExceededPayload['reason'] | null;
}

/** Whether one more escalation is worth it. The owner's resolution restarts the count, but never the cost. */
export function convergenceState(
  authoringSessionId: string,
  stepId: string,
  { maxEscalations = DEFAULT_MAX_ESCALATIONS_PER_STEP, maxCostUsd = DEFAULT_MAX_COST_PER_STEP_USD } = {},
): ConvergenceState {
  const key = { authoringSessionId, stepId };
  // If this lookup fails, older escalations count as well, which can stop the step earlier but not
  // later.
  const cutOff = absorbing(
    key,
    'convergenceState: resolution lookup failed; counting all escalations',
    null,
    () => {
      // `max` over no rows is null, which means that there was no resolution and everything
      // counts.
      const at = max(rows.createdAt);
      return getDb().select({ at }).from(rows).where(ofStep(key, 'resolution')).get()?.at ?? null;
    },
  );
  // The comparison is strict: an escalation with the very time of the resolution belongs to what
  // was resolved. A failed read counts as none, so a broken log does not stop a build.
  const classes = absorbing(key, 'convergenceState: escalation count read failed; assuming 0', [], () =>
    getDb()
      .select({ failureClass: rows.failureClass })
      .from(rows)
      .where(and(ofStep(key, 'escalation'), cutOff === null ? undefined : gt(rows.createdAt, cutOff)))
      .orderBy(...newestFirst())
      .all()
      .map(({ failureClass }) => failureClass),
  );
  const costUsd = absorbing(key, 'convergenceState: cost read failed; assuming 0', 0, () => {
    // Adds up the step's attempts in all builds of the session, so a new build does not start
    // again at zero. SQLite's `total` gives 0 for no rows, where `sum` would give null.
    const summed = getDb()
      .select({ total: sql<number>`total(${attempts.costUsd})` })
      .from(attempts)
      .innerJoin(builds, eq(builds.id, attempts.compileSessionId))
      .where(and(eq(builds.authoringSessionId, authoringSessionId), eq(attempts.stepId, stepId)))
      .get();
    return summed?.total ?? 0;
  });
  // Counts the escalation about to be made. With a maximum of 3, two earlier ones give 3 > 3,
  // which is false; three give 4 > 3, which is true.
  const wouldExceedAttempts = classes.length + 1 > maxEscalations;
  const exceededCost = costUsd >= maxCostUsd;
  // Compares only the two newest: "x x" repeats, "x y x" does not. Two escalations without a class
  // are no repetition, hence the `Boolean`.
  const repeatedFailureClass = Boolean(classes[0]) && classes[0] === classes[1];
  let reason: ConvergenceState['reason'] = null;
  // The first match wins, so a step over both limits reports `max_escalations`.
  if (wouldExceedAttempts) reason = 'max_escalations';
  else if (exceededCost) reason = 'max_cost';
  else if (repeatedFailureClass) reason = 'repeated_failure_class';
  return {
    escalationCount: classes.length,
    costUsd,
    wouldExceedAttempts,
    exceededCost,
    repeatedFailureClass,
    recentFailureClasses: classes.slice(0, 2),
    exceeded: reason !== null,
    reason,
  };
}
