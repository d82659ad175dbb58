/*
 * Carries out the edits of a plan's steps: adding, revising, repairing, declining a repair and
 * removing. Each edit runs in one transaction that first checks the expected revision, then
 * changes the row, and ends by raising the revision. Edits of a standing step also send the tested
 * steps downstream back for another test and report all of it in one event. A separate entry point
 * runs just that cascade when an operation changed but no step was edited, and it leaves the
 * revision alone.
 */
import { getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringStepState } from '#shared/schemas/authoringState.ts';
import type {
  AuthoringStepStateRecord,
  RepairTraceEntry,
  StepPatch,
} from '#shared/schemas/authoringStepState.ts';
import { PhysicalStepSchema, type PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { writeAndPublish, type EmitQueue, type Tx } from '../events/eventLog.ts';
import { computeAffectedSlice } from '../subgraph/stepIdentity.ts';
import {
  assertCanTransition,
  assertRevision,
  findStepRow,
  hasPassed,
  insertStepRow,
  listPhysicalSteps,
  NO_EVIDENCE,
  NO_TEST,
  NOT_STALE,
  raiseRevision,
  readStepRows,
  recordStepEvent,
  requireStepRow,
  rowToRecord,
  updateStepRow,
  type StepRow,
} from './stepRows.ts';

const log = createLogger('authoring-steps');

const MAX_REPAIR_TRACE = 5;

export interface StepStateMutationResult {
  step: AuthoringStepStateRecord;
  /** The steps that have to be tested again because of it. */
  cascaded: AuthoringStepStateRecord[];
  revision: number;
}

interface Guarded {
  expectedRevision: number;
}
type Authored = Guarded & { proposedBy: StepRow['proposedBy'] };

/** Puts the tested steps that read from the producer back to `proposed`. The producer may have left the plan. */
export function cascadeDemoteDownstream(
  tx: Tx,
  sessionId: string,
  producerId: string,
): AuthoringStepStateRecord[] {
  // The slice is computed on the plan without removed steps. The producer is taken out because its
  // own state is the calling edit's business.
  const downstream = new Set(computeAffectedSlice(listPhysicalSteps(sessionId), producerId));
  downstream.delete(producerId);
  // The test result and blocking errors go, but evidence, failure history and any stale reason
  // stay, since the step itself did not change.
  const change = { state: 'proposed' as const, ...NO_TEST, blockingErrorIdsJson: [] };
  // Only steps with a verdict to lose are touched: validated, repaired or failed. A proposed or
  // blocked step stays as it is and is not reported.
  return readStepRows(tx, sessionId)
    .filter((row) => downstream.has(row.stepId) && (hasPassed(row) || row.state === 'failed'))
    .map((row) => {
      updateStepRow(tx, row, change);
      // The record is built from the old row with the change laid over it, which saves reading the
      // row again.
      return rowToRecord({ ...row, ...change });
    });
}

/** What every edit of a standing step ends with. `before` is its row as it was. */
function finishEdit(
  tx: Tx,
  queue: EmitQueue,
  before: StepRow,
  cascadeReason: string,
  verb: string,
): StepStateMutationResult {
  // Call this after the step's own change is written. The step is read afresh for its new state,
  // while the row passed in still holds the old one; together they give the event its previous and
  // next state.
  const { authoringSessionId: sessionId, stepId } = before;
  const cascaded = cascadeDemoteDownstream(tx, sessionId, stepId);
  const step = rowToRecord(requireStepRow(tx, sessionId, stepId));
  const retests = cascaded.length > 0 ? `; ${cascaded.length} downstream step(s) need retesting` : '';
  recordStepEvent(tx, queue, before, {
    nextState: step.state,
    cascadeReason,
    affectedStepIds: [stepId, ...cascaded.map((record) => record.stepId)],
    reason: `step ${stepId} ${verb}${retests}`,
  });
  return { step, cascaded, revision: raiseRevision(tx, sessionId) };
}

export function proposeStep(
  sessionId: string,
  step: PhysicalStep,
  options: Authored & { ordinal?: number | undefined },
): StepStateMutationResult {
  return writeAndPublish((tx, queue) => {
    assertRevision(tx, sessionId, options.expectedRevision);
    // Removed steps keep their row, so the id of a removed step is refused here as well.
    if (findStepRow(tx, sessionId, step.id)) {
      throw new ServiceError('CONFLICT', `step ${step.id} already exists in session ${sessionId}`);
    }
    const row = insertStepRow(tx, sessionId, step, options);
    const reason = row.userEdited ? 'user added step' : 'planner proposed step';
    recordStepEvent(tx, queue, row, { cascadeReason: 'user_edit', reason });
    log.debug({ sessionId, stepId: step.id }, 'authoring.proposeStep');
    return { step: rowToRecord(row), cascaded: [], revision: raiseRevision(tx, sessionId) };
  });
}

/** Remembers a tool that is replaced after it failed. */
function computeRepairTraceUpdate(row: StepRow, toolName: string | undefined): RepairTraceEntry[] | null {
  const failure = row.failureHistoryJson?.at(-1);
  const originalTool = row.physicalStepSnapshotJson?.toolName;
  // Without a recorded failure, or with the same tool, the trace stays as it was. Otherwise an
  // entry is added and the oldest falls off: five entries plus one leave the newest five.
  if (!failure || !originalTool || originalTool === toolName) return row.repairTraceJson;
  const entry = {
    originalTool,
    replacedAt: timestamp(),
    originalErrorCode: failure.code,
    replacedBy: toolName,
  };
  return [...(row.repairTraceJson ?? []), entry].slice(-MAX_REPAIR_TRACE);
}

/** Gives a row another snapshot, of which no earlier test says anything. Answers the row's new state. */
export function replaceSnapshot(tx: Tx, row: StepRow, step: PhysicalStep): AuthoringStepState {
  // A step that waits for the owner's help is only set free by a test.
  const state = row.state === 'blocked' ? 'failed' : 'proposed';
  // The trace is worked out from the row as passed in, which still has the failure history that
  // this same update clears. A snapshot that does not fit the schema throws before anything is
  // written. Blocking error ids are left for the next compile to replace.
  updateStepRow(tx, row, {
    ...NO_TEST,
    ...NO_EVIDENCE,
    ...NOT_STALE,
    state,
    validationMode: 'none',
    physicalStepSnapshotJson: PhysicalStepSchema.parse(step),
    repairTraceJson: computeRepairTraceUpdate(row, step.toolName),
  });
  return state;
}

export function reviseStep(
  sessionId: string,
  step: PhysicalStep,
  options: Authored,
): StepStateMutationResult {
  return writeAndPublish((tx, queue) => {
    assertRevision(tx, sessionId, options.expectedRevision);
    const row = requireStepRow(tx, sessionId, step.id);
    replaceSnapshot(tx, row, step);
    // The flag is only ever raised: a later revision by the planner does not take it away.
    if (options.proposedBy === 'user_edit') updateStepRow(tx, row, { userEdited: true });
    return finishEdit(tx, queue, row, 'user_edit', 'revised');
  });
}

/** The owner accepts a repair: the step is changed first, so that the next test tries the repair. */
export function applyRepairPatch(
  sessionId: string,
  stepId: string,
  patch: StepPatch,
  { expectedRevision }: Guarded,
): StepStateMutationResult {
  // This read lies outside the transaction that writes. The revision check in reviseStep covers
  // the gap, as it refuses the edit if the session has moved past what the caller expects.
  const { physicalStepSnapshotJson: step, state } = requireStepRow(getDb(), sessionId, stepId);
  if (!step || state === 'demoted') {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `step ${stepId} is not in the plan; there is nothing to repair`,
    );
  }
  const toolName = patch.toolName ?? step.toolName;
  // Order matters in these spreads: a new tool first clears the old connection, then a connection
  // in the patch is set. Input sources are replaced as a whole, whereas static inputs merge by
  // key: a=1, b=2 patched with b=3 gives a=1, b=3.
  const repaired = {
    ...step,
    toolName,
    // The connection and the pinned contract were those of the old tool.
    ...(toolName !== step.toolName && { connectionId: undefined, definitionRef: undefined }),
    ...(patch.connectionId && { connectionId: patch.connectionId }),
    inputSources: patch.inputSources ?? step.inputSources,
    staticInputs: { ...step.staticInputs, ...patch.staticInputs },
  };
  return reviseStep(sessionId, repaired, { expectedRevision, proposedBy: 'user_edit' });
}

/** The owner declines a repair: the step stays in the plan, but nothing may rest on it until it passes again. */
export function rejectRepair(sessionId: string, stepId: string, options: Guarded): StepStateMutationResult {
  return writeAndPublish((tx, queue) => {
    assertRevision(tx, sessionId, options.expectedRevision);
    const row = requireStepRow(tx, sessionId, stepId);
    // Both tests look at the row as first read, so at most one applies. A step in another state
    // keeps it, yet the edit still cascades and raises the revision.
    if (row.state === 'blocked') updateStepRow(tx, row, { state: 'failed' });
    if (row.state === 'repaired') updateStepRow(tx, row, { state: 'proposed', ...NO_TEST, ...NO_EVIDENCE });
    return finishEdit(tx, queue, row, 'user_edit', 'kept without its repair');
  });
}

export function removeStep(sessionId: string, stepId: string, options: Guarded): StepStateMutationResult {
  return writeAndPublish((tx, queue) => {
    assertRevision(tx, sessionId, options.expectedRevision);
    const row = requireStepRow(tx, sessionId, stepId);
    // The transition table is asked before the write, so a state that may not lead to demoted
    // stops the removal with nothing changed.
    assertCanTransition(row.state, 'demoted', 'removeStep');
    // The row is kept and only marked, which lets finishEdit still find it, and it must happen
    // before the cascade so that the plan is read without this step.
    updateStepRow(tx, row, { state: 'demoted', blockingErrorIdsJson: [] });
    const result = finishEdit(tx, queue, row, 'upstream_modified', 'removed');
    log.debug({ sessionId, stepId, cascaded: result.cascaded.length }, 'authoring.removeStep');
    return result;
  });
}

/** Steps can compile to what they were although the operation that feeds them has changed. */
export function cascadeDownstreamOfOp(
  sessionId: string,
  producerId: string,
  outer?: EmitQueue,
): AuthoringStepStateRecord[] {
  return writeAndPublish((tx, queue) => {
    // The cascade returns records that already say proposed, so the earlier states have to be
    // collected first for the events.
    const before = new Map(readStepRows(tx, sessionId).map(({ stepId, state }) => [stepId, state]));
    const cascaded = cascadeDemoteDownstream(tx, sessionId, producerId);
    // Each step gets its own event here, unlike an edit, which names all of them in one.
    for (const step of cascaded) {
      recordStepEvent(
        tx,
        queue,
        { ...step, state: before.get(step.stepId) ?? 'validated' },
        {
          nextState: 'proposed',
          cascadeReason: 'upstream_modified',
          reason: 'retest needed — an upstream operation was revised',
        },
      );
    }
    if (cascaded.length > 0) log.debug({ sessionId, producerId }, 'authoring.cascadeDownstreamOfOp');
    return cascaded;
  }, outer);
}
