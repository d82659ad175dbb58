/*
 * Applies the owner's edits to goal, title and requirements, provided that the owner saw the
 * current revision. The edits run through `editAtRevision`, which compares the revision, lets a
 * callback write, raises the revision and decides whether an earlier rehearsal still counts. The
 * callback marks the steps stale itself if the tested work has changed. `storeRequirements` and
 * `dropDraftTrigger` take a transaction so that the planner's writes can share them.
 */
import { isDeepStrictEqual } from 'node:util';
import { ServiceError } from '#main/lib/index.ts';
import {
  AUTHORING_INTENT_OBJECTIVE_MAX_LEN,
  AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN,
  type AuthoringSession,
} from '#shared/schemas/authoringSession.ts';
import { SessionRequirementsSchema, type SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import { recordInTxAndQueueEmit, writeAndPublish, type EmitQueue, type Tx } from '../events/eventLog.ts';
import { markAllStaleInTx } from '../steps/staleness.ts';
import { raiseRevision } from '../steps/stepRows.ts';
import { goalRestateNarrator } from './goalRestateNarrator.ts';
import { getById, updateSessionRow } from './sessionRows.ts';

/** `edit` says whether it changed what was tested; where it did not, the rehearsal holds for the new revision too. */
function editAtRevision(
  id: string,
  expected: number,
  edit: (tx: Tx, queue: EmitQueue, session: AuthoringSession) => boolean,
): AuthoringSession {
  writeAndPublish((tx, queue) => {
    const session = getById(id);
    // Checked inside the transaction, before the edit writes. Of two edits that both expect
    // revision 3, the second finds 4 and is refused.
    if (session.revision !== expected) {
      throw new ServiceError('CONFLICT', `revision conflict: expected ${expected}, got ${session.revision}`);
    }
    const isAnotherWork = edit(tx, queue, session);
    raiseRevision(tx, id);
    // A rehearsal moves along only if it was current. With both at 2 a new title takes both to 3,
    // but a rehearsal of revision 1 stays at 1 and is not revived.
    if (!isAnotherWork && session.chainRehearsalRevision === session.revision)
      updateSessionRow(tx, id, { chainRehearsalRevision: getById(id).revision });
  });
  return getById(id);
}

export function updateObjective(id: string, goal: string, expectedRevision: number): AuthoringSession {
  const raw = goal.trim();
  if (!raw) throw new ServiceError('BAD_REQUEST', 'objective cannot be empty');
  const objective = raw.slice(0, AUTHORING_INTENT_OBJECTIVE_MAX_LEN);
  return editAtRevision(id, expectedRevision, (tx, queue, { intent }) => {
    updateSessionRow(tx, id, { intentJson: { ...intent, raw, objective } });
    // A new goal puts all earlier work in doubt, so the steps turn stale and `true` leaves the
    // rehearsal behind.
    markAllStaleInTx(tx, queue, id, 'goal_edited');
    return true;
  });
}

export function updatePlaybookDisplayTitle(
  id: string,
  title: string,
  expectedRevision: number,
): AuthoringSession {
  const playbookDisplayTitle = title.trim().slice(0, AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN);
  if (!playbookDisplayTitle) throw new ServiceError('BAD_REQUEST', 'playbook title cannot be empty');
  return editAtRevision(id, expectedRevision, (tx, _queue, { intent, playbookDraft: draft }) => {
    updateSessionRow(tx, id, {
      intentJson: { ...intent, playbookDisplayTitle },
      // The workflow is saved under the draft's name.
      ...(draft && { playbookDraftJson: { ...draft, name: playbookDisplayTitle } }),
    });
    return false;
  });
}

export function storeRequirements(
  tx: Tx,
  queue: EmitQueue,
  id: string,
  requirements: SessionRequirements,
): void {
  updateSessionRow(tx, id, { requirementsJson: requirements });
  recordInTxAndQueueEmit(tx, queue, id, 'requirements_changed', { requirements });
}

/** The workflow would be saved with it in place of the schedule that was chosen since. */
export function dropDraftTrigger(tx: Tx, id: string): void {
  const { playbookDraft: draft } = getById(id);
  if (draft?.trigger) updateSessionRow(tx, id, { playbookDraftJson: { ...draft, trigger: undefined } });
}

/** Without what no step's work depends on: when the workflow runs, and whether Home tells of it. */
function testedPart(requirements: SessionRequirements | null | undefined) {
  if (!requirements) return undefined;
  const { cadence: _cadence, surfaceToPulse: _surfaceToPulse, ...tested } = requirements;
  return tested;
}

export function setRequirements(
  id: string,
  given: SessionRequirements,
  expectedRevision: number,
): AuthoringSession {
  const requirements = SessionRequirementsSchema.parse(given);
  const session = editAtRevision(id, expectedRevision, (tx, queue, { requirements: earlier }) => {
    storeRequirements(tx, queue, id, requirements);
    // Unlike the planner's write this does not compare cadences first: what the owner saves
    // outranks a trigger in the draft.
    dropDraftTrigger(tx, id);
    // Compares with the requirements as read before the write. If there were none, undefined
    // differs from the new ones and the steps turn stale.
    const isAnotherWork = !isDeepStrictEqual(testedPart(earlier), testedPart(requirements));
    if (isAnotherWork) markAllStaleInTx(tx, queue, id, 'requirements_edited');
    return isAnotherWork;
  });
  goalRestateNarrator.maybeRestateAfterRequirements(id);
  return session;
}
