/** Puts sorted mail on Work: as a card where it needs the owner, else as a line under its sender. */
import { ne } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { blockingClaim, claimOwnerName } from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { inboxDisplayFor, readTriageAnswer } from '#shared/inbox/index.ts';
import { inboxCardsOn } from '../common.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import {
  dueReminders,
  placeAsCard,
  placeAsLine,
  recordPlacementFailure,
  rowsToPlace,
} from '../ledger/placement.ts';
import {
  fromSomeoneElse,
  rowById,
  selectRows,
  shownAs,
  theRow,
  updateRows,
  type InboxMailbox,
  type InboxRow,
} from '../ledger/rows.ts';
import { cardWorkOf, ofThread, retireAsOlder } from '../ledger/threads.ts';
import { failureText, type InboxTransport } from '../sync/transport.ts';
import { syncInboxCard } from './cardSync.ts';
import { ALREADY_REPLIED, NOT_ON_WORK, writeInboxCard } from './writeCard.ts';

const log = createLogger('inbox');

/**
 * A function, so that each pass starts from its own zeros. The keys are also the outcomes that
 * placeRow may answer, and placeInboxRows adds one under the key it gets.
 */
const noCounts = () => ({ cards: 0, joined: 0, lines: 0, claimed: 0, failed: 0, waiting: 0 });
export type PlacementCounts = ReturnType<typeof noCounts>;

interface PassOptions {
  transport?: InboxTransport;
  /** Answers false once the mailbox's triage lease is lost. */
  renewLease?: () => boolean;
}

/** Answers what it counts as; nothing for a row that somebody else has moved meanwhile. */
async function placeRow(
  mailbox: InboxMailbox,
  row: InboxRow,
  transport?: InboxTransport,
): Promise<keyof PlacementCounts | undefined> {
  const { workspaceId, account } = mailbox;
  // A row that could not be placed as a line counts as nothing, so the pass reports no move that
  // did not happen.
  const asLine = () => (placeAsLine(row.id, { reason: 'placed' }) ? 'lines' : undefined);
  const label = claimLabel(mailbox, row);
  if (label) return placeAsLine(row.id, { reason: 'claimed', claimLabel: label }) ? 'claimed' : undefined;

  const others = [ofThread(mailbox.id, row.threadId), ne(messages.id, row.id), fromSomeoneElse(account)];
  // A row from the mailbox's own address joins no card here; it goes on to its sorting answer
  // below.
  const inHand =
    row.senderAddress === account
      ? undefined
      : selectRows(...others, shownAs('card'))
          .all()
          .find(cardWorkOf);
  if (inHand?.resultId) {
    // If the card's mail came at 10:00, a row from 9:00 is retired as older and counts as nothing,
    // while one from 10:00 or 11:00 joins the card without a read of Gmail.
    if (row.receivedAt < inHand.receivedAt) return void retireAsOlder(row);
    if (!placeAsCard({ mailbox, row, cardId: inHand.resultId, reason: 'placed' })) return undefined;
    syncInboxCard(workspaceId, inHand.resultId);
    return 'joined';
  }

  const answer = readTriageAnswer(row.triageJson);
  if (!answer || inboxDisplayFor(answer.category) === 'line') return asLine();
  // Gmail is awaited in here, so the row may move meanwhile. With `from`, a row that is no longer
  // triaged is refused instead of being placed twice.
  const outcome = await writeInboxCard({
    workspaceId,
    mailbox,
    row,
    reason: 'placed',
    from: ['triaged'],
    transport,
  });
  // Either the newest mail is the owner's own and has no row, or the conversation's closed card
  // could not be reopened.
  if (outcome.kind === 'line') return asLine();
  if (outcome.kind === 'card') {
    syncInboxCard(workspaceId, outcome.cardId);
    return outcome.joined ? 'joined' : 'cards';
  }
  // A row that left the triaged state during the read is no failure of this pass, so nothing is
  // recorded against it.
  if (rowById(row.id)?.state !== 'triaged') return undefined;
  const error = outcome.kind === 'waiting' ? outcome.error : outcome.message;
  log.warn(
    { rowId: row.id, error: error.slice(0, 200) },
    'Inbox card could not be written; the email stays on Work as a line',
  );
  return recordPlacementFailure(row, error);
}

/** Says who deals with a mail in place of the Inbox. Null when nobody does. */
export function claimLabel(
  { workspaceId, programId, account }: InboxMailbox,
  { messageId, threadId }: Pick<InboxRow, 'messageId' | 'threadId'>,
): string | null {
  const query = { programId, account, messageIds: [messageId], threadIds: [threadId] };
  const claim = blockingClaim(workspaceId, query);
  if (!claim) return null;
  if (claim.ownerKind === 'tavrin_outbound') return 'Sent by Tavrin';
  return `Handled in ${claimOwnerName(workspaceId, claim) || 'another room'}`;
}

export async function placeInboxRows(
  workspaceId: string,
  { transport, renewLease }: PassOptions = {},
): Promise<PlacementCounts> {
  const counts = noCounts();
  const mailbox = inboxCardsOn(workspaceId) ? activeMailbox(workspaceId) : undefined;
  if (!mailbox) return counts;
  // One row at a time, so that a later mail of a conversation can find the card that an earlier
  // one was just given.
  for (const row of rowsToPlace(mailbox.id)) {
    // Without renewLease the answer is undefined and the pass goes on. Only false ends it, and the
    // counts so far are still returned.
    if (renewLease?.() === false) break;
    const counted = await placeRow(mailbox, row, transport).catch((err: unknown) => {
      log.warn({ err, rowId: row.id }, 'Inbox placement failed for one email');
      return recordPlacementFailure(row, failureText(err));
    });
    if (counted) counts[counted]++;
  }
  return counts;
}

/** Answers how many came back as cards. */
export async function placeDueReminders(
  workspaceId: string,
  { transport, renewLease }: PassOptions = {},
): Promise<number> {
  const mailbox = inboxCardsOn(workspaceId) ? activeMailbox(workspaceId) : undefined;
  if (!mailbox) return 0;
  let cards = 0;
  for (const row of dueReminders(mailbox.id)) {
    if (renewLease?.() === false) break;
    // ownerAsked lets a reminder bring the newest mail onto a card that holds the owner's work; a
    // plain placement leaves such a card's content as it is.
    const request = { workspaceId, mailbox, row, transport, ownerAsked: true };
    try {
      const outcome = await writeInboxCard({ ...request, reason: 'reminder', from: ['on_work'] });
      // Gmail did not give the conversation, so remindAt stays set for a later pass. Any other
      // outcome that is returned clears it, even a refusal, or the same reminder would keep coming
      // back.
      if (outcome.kind === 'waiting') continue;
      updateRows(theRow(row.id), { remindAt: null }, timestamp());
      if (outcome.kind !== 'card') continue;
      cards++;
      syncInboxCard(workspaceId, outcome.cardId);
    } catch (err) {
      // It stays due. What follows it in this check must not wait for it.
      log.warn({ err, rowId: row.id }, 'A reminder of the Inbox could not be shown');
    }
  }
  return cards;
}

export async function moveInboxRowToWork(
  workspaceId: string,
  rowId: string,
  transport?: InboxTransport,
): Promise<{ ok: true; cardId: string } | { ok: false; message: string }> {
  const no = (message: string) => ({ ok: false, message }) as const;
  const mailbox = activeMailbox(workspaceId);
  const row = rowById(rowId);
  // A missing row fails here too, because its mailboxId is then undefined.
  if (!mailbox || row?.mailboxId !== mailbox.id) return no(NOT_ON_WORK);
  if (row.state !== 'triaged' && row.display !== 'line') return no('This email is not a line on Work.');
  if (row.claimLabel) return no(`${row.claimLabel}.`);

  const request = { workspaceId, mailbox, row, transport, ownerAsked: true };
  // The mail's category is not asked for its display, so the owner can make a card of what was
  // sorted as a line. Both states are allowed because the row may be on Work already or still
  // waiting to be placed.
  const outcome = await writeInboxCard({ ...request, reason: 'moved_to_work', from: ['on_work', 'triaged'] });
  // With ownerAsked, a closed card that will not reopen is a refusal, so 'line' has one meaning
  // left: the newest mail is the owner's and has no row.
  if (outcome.kind === 'line') return no(ALREADY_REPLIED);
  if (outcome.kind === 'refused') return no(outcome.message);
  if (outcome.kind === 'waiting')
    return no(`Gmail could not give this email's conversation: ${outcome.error}`);
  syncInboxCard(workspaceId, outcome.cardId);
  return { ok: true, cardId: outcome.cardId };
}
