/*
 * Gathers the operations on authoring sessions, which live in several modules, into one object
 * through which other code can call them. Nearly all members are plain references, so their rules
 * stand with their definitions. `recordEventInTx` serves callers that already hold a transaction,
 * while `recordEvent` is the variant that publishes by itself.
 */
import {
  oldestRetainedSequence,
  readEvents,
  recordAndPublish,
  recordEventInTx,
  writeAndPublish,
} from '../events/eventLog.ts';
import { markAllStaleInTx, type EditReason } from '../steps/staleness.ts';
import {
  abandon,
  reopenForTesting,
  start,
  startWithPlannerChat,
  touchActivity,
  transitionState,
} from './lifecycle.ts';
import { setRequirements, updateObjective, updatePlaybookDisplayTitle } from './ownerEdits.ts';
import {
  clearPendingStageGateIf,
  setDraftPlan,
  setPendingStageGate,
  setRequirementsFromIR,
  setSemanticCompileResult,
  setSemanticPlan,
} from './plannerWrites.ts';
import { mergePlaybookDraftOutputPreview, readDraftForEditing, setPlaybookDraft } from './playbookDraft.ts';
import { assertInWorkspace, getById, list } from './sessionRows.ts';
import { incrementDraftAttempts, recordDraftAttemptOutcome, resetDraftAttempts } from './stalledDrafts.ts';

/** The sessions in which playbooks are drafted. Everything is synchronous. */
export const authoringSessionService = {
  start,
  startWithPlannerChat,
  getById,
  assertInWorkspace,
  list,

  transitionState,
  reopenForTesting,
  abandon,
  touchActivity,

  updateObjective,
  updatePlaybookDisplayTitle,
  setRequirements,
  // `markAllStaleInTx` needs a transaction and a queue for its events. This wrapper supplies both,
  // for callers that have no other write to make along with it.
  markAllStale: (id: string, reason: EditReason) =>
    writeAndPublish((tx, queue) => markAllStaleInTx(tx, queue, id, reason)),

  readDraftForEditing,
  setPlaybookDraft,
  mergePlaybookDraftOutputPreview,

  setDraftPlan,
  setSemanticPlan,
  setSemanticCompileResult,
  setRequirementsFromIR,
  setPendingStageGate,
  clearPendingStageGateIf,

  incrementDraftAttempts,
  resetDraftAttempts,
  recordDraftAttemptOutcome,

  recordEvent: recordAndPublish,
  recordEventInTx,
  readEvents,
  oldestRetainedSequence,
};
