/*
 * Marks steps that passed as doubtful without changing their state, and takes the doubt away
 * again. An edit of the goal or requirements and the loss of a connection each pick their rows,
 * write a reason with its time and announce the whole group in one event. Recovery of the
 * connection lifts only the doubt that its loss caused, while the owner can clear any reason on a
 * single step. Only that last path checks and raises the session's revision.
 */
import { and, eq, sql } from 'drizzle-orm';
import { parseConnectionId } from '#main/connections/index.ts';
import { authoringStepStates, perConnection, timestamp } from '#main/db/index.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { writeAndPublish, type EmitQueue, type Tx } from '../events/eventLog.ts';
import { computeAffectedSlice } from '../subgraph/stepIdentity.ts';
import {
  assertRevision,
  hasPassed,
  NO_EVIDENCE,
  NOT_STALE,
  planOrder,
  raiseRevision,
  readStepRows,
  recordStepEvent,
  requireStepRow,
  updateStepRow,
  type StepChange,
  type StepRow,
} from './stepRows.ts';

export type EditReason = 'goal_edited' | 'requirements_edited';

/** One event however many steps there are, so that the owner sees one card. */
function announceAll(
  tx: Tx,
  queue: EmitQueue,
  rows: readonly StepRow[],
  why: { cascadeReason: string; reason: string },
): { affected: number } {
  // The event is filed under the first step and lists them all as affected. With no rows there is
  // no event.
  const [first] = rows;
  if (first) recordStepEvent(tx, queue, first, { ...why, affectedStepIds: rows.map(({ stepId }) => stepId) });
  return { affected: rows.length };
}

function reachedFrom(rows: readonly StepRow[], operationIds: readonly string[]): StepRow[] {
  // Rows whose snapshot is missing or does not parse are left out of the graph instead of failing
  // the edit. Each named operation is added itself, so a step with that id is included along with
  // what the slice finds.
  const steps = rows.flatMap((row) => PhysicalStepSchema.safeParse(row.physicalStepSnapshotJson).data ?? []);
  const reached = new Set(operationIds.flatMap((id) => [id, ...computeAffectedSlice(steps, id)]));
  return rows.filter(({ stepId }) => reached.has(stepId));
}

/** Casts doubt on the steps that passed, or on those that the named operations reach. They keep their state. */
export function markAllStaleInTx(
  tx: Tx,
  queue: EmitQueue,
  sessionId: string,
  staleReason: EditReason,
  affectedOperations?: readonly string[],
): { affected: number } {
  const all = readStepRows(tx, sessionId);
  // Leaving out affectedOperations means every step, but an empty list reaches none.
  const rows = (affectedOperations ? reachedFrom(all, affectedOperations) : all).filter(hasPassed);
  const edited = staleReason === 'goal_edited' ? 'goal' : 'requirements';
  // This overwrites a reason that already stands. A step marked integration_health becomes
  // goal_edited, for example, and a later recovery of the connection then leaves it doubtful.
  const change: StepChange = { ...NO_EVIDENCE, staleReason, staleSince: timestamp() };
  for (const row of rows) updateStepRow(tx, row, change);
  return announceAll(tx, queue, rows, {
    cascadeReason: staleReason,
    reason: `${edited} edited; ${rows.length} validated step(s) may not match`,
  });
}

/**
 * Either sign is enough: the connection named on the step, or the one that parses out of its tool
 * name.
 */
function usesConnection({ physicalStepSnapshotJson: step }: StepRow, connectionId: string): boolean {
  if (step?.connectionId === connectionId) return true;
  return step?.toolName !== undefined && parseConnectionId(step.toolName, [connectionId]) === connectionId;
}

/** One lost connection can concern hundreds of sessions at once. */
const healthStatements = perConnection((db) => {
  // With placeholders for the values, one update statement serves both directions: it sets a
  // reason and time, or nulls both.
  const value = sql.placeholder;
  const ofSession = eq(authoringStepStates.authoringSessionId, value('sessionId'));
  return {
    read: db
      .select()
      .from(authoringStepStates)
      .where(ofSession)
      .orderBy(...planOrder())
      .prepare(),
    mark: db
      .update(authoringStepStates)
      .set({ staleReason: sql`${value('staleReason')}`, staleSince: sql`${value('staleSince')}` })
      .where(and(ofSession, eq(authoringStepStates.stepId, value('stepId'))))
      .prepare(),
  };
});

export function recordIntegrationHealthChange(
  sessionId: string,
  connectionId: string,
  healthy: boolean,
  outer?: EmitQueue,
): { affected: number } {
  return writeAndPublish((tx, queue) => {
    const { read, mark } = healthStatements();
    const rows = read.all({ sessionId }).filter(
      (row) =>
        hasPassed(row) &&
        usesConnection(row, connectionId) &&
        // Another reason is never replaced: the recovery would take it away with this one.
        (row.staleReason === 'integration_health' || (!healthy && !row.staleReason)),
    );
    // A repeated report of the same loss selects the rows already marked for it, so their
    // staleSince moves forward and another event is recorded.
    const change: StepChange = healthy
      ? NOT_STALE
      : { staleReason: 'integration_health', staleSince: timestamp() };
    for (const { stepId } of rows) mark.run({ ...change, sessionId, stepId });
    return announceAll(tx, queue, rows, {
      cascadeReason: 'integration_health_change',
      reason: healthy
        ? `connection ${connectionId} recovered; ${rows.length} step(s) re-validated`
        : `connection ${connectionId} unhealthy; ${rows.length} step(s) marked stale`,
    });
  }, outer);
}

/** The owner accepts the doubt; the step keeps its test. */
export function clearStale(sessionId: string, stepId: string, expectedRevision: number): void {
  writeAndPublish((tx) => {
    // The check comes before the write and the raise after it, so a second call with the same
    // expected revision is refused.
    assertRevision(tx, sessionId, expectedRevision);
    updateStepRow(tx, requireStepRow(tx, sessionId, stepId), NOT_STALE);
    raiseRevision(tx, sessionId);
  });
}
