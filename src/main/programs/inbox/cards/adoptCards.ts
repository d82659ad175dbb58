/** Ties the open cards that the room's agent made, without the ledger, to their rows. It needs no lease. */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { recentSessions } from '#main/rooms/reviews/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import {
  INBOX_TRIAGE_CATEGORIES,
  INBOX_TRIAGE_SUMMARY_CHARS,
  INBOX_TRIAGE_TITLE_CHARS,
  type InboxTriageAnswer,
} from '#shared/inbox/index.ts';
import { cardIsClosed, INBOX_PROGRAM_ID, type RoomResult } from '#shared/rooms/index.ts';
import { programWorkRankingSignalsSchema } from '#shared/rooms/reviews/rankingSignals.ts';
import { inboxCardsOn } from '../common.ts';
import { storeGoneRow, storeRow } from '../ledger/arrivals.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { rowWorthy } from '../ledger/messageRules.ts';
import { adoptAsCard, linkedCardIds } from '../ledger/placement.ts';
import { inTransaction, rowsByMessageIds, type InboxMailbox } from '../ledger/rows.ts';
import { gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import { syncInboxCard } from './cardSync.ts';
import { inboxCard, openInboxCardIds } from './roomCards.ts';

const log = createLogger('inbox');

/**
 * Takes the first session, in the order given, that classified this card. Null means that none
 * did, and adoptedTriage then uses its defaults.
 */
function reviewClassification(workspaceId: string, cardId: string) {
  for (const { session } of recentSessions(workspaceId, INBOX_PROGRAM_ID)) {
    const found = session.classifications.find(({ workItemId }) => workItemId === cardId);
    if (found) return { signals: found.rankingSignals, confidence: found.confidence };
  }
  return null;
}

/**
 * Builds from the card and its review what triage would have answered, without asking a model.
 */
function adoptedTriage(workspaceId: string, cardId: string, card: RoomResult): InboxTriageAnswer {
  const review = reviewClassification(workspaceId, cardId);
  // A reason key outside the known categories becomes needs_attention. Without a review the
  // signals are parsed from an empty object and the confidence is 0.5. Title and summary are cut
  // to the lengths that triage answers keep to.
  return {
    category: INBOX_TRIAGE_CATEGORIES.find((category) => category === card.reasonKey) ?? 'needs_attention',
    signals: programWorkRankingSignalsSchema.parse(review?.signals ?? {}),
    confidence: review?.confidence ?? 0.5,
    title: card.title.slice(0, INBOX_TRIAGE_TITLE_CHARS),
    summary: card.finding.slice(0, INBOX_TRIAGE_SUMMARY_CHARS),
    actions: [],
  };
}

/**
 * Gives the card's mail a row, or leaves it without one. The caller looks the row up again to
 * learn which.
 */
async function storeRowOf(
  mailbox: InboxMailbox,
  gmail: GmailSnapshot,
  transport: InboxTransport,
): Promise<void> {
  const { messageId, threadId, subject, facts } = gmail;
  const meta = await transport.metadata(mailbox.connectionId, messageId);
  // Mail that is not worth a row is left out on purpose; its card then counts as skipped.
  if (meta) {
    if (rowWorthy(meta, mailbox.account)) inTransaction(() => storeRow({ mailbox, meta, reason: 'synced' }));
    return;
  }
  // Gmail no longer has the mail, so the row is built from the snapshot that the card carries.
  const sender = { address: facts.fromAddress, name: facts.fromName };
  // An unreadable date parses to NaN, which is falsy, so the present time stands in.
  const receivedAt = timestamp(Date.parse(gmail.date) || Date.now());
  storeGoneRow({ mailbox, messageId, threadId, subject, sender, receivedAt });
}

/**
 * Safe to run side by side: whichever run finds the row without a card ties it, and the other
 * counts the card as skipped.
 */
export async function adoptInboxCards(workspaceId: string, transport: InboxTransport = gmailInboxTransport) {
  const counts = { adopted: 0, linked: 0, skipped: 0 };
  const mailbox = inboxCardsOn(workspaceId) ? activeMailbox(workspaceId) : undefined;
  // A mailbox without a history cursor adopts nothing, and all counts stay zero.
  if (!mailbox?.historyCursor) return counts;
  const open = openInboxCardIds(workspaceId);
  // Read once, before any waiting, so a card that another run ties later is caught only by the
  // second look inside the loop.
  const linked = linkedCardIds(mailbox.id, open);

  for (const cardId of open.filter((id) => !linked.has(id))) {
    // A card that has vanished gives an empty object and is passed over. Cards of another source
    // or account are passed over too, and do not count as skipped.
    const { gmail, source } = inboxCard(workspaceId, cardId) ?? {};
    if (source?.kind !== 'gmail' || gmail?.account.toLowerCase() !== mailbox.account) continue;
    // A function and not a value, because the row is looked up once before Gmail is asked and
    // again after.
    const rowOfCard = () => rowsByMessageIds(mailbox.id, [gmail.messageId]).get(gmail.messageId);
    if (!rowOfCard()) {
      // A failure is logged and the loop goes on. The card stays untied, so the next run picks it
      // up again.
      await storeRowOf(mailbox, gmail, transport).catch((err: unknown) =>
        log.warn({ err, cardId }, 'Could not read an Inbox card’s email to adopt it; trying next run'),
      );
    }
    // While Gmail was asked, the owner may have closed the card, or another run adopted it.
    const card = inboxCard(workspaceId, cardId);
    // From here to the end of the round nothing is awaited, so no other run can step in between
    // this look and the adoption.
    const row = rowOfCard();
    if (!card || !row || cardIsClosed(card.status) || row.resultId) {
      counts.skipped++;
      continue;
    }
    const triage = adoptedTriage(workspaceId, cardId, card);
    // Any answer other than 'card' means that the row was tied to the card without being shown as
    // one, as with a mail deleted in Gmail.
    counts[adoptAsCard({ mailbox, rowId: row.id, cardId, triage }) === 'card' ? 'adopted' : 'linked']++;
    syncInboxCard(workspaceId, cardId);
  }
  if (counts.adopted + counts.linked > 0)
    log.info({ workspaceId, ...counts }, 'Inbox ledger adopted open cards');
  return counts;
}
