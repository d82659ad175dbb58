/*
 * Gathers the reads and writes of a session's steps into one object, so that callers need a single
 * import. Edits, test outcomes, diagnostics and staleness are handed through unchanged from their
 * own modules. What is written out here are reads that turn rows into records, and small writes of
 * one or two columns that go straight to the row and record no step event.
 */
import { getDb } from '#main/db/index.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { ObservationEvidence } from '#shared/schemas/observationEvidence.ts';
import { applySemanticDiagnostics } from './diagnostics.ts';
import { clearStale, markAllStaleInTx, recordIntegrationHealthChange } from './staleness.ts';
import {
  applyRepairPatch,
  cascadeDownstreamOfOp,
  proposeStep,
  rejectRepair,
  removeStep,
  reviseStep,
} from './stepEdits.ts';
import {
  findStepRow,
  listPhysicalSteps,
  readStepRows,
  requireStepRow,
  rowToRecord,
  updateStepRow,
  type StepChange,
} from './stepRows.ts';
import {
  clearBlockedOnUpstream,
  markBlockedOnUpstream,
  markTesting,
  recordAcknowledgedSkip,
  recordTestResult,
} from './testOutcomes.ts';

/**
 * Tells whether the row was written, as `updateStepRow` reports it. Callers that have no use for
 * the answer drop it with `void`.
 */
const update = (authoringSessionId: string, stepId: string, change: StepChange): boolean =>
  updateStepRow(getDb(), { authoringSessionId, stepId }, change);

/** The steps of authoring sessions: what each is, and how far it has been proved. */
export const stepStateService = {
  /** In the order of the plan, removed steps too. */
  list: (sessionId: string): AuthoringStepStateRecord[] => readStepRows(getDb(), sessionId).map(rowToRecord),

  find(sessionId: string, stepId: string): AuthoringStepStateRecord | undefined {
    const row = findStepRow(getDb(), sessionId, stepId);
    return row && rowToRecord(row);
  },

  listPhysicalSteps,

  // Removed steps keep their row as `demoted`, so counting the rows alone would give too many.
  countLive: (sessionId: string): number =>
    readStepRows(getDb(), sessionId).filter(({ state }) => state !== 'demoted').length,

  proposeStep,
  reviseStep,
  removeStep,
  applyRepairPatch,
  rejectRepair,
  cascadeDownstreamOfOp,

  markTesting,
  recordTestResult,
  recordAcknowledgedSkip,
  markBlockedOnUpstream,
  clearBlockedOnUpstream,

  applySemanticDiagnostics,
  markAllStaleInTx,
  recordIntegrationHealthChange,
  clearStale,

  recordFixAttempt(sessionId: string, stepId: string): { compileFixAttempts: number } {
    // Needs the old count, so the step is read first. A compile that finds no errors sets the
    // count back to 0.
    const compileFixAttempts = requireStepRow(getDb(), sessionId, stepId).compileFixAttempts + 1;
    update(sessionId, stepId, { compileFixAttempts });
    return { compileFixAttempts };
  },

  markUserEdited: (sessionId: string, stepId: string): void =>
    void update(sessionId, stepId, { userEdited: true }),

  // Evidence of null is written as null, which replaces what was there. `recorded` passes on the
  // answer of `update`.
  recordObservationEvidence: (seen: {
    sessionId: string;
    stepId: string;
    evidence: ObservationEvidence | null;
  }) => ({
    recorded: update(seen.sessionId, seen.stepId, { observationEvidenceJson: seen.evidence }),
  }),

  saveMockOutput: (sessionId: string, stepId: string, mockOutputJson: unknown): void =>
    void update(sessionId, stepId, { mockOutputJson }),
};
