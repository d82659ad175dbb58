/*
 * Holds the reads, writes and checks on which the step operations are built. Rows are addressed by
 * session and step id and become records through the schema, with nulls dropped and the validation
 * tier computed. An edit is expected to call assertRevision before it writes and raiseRevision
 * when it is done, both in one transaction. The row update itself checks nothing and records no
 * event, so the caller has to do both. Removed steps stay in the table as demoted: plain row reads
 * return them, the plan listing does not.
 */
import { and, asc, eq, isNotNull, max, ne, sql } from 'drizzle-orm';
import { authoringSessions, authoringStepStates, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import type { AuthoringEventPayload } from '#shared/schemas/authoringEvent.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { STEP_TRANSITIONS, type AuthoringStepState } from '#shared/schemas/authoringState.ts';
import {
  AuthoringStepStateRecordSchema,
  type AuthoringStepStateRecord,
} from '#shared/schemas/authoringStepState.ts';
import { computeValidationTier } from '#shared/schemas/computeValidationTier.ts';
import { PhysicalStepSchema, type PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { recordInTxAndQueueEmit, type EmitQueue, type Tx } from '../events/eventLog.ts';

export type StepRow = typeof authoringStepStates.$inferSelect;
/**
 * The two key columns are left out, so an update cannot move a row to another step or session.
 */
export type StepChange = Partial<Omit<StepRow, 'authoringSessionId' | 'stepId'>>;
type StepKey = Pick<StepRow, 'authoringSessionId' | 'stepId'>;

/**
 * Reason and time are cleared as a pair, just as they are set as a pair.
 */
export const NOT_STALE = { staleReason: null, staleSince: null } satisfies StepChange;
/**
 * Kept apart from the evidence because a step whose upstream changed loses its test result but not
 * its evidence.
 */
export const NO_TEST = { lastTestRunId: null, lastTestStatus: null, lastTestAt: null } satisfies StepChange;

/** Clears what was gathered against a step as it no longer is. */
export const NO_EVIDENCE = {
  validationEvidenceJson: null,
  userConfirmationJson: null,
  lastOutputHash: null,
  failureHistoryJson: null,
  observationEvidenceJson: null,
} satisfies StepChange;

/**
 * Staleness plays no part: a doubtful step still counts as passed.
 */
export const hasPassed = ({ state }: Pick<StepRow, 'state'>): boolean =>
  state === 'validated' || state === 'repaired';

/** What reads from a step that found nothing cannot be tested by itself: the rehearsal of the whole covers it. */
export const isLeftToRehearsal = ({ state }: Pick<StepRow, 'state'>): boolean =>
  state === 'blocked_on_upstream';

/** A row as the fields of its record: `xJson` is `x`, and an empty column is absent. */
export function fieldsOfRow(row: object): Record<string, unknown> {
  // Only null is dropped; false, 0 and empty lists stay. A blockingErrorIdsJson of ['e1'] comes
  // out as blockingErrorIds with the same value.
  return Object.fromEntries(
    Object.entries(row).flatMap(([column, value]) =>
      value === null ? [] : [[column.replace(/Json$/, ''), value]],
    ),
  );
}

export function rowToRecord(row: StepRow): AuthoringStepStateRecord {
  // A row that does not fit the schema throws. The tier is computed from the parsed record on each
  // read and replaces whatever tier the record carried.
  const record = AuthoringStepStateRecordSchema.parse(fieldsOfRow(row));
  return { ...record, validationTier: computeValidationTier(record) };
}

const ofSession = (sessionId: string) => eq(authoringStepStates.authoringSessionId, sessionId);
const isStep = ({ authoringSessionId, stepId }: StepKey) =>
  and(ofSession(authoringSessionId), eq(authoringStepStates.stepId, stepId));
// Of two with one ordinal the newer comes first: it was put in at that place.
export const planOrder = () => [asc(authoringStepStates.ordinal), sql`rowid DESC`];

export const readStepRows = (tx: Tx, sessionId: string): StepRow[] =>
  tx
    .select()
    .from(authoringStepStates)
    .where(ofSession(sessionId))
    .orderBy(...planOrder())
    .all();

export const findStepRow = (tx: Tx, authoringSessionId: string, stepId: string): StepRow | undefined =>
  tx.select().from(authoringStepStates).where(isStep({ authoringSessionId, stepId })).get();

/**
 * Finds removed steps too, so a caller that needs a step of the current plan has to look at its
 * state.
 */
export function requireStepRow(tx: Tx, sessionId: string, stepId: string): StepRow {
  const row = findStepRow(tx, sessionId, stepId);
  if (!row) throw new ServiceError('NOT_FOUND', `step ${stepId} not in session ${sessionId}`);
  return row;
}

/** False when there is no such row. */
export const updateStepRow = (tx: Tx, step: StepKey, change: StepChange): boolean =>
  tx.update(authoringStepStates).set(change).where(isStep(step)).run().changes > 0;

/** Without an ordinal the step comes last. */
export function insertStepRow(
  tx: Tx,
  sessionId: string,
  step: PhysicalStep,
  { proposedBy, ordinal }: { proposedBy: StepRow['proposedBy']; ordinal?: number | undefined },
): StepRow {
  // Run only when no ordinal is given. An empty session has no maximum, so -1 + 1 puts the first
  // step at 0; ordinals 0, 1 and 4 give 5. Removed steps count as well, as their rows remain.
  const last = () =>
    tx
      .select({ last: max(authoringStepStates.ordinal) })
      .from(authoringStepStates)
      .where(ofSession(sessionId))
      .get()?.last ?? -1;
  return tx
    .insert(authoringStepStates)
    .values({
      authoringSessionId: sessionId,
      stepId: step.id,
      ordinal: ordinal ?? last() + 1,
      proposedBy,
      physicalStepSnapshotJson: PhysicalStepSchema.parse(step),
      userEdited: proposedBy === 'user_edit',
    })
    .returning()
    .get();
}

/** The draft as it stands: the compiled steps that were not removed, in order. */
export function listPhysicalSteps(sessionId: string): PhysicalStep[] {
  const { physicalStepSnapshotJson: snapshot, state } = authoringStepStates;
  // Reads through getDb and not a caller's tx. One stored snapshot that fails the schema makes the
  // whole listing throw.
  return getDb()
    .select({ snapshot })
    .from(authoringStepStates)
    .where(and(ofSession(sessionId), ne(state, 'demoted'), isNotNull(snapshot)))
    .orderBy(...planOrder())
    .all()
    .map((row) => PhysicalStepSchema.parse(row.snapshot));
}

export function readSessionHead(tx: Tx, sessionId: string) {
  const { id, revision, state, authoringMode } = authoringSessions;
  const head = tx
    .select({ revision, state, authoringMode })
    .from(authoringSessions)
    .where(eq(id, sessionId))
    .get();
  if (!head) throw new ServiceError('NOT_FOUND', `session ${sessionId} not found`);
  return head;
}

export function assertOpen(tx: Tx, sessionId: string): { revision: number } {
  const { state, revision } = readSessionHead(tx, sessionId);
  // Every caller of assertRevision passes through this check too, so a closed session refuses
  // edits even when the revision matches.
  if (!OPEN_STATES.includes(state)) {
    throw new ServiceError('PRECONDITION_FAILED', `session ${sessionId} is ${state}; edits are not allowed`);
  }
  return { revision };
}

export function assertRevision(tx: Tx, sessionId: string, expected: number): { revision: number } {
  const { revision } = assertOpen(tx, sessionId);
  // Guards against edits based on an old view. If two callers both expect 7, the first raises it
  // to 8 and the second is told to reload.
  if (revision !== expected) {
    const message = `session revision ${revision} ≠ expected ${expected}; reload and retry`;
    throw new ServiceError('PRECONDITION_FAILED', message);
  }
  return { revision };
}

/** An edit is activity too: a draft that is worked on is not abandoned. */
export function raiseRevision(tx: Tx, sessionId: string): number {
  // The database does the addition, so the new value does not depend on a number read earlier. The
  // session must exist, which assertRevision has established for the edits.
  return tx
    .update(authoringSessions)
    .set({ revision: sql`${authoringSessions.revision} + 1`, lastActivityAt: timestamp() })
    .where(eq(authoringSessions.id, sessionId))
    .returning({ revision: authoringSessions.revision })
    .get().revision;
}

export function assertCanTransition(
  from: AuthoringStepState,
  to: AuthoringStepState,
  operation: string,
): void {
  // Nothing calls this on its own: updateStepRow writes whatever state it is given, so an
  // operation that needs the table's rules has to ask first.
  if (STEP_TRANSITIONS[from].includes(to)) return;
  throw new ServiceError(
    'PRECONDITION_FAILED',
    `${operation}: invalid step state transition ${from} → ${to}`,
  );
}

/** `before` is the row as it was. Unless told otherwise, the step kept its state and is the only one affected. */
export function recordStepEvent(
  tx: Tx,
  queue: EmitQueue,
  before: StepKey & Pick<StepRow, 'state'>,
  change: Pick<AuthoringEventPayload<'step_state_changed'>, 'cascadeReason' | 'reason'> & {
    nextState?: AuthoringStepState;
    affectedStepIds?: string[];
  },
): void {
  const { authoringSessionId, stepId, state } = before;
  // The caller's change is spread last so that it can override the defaults. A key passed as
  // undefined would override them too, so leave it out instead.
  recordInTxAndQueueEmit(tx, queue, authoringSessionId, 'step_state_changed', {
    stepId,
    prevState: state,
    nextState: state,
    affectedStepIds: [stepId],
    ...change,
  });
}
