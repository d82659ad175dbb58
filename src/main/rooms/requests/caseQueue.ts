/*
 * Decides whether the case runs of an accounting room may start, and keeps the switch for its
 * queue. A case needs an accepted setup, a live QuickBooks connection and a plan built for exactly
 * those two; the queue must also be on, unless the run carries the owner's explicit word to
 * continue. That rule is one SQL condition, used for a whole workspace or a single run. Turning
 * the queue on checks setup and account first, whereas turning it off checks neither.
 */
import { and, count, eq, inArray, isNotNull, notInArray, or, sql, type SQL } from 'drizzle-orm';
import { getConnectionCredential, QUICKBOOKS_REALM_ID } from '#main/connections/index.ts';
import {
  connections,
  feedItems,
  getDb,
  programRoomInstances as rooms,
  programRoomSetups as setups,
  programSourceBindings as bindings,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { cardField, cardsOf } from '../cards/store/records.ts';
import { localStoredProgram } from '../definitions/programs.ts';
import { listRoomRows, roomRow, type RoomRow } from '../definitions/roomBinding.ts';
import { runInput } from './requestRows.ts';

/** An accounting room works through its expense cards by itself, one case run for each. */

const QUICKBOOKS_SOURCE_KEYS = ['quickbooks-company', 'quickbooks'];

/**
 * Shared by the count of pending cards and the test for a single card, so both mean the same set
 * of cards.
 */
const expenseCardsOf = (workspaceId: string, programId: string) =>
  and(
    cardsOf(workspaceId),
    eq(cardField('programId'), programId),
    eq(cardField('workType'), 'expense_candidate'),
  );

export function selectedRoomQuickBooksBinding(workspaceId: string, programId: string) {
  const found = getDb()
    .select()
    .from(bindings)
    .where(
      and(
        eq(bindings.workspaceId, workspaceId),
        eq(bindings.programId, programId),
        eq(bindings.integrationId, 'quickbooks'),
        inArray(bindings.sourceKey, QUICKBOOKS_SOURCE_KEYS),
      ),
    )
    .all();
  // A room may have bindings under both keys. The first key wins whatever order the rows come in,
  // and otherwise the first row found is taken; with no rows the result is undefined.
  return found.find(({ sourceKey }) => sourceKey === QUICKBOOKS_SOURCE_KEYS[0]) ?? found[0];
}

/** The company that a connection is signed in to now. Its name would not tell two companies apart. */
export const quickBooksCompanyOf = (connectionId: string): string | null =>
  getConnectionCredential(connectionId, QUICKBOOKS_REALM_ID);

/**
 * Null means either that no account is bound or that the bound connection has no company stored.
 */
export function roomQuickBooksCompany(workspaceId: string, programId: string): string | null {
  const binding = selectedRoomQuickBooksBinding(workspaceId, programId);
  return binding ? quickBooksCompanyOf(binding.connectionId) : null;
}

/** The room's QuickBooks connection, while it is up. */
export function connectedAccountId(workspaceId: string, programId: string): string | undefined {
  const binding = selectedRoomQuickBooksBinding(workspaceId, programId);
  const account =
    binding && getDb().select().from(connections).where(eq(connections.id, binding.connectionId)).get();
  // A connection must be both connected and not revoked. Undefined also covers a missing binding
  // or row, and it never strictly equals a stored null, so casesMayStart can't mistake two absent
  // accounts for a match.
  return account?.status === 'connected' && !account.revoked ? account.id : undefined;
}

/** A ready-made room has no setup to accept: installing it was that. */
export const READY_MADE_SETUP = 0;

/**
 * Three outcomes: the revision of an activated setup; undefined for a locally stored program
 * without one, which blocks its queue; and 0 for any other program, treated as ready-made. Since 0
 * is a valid answer, callers must compare with undefined and not test for truth.
 */
export const acceptedSetupRevision = (workspaceId: string, programId: string): number | undefined =>
  getDb()
    .select({ revision: setups.currentRevision })
    .from(setups)
    .where(
      and(
        eq(setups.workspaceId, workspaceId),
        eq(setups.activatedProgramId, programId),
        eq(setups.status, 'activated'),
      ),
    )
    .get()?.revision ?? (localStoredProgram(workspaceId, programId) ? undefined : READY_MADE_SETUP);

/** A case starts only with the plan that was built for the room's present setup and account. */
const casesMayStart = ({ workspaceId, programId, ...room }: RoomRow): boolean =>
  room.resolverPlaybookId !== null &&
  acceptedSetupRevision(workspaceId, programId) === room.resolverSetupRevision &&
  connectedAccountId(workspaceId, programId) === room.resolverConnectionId;

/**
 * Whether a queued run of the workspace is a case that may not start. A condition, since hundreds may wait for one
 * connection, and what holds them is read once for each room.
 */
export function isHeldCase(workspaceId: string): SQL {
  // One branch for each room whose plan still fits. A room with its queue on admits any case run
  // of that plan, while one with its queue off admits only runs marked roomCaseExplicitContinue,
  // the mark that continueRoomCase writes. A room that fails casesMayStart adds no branch, so its
  // cases are held.
  const mayStart = listRoomRows(workspaceId)
    .filter(casesMayStart)
    .map((room) =>
      and(
        eq(runs.roomId, room.id),
        eq(runs.playbookId, room.resolverPlaybookId ?? ''),
        room.queueProcessingEnabled ? undefined : isNotNull(runInput('roomCaseExplicitContinue')),
      ),
    );
  // With no branches, or() gives undefined and FALSE stands in, so every case is held. IS NOT TRUE
  // also counts a NULL comparison, such as a run without a room, as held. IS 'case' yields false,
  // not NULL, for a run with no role, so other runs are never held.
  return sql`(${runInput('roomWorkRole')} IS 'case' AND (${or(...mayStart) ?? sql`FALSE`}) IS NOT TRUE)`;
}

export function automaticCaseMayStart(runId: string): boolean {
  const db = getDb();
  const isCase = and(eq(runs.id, runId), eq(runs.status, 'queued'), eq(runInput('roomWorkRole'), 'case'));
  const run = db.select({ workspaceId: runs.workspaceId }).from(runs).where(isCase).get();
  // True for whatever this rule doesn't govern: an unknown run, one no longer queued, or one that
  // isn't a case.
  if (!run) return true;
  // The same condition as for the whole workspace, narrowed to one run, so the two can't disagree.
  const held = and(eq(runs.id, runId), isHeldCase(run.workspaceId));
  return db.select({ id: runs.id }).from(runs).where(held).get() === undefined;
}

function openedRoom(workspaceId: string, programId: string) {
  const room = roomRow(workspaceId, programId);
  if (!room) throw refusal('Open this room before processing its work.');
  return room;
}

export function getProgramRoomQueueState(workspaceId: string, programId: string) {
  const {
    queueProcessingEnabled: enabled,
    queueAdopted: adopted,
    activeRunId,
  } = openedRoom(workspaceId, programId);
  // These statuses leave nothing for the queue to do now, so such cards don't count as pending.
  const isOpen = notInArray(cardField('status'), ['completed', 'deferred', 'sending', 'unconfirmed']);
  const open = getDb()
    .select({ cards: count() })
    .from(feedItems)
    .where(and(expenseCardsOf(workspaceId, programId), isOpen))
    .get();
  return { enabled, adopted, activeRunId, pending: open?.cards ?? 0 };
}

export function setProgramRoomQueueProcessing(workspaceId: string, programId: string, enabled: boolean) {
  const room = openedRoom(workspaceId, programId);
  // Compared with undefined because a ready-made room has revision 0 and must pass.
  if (enabled && acceptedSetupRevision(workspaceId, programId) === undefined) {
    throw refusal("Accept this room's accounting setup before processing its queue.");
  }
  if (enabled && !connectedAccountId(workspaceId, programId)) {
    throw refusal('Select a connected QuickBooks account for this room before processing its queue.');
  }
  // The update applies only if the switch still stands as it was read above. If another change
  // came between, no row matches, and the state returned shows what that change left. queueAdopted
  // is set on turning on and left alone on turning off, so a room can be adopted and yet disabled.
  getDb()
    .update(rooms)
    .set({ queueProcessingEnabled: enabled, ...(enabled && { queueAdopted: true }) })
    .where(and(eq(rooms.id, room.id), eq(rooms.queueProcessingEnabled, room.queueProcessingEnabled)))
    .run();
  return getProgramRoomQueueState(workspaceId, programId);
}

/** A change of such a card fires none of the room's jobs. */
export function expenseCardHandledByQueue(workspaceId: string, programId: string, cardId: string): boolean {
  // With the queue off, or no room row, the card is left to the room's ordinary jobs, and no card
  // is looked up.
  if (!roomRow(workspaceId, programId)?.queueProcessingEnabled) return false;
  const card = getDb()
    .select({ id: feedItems.id })
    .from(feedItems)
    .where(and(eq(feedItems.id, cardId), expenseCardsOf(workspaceId, programId)));
  return card.get() !== undefined;
}
