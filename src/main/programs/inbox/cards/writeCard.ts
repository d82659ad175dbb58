/** Gives a row the card of its conversation. After the one read of Gmail, card and row change together. */
import { timestamp } from '#main/db/index.ts';
import {
  announceCard,
  cardOwnerWorkNow,
  changeCard,
  gmailCardDedupKey,
  reopenRoomRecord,
  roomCardActions,
  roomDraftHashOf,
  sameSourceContent,
  storeNewCard,
} from '#main/rooms/cards/index.ts';
import { getRoomSession, roomRow } from '#main/rooms/definitions/index.ts';
import { rankProgramWorkCandidates } from '#main/rooms/reviews/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import {
  isLiveGmailState,
  readTriageAnswer,
  type InboxRowState,
  type InboxStateReason,
  type InboxTriageAnswer,
} from '#shared/inbox/index.ts';
import {
  cardIsClosed,
  INBOX_PROGRAM_ID,
  resultStatus,
  roomResultSchema,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { placeAsCard } from '../ledger/placement.ts';
import {
  inTransaction,
  NO_RETRY,
  rowById,
  rowsByMessageIds,
  storedGmail,
  theRow,
  updateRows,
  type InboxMailbox,
  type InboxRow,
} from '../ledger/rows.ts';
import { failureText, gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import { isSuspicious } from '../triage/nextSteps.ts';
import { cardAddress, existingCard, inboxCard, withListenerPaused } from './roomCards.ts';

export const ALREADY_REPLIED = 'You already replied to this conversation in Gmail.';
export const NOT_ON_WORK = 'This email is no longer on Work.';

const SUSPICIOUS =
  'This email may be an attempt at fraud. Check with the sender by a way you already know before you pay, sign in or answer.';
const WRITTEN_EARLIER = 'Your text was written before the newest email. Check that it still fits.';

export interface CardRequest {
  workspaceId: string;
  mailbox: InboxMailbox;
  row: InboxRow;
  reason: InboxStateReason;
  /** The states from which the row may move. */
  from: readonly InboxRowState[];
  transport?: InboxTransport;
  ownerAsked?: boolean;
  /** The owner wants a reply, whatever the mail was sorted as. */
  redraft?: { workType: 'draft' };
}

export type CardOutcome =
  | { kind: 'card'; cardId: string; joined: boolean }
  | { kind: 'line' }
  | { kind: 'waiting'; error: string }
  | { kind: 'refused'; message: string };

const refused = (message: string) => ({ kind: 'refused', message }) as const;

const withStatus = (card: RoomResult): RoomResult => ({ ...card, status: resultStatus(card) });

function priorityFor(row: InboxRow, { category, signals, confidence }: InboxTriageAnswer) {
  const mail = { id: row.id, sourceItemId: row.threadId, occurredAt: row.receivedAt };
  const [ranked] = rankProgramWorkCandidates([{ ...mail, confidence, reasonKey: category, signals }], false);
  return ranked?.ranking.band === 'urgent' ? 'high' : 'normal';
}

/** Lets the drafts pass take the row at once. */
export function resetDraftTries(rowId: string): void {
  updateRows(theRow(rowId), { ...NO_RETRY, draftMessageId: null, fetchAttempts: 0 }, timestamp());
}

/** Who a reply goes to is read from Gmail. Only title, finding and class are a model's. */
function cardFor(
  { workspaceId, mailbox, row, redraft }: CardRequest,
  answer: InboxTriageAnswer,
  gmail: GmailSnapshot,
) {
  const room = roomRow(workspaceId, INBOX_PROGRAM_ID);
  const { sessionId, agentId } = room
    ? { sessionId: room.sessionId, agentId: room.executorAgentId }
    : getRoomSession(workspaceId, INBOX_PROGRAM_ID);
  const wantsReply = redraft || (answer.category === 'reply_needed' && !isSuspicious(answer));
  const workType = wantsReply && gmail.recipient ? 'draft' : 'action';
  const goesElsewhere = gmail.recipient && gmail.recipient.toLowerCase() !== row.senderAddress;
  const cautions = [
    isSuspicious(answer) && SUSPICIOUS,
    goesElsewhere && `A reply goes to ${gmail.recipient}, not to the address that this email came from.`,
  ];
  return withStatus(
    roomResultSchema.parse({
      programId: INBOX_PROGRAM_ID,
      sessionId,
      ownerAgentId: agentId,
      revision: 1,
      status: 'needs_review',
      workType,
      priority: priorityFor(row, answer),
      title: answer.title,
      finding: answer.summary,
      reasonKey: answer.category,
      cautions: cautions.filter(Boolean),
      roomDraftHash: roomDraftHashOf(''),
      source: { kind: 'gmail', messageId: row.messageId },
      sourceItemId: gmail.threadId,
      sourceRevision: gmail.contentVersion ?? gmail.version,
      gmail,
      connectionId: mailbox.connectionId,
      availableActions: roomCardActions(mailbox.connectionId, workType, gmail),
    }),
  );
}

/** The owner's text and answers, under the newest mail. They have to review them again. */
function withOwnerWork(prior: RoomResult, fresh: RoomResult): RoomResult {
  const { workType, draft, roomDraftHash, missing, values } = prior;
  return {
    ...fresh,
    workType,
    draft,
    roomDraftHash,
    missing,
    values,
    draftFor: workType === 'draft' ? fresh.gmail?.messageId : undefined,
    availableActions: roomCardActions(fresh.connectionId, workType, fresh.gmail),
    cautions: [...fresh.cautions, ...(draft ? [WRITTEN_EARLIER] : [])],
  };
}

/** Makes the conversation's card fit the row. Answers why it cannot, if so. */
function reuse(
  request: CardRequest,
  id: string,
  prior: RoomResult,
  fresh: RoomResult,
): CardOutcome | undefined {
  const { workspaceId, row, ownerAsked = false } = request;
  if (cardIsClosed(prior.status) && !reopenRoomRecord(workspaceId, INBOX_PROGRAM_ID, id, { ownerAsked })) {
    return ownerAsked ? refused(ALREADY_REPLIED) : { kind: 'line' };
  }
  const card = inboxCard(workspaceId, id) ?? prior;
  const change = (next: RoomResult) =>
    void changeCard(cardAddress(workspaceId, id), card.revision, () => withStatus(next));
  // What the owner left on a card that has closed since was for the mail of that time.
  const work = cardIsClosed(prior.status) ? null : cardOwnerWorkNow(workspaceId, id, card);
  if (work === 'in_flight') {
    return ownerAsked
      ? refused('Tavrin is still working on this conversation. Try again in a moment.')
      : undefined;
  }
  if (sameSourceContent(card, fresh.sourceRevision, fresh.gmail)) {
    const { source, gmail, connectionId } = fresh;
    const isOfRow = card.source.kind === 'gmail' && card.source.messageId === row.messageId;
    const isCurrent = isOfRow && card.connectionId === connectionId && card.gmail?.body === gmail?.body;
    return isCurrent ? undefined : change({ ...card, source, gmail, connectionId });
  }
  if (work && !ownerAsked) return undefined;
  resetDraftTries(row.id);
  return change({ ...(work ? withOwnerWork(card, fresh) : fresh), actionReceipts: card.actionReceipts });
}

function writeAndPlace(request: CardRequest, gmail: GmailSnapshot): CardOutcome {
  const { workspaceId, mailbox, reason, from } = request;
  const row = rowById(request.row.id);
  const isLive = row && isLiveGmailState(storedGmail(row));
  if (!row || !from.includes(row.state) || !(isLive || row.display === 'card')) return refused(NOT_ON_WORK);
  const answer = readTriageAnswer(row.triageJson);
  if (!answer) return refused('This email is still being sorted. Try again in a moment.');
  // A note to oneself, or a contact form in the owner's name, has a row. A reply has none.
  if (gmail.facts.latestFromUser && rowsByMessageIds(mailbox.id, [gmail.messageId]).size === 0)
    return { kind: 'line' };

  const fresh = cardFor({ ...request, row }, answer, gmail);
  const key = gmailCardDedupKey(workspaceId, INBOX_PROGRAM_ID, mailbox.connectionId, gmail.threadId);
  const found = existingCard(workspaceId, key, fresh.sessionId);
  // A card that the owner closed stays the record of what they did. New mail gets a new one.
  const isHistory = (card: RoomResult) =>
    cardIsClosed(card.status) && !card.sourceClosed && !sameSourceContent(card, fresh.sourceRevision, gmail);
  const existing = found && !isHistory(found.card) ? found : null;
  const refusal = existing && reuse(request, existing.id, existing.card, fresh);
  if (refusal) return refusal;

  const cardId = existing?.id ?? storeNewCard(workspaceId, key, fresh, null);
  if (!existing) resetDraftTries(row.id);
  // A row that is held for the owner's work on its card is not live, and is where it belongs.
  if (isLive) placeAsCard({ mailbox, row, cardId, reason, from });
  if (!existing) announceCard(workspaceId, INBOX_PROGRAM_ID, cardId);
  return { kind: 'card', cardId, joined: existing !== null && !cardIsClosed(existing.card.status) };
}

export async function writeInboxCard(request: CardRequest): Promise<CardOutcome> {
  const { mailbox, row, transport = gmailInboxTransport } = request;
  let gmail: GmailSnapshot;
  try {
    gmail = await transport.thread(mailbox.connectionId, row.messageId);
  } catch (error) {
    return { kind: 'waiting', error: failureText(error) };
  }
  return withListenerPaused(() => inTransaction(() => writeAndPlace(request, gmail)));
}

/** Null when the card cannot become a reply to this message. */
export function makeInboxReplyCard(
  workspaceId: string,
  mailbox: InboxMailbox,
  cardId: string,
  messageId: string,
): RoomResult | null {
  const card = inboxCard(workspaceId, cardId);
  if (!card || card.workType === 'draft') return card ?? null;
  const { gmail } = card;
  if (gmail?.messageId !== messageId || !gmail.recipient || cardIsClosed(card.status)) return null;
  if (cardOwnerWorkNow(workspaceId, cardId, card) === 'in_flight') return null;
  const reply = withStatus({
    ...card,
    workType: 'draft',
    draft: '',
    missing: [],
    values: {},
    reviewed: false,
    roomDraftHash: roomDraftHashOf(''),
    draftFor: undefined,
    availableActions: roomCardActions(mailbox.connectionId, 'draft', gmail),
  });
  return withListenerPaused(() => changeCard(cardAddress(workspaceId, cardId), card.revision, () => reply));
}
