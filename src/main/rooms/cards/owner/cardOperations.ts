import { and, eq, ne } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  cardCanReopen,
  cardIsClosed,
  cardTwinKey,
  draftIssues,
  hasPlaceholder,
  resultStatus,
  type ActionReceipt,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { markableMessageId, markSourceRead, readReceipt } from '../replies/markRead.ts';
import { changeCard, changeCardAsItIsNow } from '../store/changeCard.ts';
import { cardOwnerWorkNow, ownerEditedDraft, roomCardIsLocked } from '../store/ownerWork.ts';
import { getRoomRecord } from '../store/records.ts';

const log = createLogger('room-cards');

function assertUnlocked(card: RoomResult, refusal = 'This result is already locked.'): void {
  if (roomCardIsLocked(card)) throw new ServiceError('CONFLICT', refusal);
}

const finished = (card: RoomResult, at: string, further: readonly ActionReceipt[] = []): RoomResult => ({
  ...card,
  status: 'completed',
  reviewed: true,
  error: undefined,
  actionReceipts: [...card.actionReceipts, { action: 'review_output', status: 'completed', at }, ...further],
});

interface CardEdit extends Pick<RoomResult, 'draft' | 'values' | 'reviewed'> {
  /** The owner has read what the checks found in the room's draft, and wants it as it is. */
  asWritten?: boolean | undefined;
}

/** `values` are all the answers: one that is left out is removed. */
export function editRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
  { draft, values, reviewed, asWritten }: CardEdit,
): RoomResult {
  return changeCard({ workspaceId, programId, id }, revision, (card) => {
    assertUnlocked(card, 'This result is locked. Delivery cannot be repeated from this card.');
    // An answer outlives its question when the room publishes the card again. It may come back as it is.
    const isKnown = ([key, answer]: [string, string]) =>
      card.missing.some((question) => question.key === key) || card.values[key] === answer;
    if (!Object.entries(values).every(isKnown)) throw new ServiceError('BAD_REQUEST', 'Unknown result field');
    // The owner knows what their own words promise.
    const isOwnText = ownerEditedDraft({ ...card, draft }) && !hasPlaceholder(draft);
    const isAccepted = asWritten || (reviewed && isOwnText);
    const next = {
      ...card,
      draft,
      values,
      reviewed,
      error: undefined,
      ...(isAccepted && { acceptedDraft: draft }),
    };
    return { ...next, status: resultStatus(next) };
  });
}

export function deferRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  return changeCard({ workspaceId, programId, id }, revision, (card) => {
    assertUnlocked(card);
    return { ...card, status: 'deferred', reviewed: false, error: undefined };
  });
}

export function completeRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  return changeCard({ workspaceId, programId, id }, revision, (card) => {
    assertUnlocked(card);
    const isSoundAction = card.workType === 'action' && draftIssues(card).length === 0;
    if (!isSoundAction && (card.status !== 'ready' || resultStatus(card) !== 'ready'))
      throw new ServiceError(
        'PRECONDITION_FAILED',
        'Review this item and complete missing information first.',
      );
    return finished(card, timestamp());
  });
}

/** "Mark handled": completes the card as it is, and marks its mail read where that is possible. */
export async function acknowledgeRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): Promise<RoomResult> {
  const address = { workspaceId, programId, id };
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  if (card.revision !== revision)
    throw new ServiceError('CONFLICT', 'This item changed. Reload it before marking it handled.');
  if (card.workType === 'draft')
    throw new ServiceError('BAD_REQUEST', 'Review or send the prepared reply instead.');
  assertUnlocked(card);

  const messageId = markableMessageId(card);
  if (messageId) await markSourceRead(address, { connectionId: card.connectionId, messageId });
  return changeCardAsItIsNow(address, (current) => {
    // An import may have begun while Gmail was asked.
    assertUnlocked(current);
    const at = timestamp();
    return finished(current, at, messageId ? [readReceipt(messageId, at)] : []);
  });
}

/** Acknowledges the cards that are still the same problem as the one that is kept. */
export async function closeRoomCardCopies(
  workspaceId: string,
  programId: string,
  keepId: string,
  ids: readonly string[],
): Promise<{ closed: string[]; failed: { id: string; message: string }[] }> {
  const twinKey = cardTwinKey(getRoomRecord(workspaceId, programId, keepId).result);
  if (!twinKey) throw new ServiceError('BAD_REQUEST', 'This card has no copies to close.');
  const closed: string[] = [];
  const failed: { id: string; message: string }[] = [];
  for (const id of new Set(ids.filter((other) => other !== keepId))) {
    try {
      const { result: copy } = getRoomRecord(workspaceId, programId, id);
      if (cardTwinKey(copy) !== twinKey)
        throw new ServiceError('CONFLICT', 'This card is no longer the same problem.');
      await acknowledgeRoomRecord(workspaceId, programId, id, copy.revision);
      closed.push(id);
    } catch (err) {
      const isRefusal = err instanceof ServiceError;
      if (!isRefusal) log.warn({ err, cardId: id }, 'Could not close the copy of a card');
      failed.push({ id, message: isRefusal ? err.message : 'This card could not be closed. Try again.' });
    }
  }
  return { closed, failed };
}

/** For a card whose source item has gone. Undefined when it stays: it is closed, or holds the owner's work. */
export function closeRoomRecordFromSource(
  workspaceId: string,
  programId: string,
  id: string,
  reason: string,
  { ownerDid = false }: { ownerDid?: boolean } = {},
): RoomResult | undefined {
  const holds = (card: RoomResult) => {
    const work = cardOwnerWorkNow(workspaceId, id, card);
    return work === 'in_flight' || (work === 'edited' && !ownerDid);
  };
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  if (cardIsClosed(card.status) || holds(card)) return undefined;
  return changeCard({ workspaceId, programId, id }, card.revision, (current) => {
    if (holds(current)) throw new ServiceError('CONFLICT', 'This card holds the owner’s work.');
    return { ...current, status: 'completed', sourceClosed: { reason, at: timestamp() } };
  });
}

/**
 * Opens a closed card again; undefined when it stays as it is. This alone brings a card's row back from the
 * archive, also that of a card which a publication has opened.
 */
export function reopenRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  { ownerAsked = false }: { ownerAsked?: boolean } = {},
): RoomResult | undefined {
  const { row, result: card } = getRoomRecord(workspaceId, programId, id);
  if (!cardIsClosed(card.status)) {
    if (row.state === 'archived') placeOpenCard(id, card);
    return undefined;
  }
  const last = card.actionReceipts.findLast(({ action }) => action !== 'mark_source_read');
  const wasSent = last?.action === 'send_source_reply' && last.status === 'completed';
  if (!card.sourceClosed && (!ownerAsked || wasSent)) return undefined;

  return getDb().transaction(() => {
    placeOpenCard(id, card);
    return changeCard({ workspaceId, programId, id }, card.revision, (current) => ({
      ...current,
      sourceClosed: undefined,
      error: undefined,
      status: resultStatus(current),
    }));
  });
}

/** The owner takes up what they have set aside, or have closed by mistake. What has left stays closed. */
export function takeUpRoomRecord(
  workspaceId: string,
  programId: string,
  id: string,
  revision: number,
): RoomResult {
  const { result: card } = getRoomRecord(workspaceId, programId, id);
  if (card.revision !== revision)
    throw new ServiceError('CONFLICT', 'This card changed. Look at it again before reopening it.');
  if (cardCanReopen(card)) reopenRoomRecord(workspaceId, programId, id, { ownerAsked: true });
  // A program whose source is done closes its card again at once.
  const { result: now } = getRoomRecord(workspaceId, programId, id);
  if (cardIsClosed(now.status))
    throw new ServiceError('CONFLICT', 'This card is finished, so it cannot be reopened.');
  return now;
}

/** On Home, the card of a review stands for the cards that the review shows. */
export function placeOpenCard(id: string, { lastSeenWorkSessionId }: RoomResult): void {
  const state = lastSeenWorkSessionId ? 'archived' : 'active';
  getDb()
    .update(feedItems)
    .set({ state })
    .where(and(eq(feedItems.id, id), ne(feedItems.state, state)))
    .run();
}
