/*
 * Runs a suggested action directly through its source tool, for a card or for one classified
 * e-mail of a review. Both paths check the request, store the status 'executing', await
 * callForOwner, and then settle the status by outcome: done, refused or unconfirmed. A refused
 * action becomes available again, while an unconfirmed one does not, because it may have taken
 * effect. recoverInterruptedFastActions deals with what a stopped process left at 'executing' and
 * marks it unconfirmed.
 */
import { and, eq, sql, type SQL } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { conflict, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  MAX_ACTION_ERROR,
  programCardIsLocked,
  type ActionReceipt,
  type ProgramWorkLineAction,
  type ProgramWorkSession,
  type ProposedAction,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { selectedSourceConnection } from '../cards/replies/sourceConnection.ts';
import { changeCard, changeCardAsItIsNow, type CardAddress } from '../cards/store/changeCard.ts';
import { getRoomRecord, recordOf, ROOM_RESULT } from '../cards/store/records.ts';
import { NO_SUGGESTED_ACTION, updateProgramWorkLineAction } from './followUps.ts';
import { lineActionInput } from './screenProposedActions.ts';
import { findProgramWorkSession, getProgramWorkSession, isSessionRow } from './sessionRows.ts';
import { callForOwner, type CallOutcome } from './sourceCalls.ts';

/** One-click actions of cards and of reviewed e-mails. Each is claimed before its call, so it runs once. */

const log = createLogger('room-reviews');

const INTERRUPTED_ACTION =
  'Tavrin stopped while this action was running. Check the source to see whether it went through.';
const NOT_COMPLETED = 'The action could not be completed.';

const alreadyRan = () => conflict('This action already ran or is running.');

/**
 * Only the action with this key changes; a key the card no longer has leaves the statuses as they
 * are.
 */
const withStatus = (card: RoomResult, key: string, status: ProposedAction['status']): RoomResult => ({
  ...card,
  proposedActions: card.proposedActions.map((action) =>
    action.key === key ? { ...action, status } : action,
  ),
});

/**
 * Receipts are appended, so earlier attempts on the same key remain in the list.
 */
const withReceipt = (
  card: RoomResult,
  key: string,
  outcome: Pick<ActionReceipt, 'status' | 'receipt' | 'error'>,
): RoomResult => ({
  ...card,
  actionReceipts: [
    ...card.actionReceipts,
    { action: 'proposed_action', key, via: 'fast_path', at: timestamp(), ...outcome },
  ],
});

/** A card that was closed or began to send during the call keeps that status. */
const markProposedActionUnconfirmed = (address: CardAddress, key: string, error: string): RoomResult =>
  changeCardAsItIsNow(address, (card) => ({
    ...withReceipt(withStatus(card, key, 'unconfirmed'), key, { status: 'unconfirmed', error }),
    status: programCardIsLocked(card.status) ? card.status : 'unconfirmed',
  }));

export async function executeRoomProposedActionFast(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  key: string,
): Promise<RoomResult> {
  const { result } = getRoomRecord(workspaceId, programId, id);
  // The owner decided on the basis of one revision, and the card may offer something else by now.
  if (result.revision !== revision)
    throw conflict('This item changed. Reload it before running this action.');
  if (programCardIsLocked(result.status)) throw conflict('This result is already locked.');
  const action = result.proposedActions.find((proposed) => proposed.key === key);
  if (!action) throw conflict('This action is no longer available on this card.');
  const { fastPath } = action;
  if (!fastPath)
    throw new ServiceError(
      'BAD_REQUEST',
      'This action has no direct tool call; send it to the room instead.',
    );
  // Only 'available' may run. This is also what refuses a second click, which finds the
  // 'executing' stored by the first, and a repeat after an unconfirmed outcome.
  if (action.status !== 'available') throw alreadyRan();
  // The action was prepared for one connection. If the owner has since selected another account
  // for this tool, it must not run against either.
  if (selectedSourceConnection(workspaceId, programId, fastPath.tool) !== fastPath.connectionId) {
    throw conflict('Selected account changed. Refresh this card.');
  }

  const address = { workspaceId, programId, id };
  // The claim has to be stored before the await below: during the call other requests run, and
  // they must find the action taken.
  changeCard(address, revision, (card) => withStatus(card, key, 'executing'));
  const { kind, text } = await callForOwner(workspaceId, fastPath);
  if (kind === 'unconfirmed') {
    return markProposedActionUnconfirmed(
      address,
      key,
      text || 'The action could not be confirmed. Check the source directly before retrying.',
    );
  }
  // The card is changed as it stands after the call, without the caller's revision, because that
  // one dates from before the claim.
  return changeCardAsItIsNow(address, (card) => {
    // A refusal leaves no receipt. The action becomes available for another try and the card shows
    // the reason.
    if (kind === 'refused') return { ...withStatus(card, key, 'available'), error: text || NOT_COMPLETED };
    // An empty text is left out, so the receipt field is present only when the source said
    // something.
    const done = withReceipt(withStatus(card, key, 'executed'), key, {
      status: 'completed',
      ...(text && { receipt: text }),
    });
    // A card locked during the call gets the new action status and the receipt, but its own status
    // and error stay untouched.
    if (programCardIsLocked(card.status)) return done;
    // Success clears an earlier error. A primary action also completes the card and marks it
    // reviewed, while a secondary one leaves the card's status alone.
    return { ...done, error: undefined, ...(action.primary && { status: 'completed', reviewed: true }) };
  });
}

type LineState = Pick<ProgramWorkLineAction, 'status' | 'error'>;

/**
 * The error is cut to MAX_ACTION_ERROR characters, and a missing one is stored as null, which
 * clears the text of an earlier attempt.
 */
const setLine = (workspaceId: string, id: string, sourceItemId: string, { status, error }: LineState) =>
  updateProgramWorkLineAction(workspaceId, id, sourceItemId, (action) => ({
    ...action,
    status,
    error: error?.slice(0, MAX_ACTION_ERROR) ?? null,
  }));

function lineStateAfter({ kind, text }: CallOutcome): LineState {
  if (kind === 'done') return { status: 'executed', error: null };
  if (kind === 'refused') return { status: 'available', error: text || NOT_COMPLETED };
  // What remains is the unconfirmed case. It does not return to 'available', so
  // executeWorkLineAction will refuse to run the line again.
  return {
    status: 'unconfirmed',
    error: text || 'The action could not be confirmed. Check Gmail before retrying.',
  };
}

export async function executeWorkLineAction(
  workspaceId: string,
  id: string,
  sourceItemId: string,
): Promise<ProgramWorkSession> {
  const { programId, classifications } = getProgramWorkSession(workspaceId, id);
  const item = classifications.find((candidate) => candidate.sourceItemId === sourceItemId);
  if (!item?.proposedAction?.fastPath) throw new ServiceError('NOT_FOUND', NO_SUGGESTED_ACTION);
  if (item.proposedAction.status !== 'available') throw alreadyRan();
  const { tool, input, connectionId: screenedFor } = item.proposedAction.fastPath;
  // The input is built afresh from the item's own message id, or its source item id if it has
  // none, and must equal the stored one. An action whose input names another message is refused.
  // Comparing JSON text makes the order of the keys matter too.
  if (JSON.stringify(lineActionInput(tool, item.sourceMessageId ?? sourceItemId)) !== JSON.stringify(input)) {
    throw conflict('This suggested action no longer matches the email. Run the review again.');
  }
  const connectionId = selectedSourceConnection(workspaceId, programId, tool);
  // After this check the connection is the one the action was screened for; a missing selection is
  // refused here as well.
  if (connectionId !== screenedFor) throw conflict('Selected account changed. Run the review again.');

  // As with cards, the claim is stored before the call, so a parallel request stops at the status
  // check above.
  setLine(workspaceId, id, sourceItemId, { status: 'executing', error: null });
  const outcome = await callForOwner(workspaceId, { connectionId, tool, input });
  return setLine(workspaceId, id, sourceItemId, lineStateAfter(outcome));
}

/** By type first and by text second, so that next to nothing is parsed. */
const mayBeExecuting = (ofType: SQL) => and(ofType, sql`instr(payload, '"executing"') > 0`);

/** At start-up: whether an action that was under way went through, only the owner can find out. */
export function recoverInterruptedFastActions(): { cards: number; lines: number } {
  const counts = { cards: 0, lines: 0 };
  // The text search only narrows the rows, as the word could stand elsewhere in the payload. The
  // loops below check the status of each action before changing it.
  const cardRows = getDb()
    .select()
    .from(feedItems)
    .where(mayBeExecuting(eq(feedItems.recordType, ROOM_RESULT)))
    .all();
  for (const { row, result } of cardRows.flatMap((found) => recordOf(found) ?? [])) {
    const address = { workspaceId: row.workspaceId, programId: result.programId, id: row.id };
    for (const { key } of result.proposedActions.filter(({ status }) => status === 'executing')) {
      // Caught for each action, so that one card that cannot be changed does not keep the others
      // from being recovered.
      try {
        markProposedActionUnconfirmed(address, key, INTERRUPTED_ACTION);
        // Counts actions, not distinct cards: a card with two interrupted actions adds 2. A failed
        // recovery adds nothing.
        counts.cards += 1;
      } catch (err) {
        log.warn({ err, cardId: row.id }, 'Could not recover an interrupted card action');
      }
    }
  }

  // Only the ids are fetched here; the session itself is read by findProgramWorkSession, and one
  // it does not find contributes no lines.
  const sessionRows = getDb()
    .select({ id: feedItems.id, workspaceId: feedItems.workspaceId })
    .from(feedItems)
    .where(mayBeExecuting(isSessionRow))
    .all();
  for (const { id, workspaceId } of sessionRows) {
    for (const { sourceItemId, proposedAction } of findProgramWorkSession(workspaceId, id)?.classifications ??
      []) {
      if (proposedAction?.status !== 'executing') continue;
      try {
        // setLine reads the session anew each time, so recovering the second line of a review does
        // not overwrite the first.
        setLine(workspaceId, id, sourceItemId, { status: 'unconfirmed', error: INTERRUPTED_ACTION });
        counts.lines += 1;
      } catch (err) {
        log.warn({ err, workSessionId: id }, 'Could not recover an interrupted email action');
      }
    }
  }
  return counts;
}
