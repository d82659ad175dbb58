/**
 * A mail that needs the owner exists twice, as rows and as a card, and either can change alone. Every change
 * ends in `syncInboxCard`, which does nothing to a pair that is in step.
 */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, inboxMessages as messages } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  cardOwnerWorkNow,
  checkRoomRecordReply,
  closeRoomRecordFromSource,
  reopenRoomRecord,
} from '#main/rooms/cards/index.ts';
import {
  inboxTabsKey,
  isLiveGmailState,
  normalizeInboxTabs,
  type InboxStateReason,
} from '#shared/inbox/index.ts';
import { awaitsReplyOutcome, cardIsClosed, INBOX_PROGRAM_ID, type RoomResult } from '#shared/rooms/index.ts';
import { InboxActionRefused, inboxCardsOn } from '../common.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { applyTabsToRows } from '../ledger/observations.ts';
import { markNotForMe } from '../ledger/ownerOutcomes.ts';
import {
  finishRow,
  holdForOwnerWork,
  linkedCardIds,
  placeAgain,
  placeAsCard,
  placeAsLine,
} from '../ledger/placement.ts';
import { closeUnshielded, inboxRowsFor } from '../ledger/receipts.ts';
import {
  inState,
  inTransaction,
  ofMailbox,
  rowById,
  selectRows,
  shownAs,
  storedGmail,
  type InboxRow,
} from '../ledger/rows.ts';
import { cardWorkOf, ofThread } from '../ledger/threads.ts';
import { inboxChosenTabs, inboxReadTabs, storeInboxChosenTabs } from '../sync/readTabs.ts';
import { inboxCard, isListenerPaused, openInboxCardIds, withListenerPaused } from './roomCards.ts';

const log = createLogger('inbox');

/** The owner has dealt with the mail, so an edit of theirs does not keep its card open. */
const OWNER_CLOSES: ReadonlySet<string | null> = new Set<InboxStateReason>([
  'replied_in_gmail',
  'owner_not_for_me',
  'owner_done',
  'owner_no_reply',
  'owner_marked_read',
  'owner_archived',
  'owner_unsubscribed',
  'sent',
  'handled',
]);

/**
 * Both parts count: a row that is done may still say 'card', but it no longer shows one.
 */
const isCardRow = ({ state, display }: InboxRow) => state === 'on_work' && display === 'card';

/**
 * Compares the two sides and moves the one that lags. A closed card acts on the rows that still
 * show it, an open card without such rows follows its newest row, and an open card with rows lets
 * them close unless the owner has work on it.
 */
export function syncInboxCard(workspaceId: string, cardId: string): void {
  if (!inboxCardsOn(workspaceId)) return;
  // Newest first, because an open card that no row shows is judged by the latest mail.
  const rows = selectRows(eq(messages.resultId, cardId)).orderBy(desc(messages.receivedAt)).all();
  const [newest] = rows;
  const card = newest && inboxCard(workspaceId, cardId);
  if (!newest || !card) return;
  const cardRows = rows.filter(isCardRow);

  if (cardIsClosed(card.status)) {
    // Closed on both sides, so the pair is in step.
    if (cardRows.length === 0) return;
    // A card closed by its source, while a row still shows it, comes back. Any other closing was
    // the owner's, and there the rows follow. The listener is paused because reopening would
    // otherwise call this function again from within.
    if (card.sourceClosed) withListenerPaused(() => reopenRoomRecord(workspaceId, INBOX_PROGRAM_ID, cardId));
    else applyOwnerOutcome(card, rows);
  } else if (cardRows.length === 0) {
    followLastRow(cardId, card, newest);
  } else if (!cardOwnerWorkNow(workspaceId, cardId, card)) {
    // Each row closes in a transaction of its own, and only those that did close are kept.
    const closed = cardRows.filter((row) => inTransaction(() => closeUnshielded(row)));
    // The closed rows may have been the last to show the card, so the pair is compared once more.
    // This ends, because it repeats only after a row has closed.
    if (closed.length > 0) syncInboxCard(workspaceId, cardId);
  }
}

/** For an open card that no row shows. */
function followLastRow(cardId: string, card: RoomResult, row: InboxRow): void {
  const { workspaceId, state, stateReason } = row;
  // A line on Work takes its open card back, unless the row is claimed. If placing fails, control
  // falls through to the warning below.
  if (state === 'on_work' && !row.claimLabel) {
    const mailbox = activeMailbox(workspaceId);
    const placing = { row, cardId, reason: 'placed', from: ['on_work'] } as const;
    // Rows of a mailbox that is no longer the active one are not placed.
    if (mailbox?.id === row.mailboxId && placeAsCard({ mailbox, ...placing })) return;
  }
  if (state !== 'done') {
    const details = { cardId, rowId: row.id, state };
    return log.warn(details, 'An Inbox card has no row on Work and no reason to close; left as it is');
  }
  // An edited card whose row ended with 'newer_message' is held for the owner; the same card with
  // 'replied_in_gmail' closes. Work in flight is held whatever the reason, because its outcome is
  // still to come.
  const ownerDid = OWNER_CLOSES.has(stateReason);
  const work = cardOwnerWorkNow(workspaceId, cardId, card);
  if (work === 'in_flight' || (work === 'edited' && !ownerDid)) {
    holdForOwnerWork(row, { inFlight: work === 'in_flight' });
    return;
  }
  // Paused so that the closing does not set off another sync. A row without a reason closes its
  // card as if a newer message had come.
  withListenerPaused(() =>
    closeRoomRecordFromSource(workspaceId, INBOX_PROGRAM_ID, cardId, stateReason ?? 'newer_message', {
      ownerDid,
    }),
  );
}

/**
 * Null means that the card was closed without being completed, as when it is put off; its rows
 * then become lines.
 */
function ownerFinish({ status, actionReceipts }: RoomResult): InboxStateReason | null {
  if (status !== 'completed') return null;
  // Marking the mail read can follow a sent reply and would hide it. With receipts for a send and
  // then a mark-read, the last one that counts is the send, so the result is 'sent'. No receipts
  // at all gives 'handled'.
  const last = actionReceipts.findLast(({ action }) => action !== 'mark_source_read');
  return last?.action === 'send_source_reply' ? 'sent' : 'handled';
}

function applyOwnerOutcome(card: RoomResult, rows: readonly InboxRow[]): void {
  const finish = ownerFinish(card);
  // The row of the mail that the card showed when the owner closed it.
  const answered = rows.find(({ messageId }) => messageId === card.gmail?.messageId);
  // One transaction, so the rows of a card change together or not at all.
  inTransaction(() => {
    for (const row of rows.filter(({ state }) => state !== 'done')) {
      // What the owner did covers the mail on the card and older ones. If that mail came at 10:00
      // and another at 10:05, the later one is placed again. When the card's mail has no row here,
      // the outcome applies to every open row.
      if (answered && row.receivedAt > answered.receivedAt) placeAgain(row);
      else if (finish) finishRow(row, finish);
      else if (placeAsLine(row.id, { reason: 'placed', from: [row.state] })) {
        // Read again, because the row in hand still has the state from before it was placed.
        const line = rowById(row.id);
        if (line) closeUnshielded(line);
      }
    }
  });
}

/** `exceptCardId` is a card that its own writer is about to complete. */
export function syncCardsFor(
  workspaceId: string,
  messageIds: readonly string[],
  exceptCardId?: string,
): void {
  // Several mails can share a card, and the set syncs it once. Rows without a card are passed
  // over.
  for (const cardId of new Set(inboxRowsFor(workspaceId, messageIds).map(({ resultId }) => resultId))) {
    if (cardId && cardId !== exceptCardId) syncInboxCard(workspaceId, cardId);
  }
}

export function onWorkChanged(event: { workspaceId: string; programId: string; itemId: string }): void {
  // Changes that this code makes itself arrive here too; the pause keeps them from starting a sync
  // inside a sync.
  if (event.programId !== INBOX_PROGRAM_ID || isListenerPaused()) return;
  // An error is kept from whoever changed the card, since that change has already happened.
  try {
    syncInboxCard(event.workspaceId, event.itemId);
  } catch (err) {
    log.warn({ err, cardId: event.itemId }, 'Inbox card listener failed; the next run reconciles');
  }
}

/** Reads only what is open on either side. */
function cardsOutOfStep(workspaceId: string, mailboxId: string): Set<string> {
  // Only open cards tied to a row of this mailbox; untied ones are left to adoption.
  const open = linkedCardIds(mailboxId, openInboxCardIds(workspaceId));
  const { resultId, gmailUnread, gmailInInbox, gmailGone } = messages;
  const cardRows = getDb()
    .select({ resultId, gmailUnread, gmailInInbox, gmailGone })
    .from(messages)
    .where(and(ofMailbox(mailboxId), shownAs('card')))
    .all();
  const shown = new Set(cardRows.map((row) => row.resultId));
  // Rows that show a card which is not open, or whose mail is no longer live in Gmail.
  const astray = cardRows.filter(
    (row) => !open.has(row.resultId ?? '') || !isLiveGmailState(storedGmail(row)),
  );
  // Joins both kinds of mismatch: open cards that no row shows, and cards of stray rows. The set
  // removes repeats, and a row without a card id adds nothing.
  return new Set([
    ...[...open].filter((id) => !shown.has(id)),
    ...astray.flatMap((row) => row.resultId ?? []),
  ]);
}

/** `repliedThreads` are those in which the last sync saw mail that the owner sent. */
export async function reconcileInboxCards(
  workspaceId: string,
  repliedThreads: Iterable<string> = [],
): Promise<{ aligned: number; looked: number }> {
  const mailbox = inboxCardsOn(workspaceId) ? activeMailbox(workspaceId) : undefined;
  if (!mailbox) return { aligned: 0, looked: 0 };
  const picked = cardsOutOfStep(workspaceId, mailbox.id);
  // One card that fails does not keep the others from being aligned.
  for (const cardId of picked) {
    try {
      syncInboxCard(workspaceId, cardId);
    } catch (err) {
      log.warn({ err, cardId }, 'Could not align an Inbox card');
    }
  }

  // Read after the loop above, so rows that it has just closed are no longer looked at.
  const replied = [...repliedThreads].flatMap((threadId) =>
    selectRows(ofThread(mailbox.id, threadId), inState('on_work')).all(),
  );
  let looked = 0;
  for (const cardId of new Set(replied.flatMap(({ resultId }) => resultId ?? []))) {
    const card = inboxCard(workspaceId, cardId);
    // Gmail is asked only about cards whose reply was attempted without a known outcome.
    if (!card || !awaitsReplyOutcome(card)) continue;
    looked++;
    // Awaited one at a time; a failure is logged and the next card follows.
    await checkRoomRecordReply(workspaceId, INBOX_PROGRAM_ID, cardId).catch((err: unknown) =>
      log.warn({ err, cardId }, 'Could not look for an unconfirmed reply in Gmail'),
    );
  }
  return { aligned: picked.size, looked };
}

/** Answers whether the row was closed. It records no feedback. */
export function inboxNotForMe(workspaceId: string, rowId: string): boolean {
  const row = rowById(rowId);
  // The order matters: markNotForMe changes the row, so it runs only once the workspace and work
  // in flight have been checked.
  if (row?.workspaceId !== workspaceId || cardWorkOf(row) === 'in_flight' || !markNotForMe(rowId))
    return false;
  // The row is already closed by the owner's word, so the card closes too, even with an edit on
  // it.
  if (row.resultId) syncInboxCard(workspaceId, row.resultId);
  return true;
}

export function applyInboxTabs(workspaceId: string): { excluded: number; restored: number } {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return { excluded: 0, restored: 0 };
  // Rows change first, and the cards they belong to follow from the ids handed back.
  const { cardIds, ...counts } = applyTabsToRows(mailbox, inboxReadTabs(workspaceId));
  for (const cardId of cardIds) syncInboxCard(workspaceId, cardId);
  return counts;
}

export function setInboxGmailTabs(workspaceId: string, requested: readonly string[]) {
  const tabs = normalizeInboxTabs(requested);
  // Names that are not tabs drop out in normalizing, so a request of only such names is refused
  // before anything is stored.
  if (tabs.length === 0) throw new InboxActionRefused('Choose at least one Gmail tab for Tavrin to read.');
  // Compared before storing; afterwards the two would be equal.
  const changed = inboxTabsKey(tabs) !== inboxTabsKey(inboxChosenTabs(workspaceId));
  storeInboxChosenTabs(workspaceId, tabs);
  // The tabs are applied even when the choice is the same, so rows that lag behind it are still
  // brought into line.
  return { tabs, changed, ...applyInboxTabs(workspaceId) };
}
