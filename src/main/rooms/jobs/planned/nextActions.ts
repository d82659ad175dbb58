/*
 * Keeps follow-ups on unfinished drafts as rows that go from planned to working and then to
 * completed, or end as blocked or cancelled. A background check takes the due row, claims it for
 * its run, and the outcome of that run later settles it. The functions that list a room's rows or
 * pick the due one first settle them: working rows by the run that claimed them, planned rows by
 * the run that created them. Status changes go through one conditional update, so a row that has
 * moved on in the meantime is not overwritten.
 */
import { and, eq, inArray, lte, sql, type SQL } from 'drizzle-orm';
import { getDb, programRoomNextActions as actions, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  draftIssues,
  INBOX_PROGRAM_ID,
  roomInputsOf,
  type ProgramDefinition,
  type RoomNextActionView,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { findRoomRecord } from '../../cards/store/records.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { requestAndRunOf, type RequestRun } from '../../requests/requestRows.ts';
import { searchesGmail } from '../background/scope.ts';
import { MAX_BLOCK_REASON, OPEN_STATUSES } from './goalTasks.ts';

/** Follow-ups: drafts that a later background check is to finish. Every change names the status that it read. */

export type NextAction = typeof actions.$inferSelect;

export const plansFollowUps = (program: ProgramDefinition | undefined): boolean =>
  program?.id === INBOX_PROGRAM_ID && searchesGmail(program);

/** A reply to a mail that lacks only its text. */
export const isUnfinishedDraft = (card: RoomResult): boolean =>
  card.workType === 'draft' &&
  card.source.kind === 'gmail' &&
  Boolean(card.gmail && card.sourceRevision) &&
  !card.draft.trim() &&
  card.missing.length === 0 &&
  !card.reviewed &&
  card.status === 'needs_input';

/**
 * The revisions, the dedupe key, the scope fingerprint and the attempt count are left out of what
 * the owner's side gets.
 */
export function nextActionView(row: NextAction): RoomNextActionView {
  const {
    id,
    title,
    nextStep,
    eligibleAt,
    status,
    blockReason,
    originRunId,
    lastRunId,
    createdAt,
    updatedAt,
  } = row;
  const about = { kind: row.actionKind, cardId: row.targetCardId };
  return {
    id,
    ...about,
    title,
    nextStep,
    eligibleAt,
    status,
    blockReason,
    originRunId,
    lastRunId,
    createdAt,
    updatedAt,
  };
}

/** The oldest comes first. */
export const nextActionsWhere = (...conditions: SQL[]): NextAction[] =>
  getDb()
    .select()
    .from(actions)
    .where(and(...conditions))
    .orderBy(actions.createdAt, sql`rowid`)
    .all();

/**
 * The conditions are part of the UPDATE itself, so checking and writing are one statement. True
 * means that exactly one row changed; false means that the row is gone or no longer as the caller
 * read it.
 */
const move = (change: Partial<NextAction>, ...conditions: SQL[]): boolean =>
  getDb()
    .update(actions)
    .set({ ...change, updatedAt: timestamp() })
    .where(and(...conditions))
    .run().changes === 1;

const isPlanned = () => eq(actions.status, 'planned');

/**
 * Of two claims on one row the second returns false, because the first has taken it out of
 * planned. The status and lastRunId are written together, since settling a run finds its row by
 * both.
 */
export const claimRoomNextAction = (row: NextAction, runId: string): boolean =>
  move(
    { status: 'working', lastRunId: runId, attemptCount: row.attemptCount + 1 },
    eq(actions.id, row.id),
    isPlanned(),
    eq(actions.targetRevision, row.targetRevision),
  );

/**
 * A row whose status is not among the open ones stays as it is, and the caller is not told. An
 * overlong reason is cut, not refused.
 */
export function blockRoomNextAction(actionId: string, reason: string): void {
  const blockReason = reason.slice(0, MAX_BLOCK_REASON);
  move({ status: 'blocked', blockReason }, eq(actions.id, actionId), inArray(actions.status, OPEN_STATUSES));
}

export function cancelRoomNextAction(
  workspaceId: string,
  programId: string,
  actionId: string,
): RoomNextActionView {
  // The lookup includes the workspace and the program, so the id of another room's row ends in
  // NOT_FOUND before anything is changed.
  const [row] = nextActionsWhere(
    eq(actions.id, actionId),
    eq(actions.workspaceId, workspaceId),
    eq(actions.programId, programId),
  );
  if (!row) throw new ServiceError('NOT_FOUND', 'Planned work not found in this room.');
  // The row may have been claimed since it was read, so planned is required again here. Cancelling
  // twice also ends in CONFLICT.
  if (!move({ status: 'cancelled' }, eq(actions.id, actionId), isPlanned())) {
    throw new ServiceError('CONFLICT', 'This follow-up already started or ended. Refresh Activity.');
  }
  return nextActionView({ ...row, status: 'cancelled' });
}

/**
 * A completed run alone proves nothing. The card must have been resolved last by this very run,
 * from the revision bound to it: a run bound to revision 4 needs an acceptedRevision of 4. The
 * mail must still be at the source revision that was planned for, and the draft must have text and
 * no issues.
 */
function hasFinishedDraft(row: NextAction, run: RequestRun): boolean {
  const bound = roomInputsOf(run).roomResultUpdate;
  const card = findRoomRecord(row.workspaceId, row.programId, row.targetCardId)?.result;
  return (
    bound?.id === row.targetCardId &&
    card?.lastResolution?.runId === run.id &&
    card.lastResolution.acceptedRevision === bound.revision &&
    card.sourceRevision === row.sourceRevision &&
    card.workType === 'draft' &&
    card.draft.trim() !== '' &&
    draftIssues(card).length === 0
  );
}

export function reconcileRoomNextActionRun(runId: string): void {
  const isItsAttempt = [eq(actions.lastRunId, runId), eq(actions.status, 'working')];
  const [row] = nextActionsWhere(...isItsAttempt);
  const run = row && requestAndRunOf(row.workspaceId, runId)?.run;
  // A run that is still going keeps its row working. A run that cannot be found does not return
  // here and is blocked below as stopped.
  if (!row || (run && !isFinalRunStatus(run.status))) return;
  if (run?.status !== 'completed') {
    blockRoomNextAction(
      row.id,
      'The attempt stopped before the draft was finished. Review the activity before trying again.',
    );
  } else if (hasFinishedDraft(row, run)) {
    // Repeats the conditions of the read, so that only the attempt of this run can be completed.
    move({ status: 'completed' }, ...isItsAttempt);
  } else {
    blockRoomNextAction(
      row.id,
      'The room finished without a verified draft. Ask it to continue from the Work card.',
    );
  }
}

function reconcileRoomNextActions(roomId: string): void {
  for (const { lastRunId } of nextActionsWhere(eq(actions.roomId, roomId), eq(actions.status, 'working'))) {
    if (lastRunId) reconcileRoomNextActionRun(lastRunId);
  }
}

function reconcileOriginRoomNextActions(workspaceId: string, roomId: string): void {
  for (const { id, originRunId } of nextActionsWhere(eq(actions.roomId, roomId), isPlanned())) {
    const origin = requestAndRunOf(workspaceId, originRunId)?.run;
    // The follow-up stays planned while its origin is running or once that has completed. An
    // origin that is missing, or ended in another way, blocks it.
    if (origin && (origin.status === 'completed' || !isFinalRunStatus(origin.status))) continue;
    blockRoomNextAction(
      id,
      'The check that created this follow-up stopped before completion. Review its Work card before continuing.',
    );
  }
}

export function dueRoomNextAction(
  workspaceId: string,
  roomId: string,
  now = timestamp(),
): NextAction | undefined {
  // Settling comes first, so that a follow-up whose origin failed is blocked here and not handed
  // out as due.
  reconcileRoomNextActions(roomId);
  reconcileOriginRoomNextActions(workspaceId, roomId);
  // Times are compared as text. The sort is stable, so rows with equal times keep their order of
  // creation. Nothing is claimed yet; without a due row the result is undefined.
  return nextActionsWhere(eq(actions.roomId, roomId), isPlanned(), lte(actions.eligibleAt, now)).toSorted(
    (one, other) => one.eligibleAt.localeCompare(other.eligibleAt),
  )[0];
}

/**
 * Listing also writes: rows whose runs have ended are settled before they are shown. An unknown
 * room gives an empty list.
 */
export function listRoomNextActions(workspaceId: string, programId: string): RoomNextActionView[] {
  const room = roomRow(workspaceId, programId);
  if (!room) return [];
  reconcileRoomNextActions(room.id);
  reconcileOriginRoomNextActions(workspaceId, room.id);
  return nextActionsWhere(eq(actions.roomId, room.id)).map(nextActionView);
}
