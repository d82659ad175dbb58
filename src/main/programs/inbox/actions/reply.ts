/** The owner's Reply: the mail gets a reply card, and its draft is written at once. Nothing is sent. */
import { INBOX_MANUAL_COST_CAP_USD } from '#shared/inbox/index.ts';
import { syncInboxCard } from '../cards/cardSync.ts';
import { runInboxDrafts, type InboxDraftsOutcome } from '../cards/drafts.ts';
import { inboxCard } from '../cards/roomCards.ts';
import { ALREADY_REPLIED, makeInboxReplyCard, resetDraftTries, writeInboxCard } from '../cards/writeCard.ts';
import { InboxActionRefused } from '../common.ts';
import type { InboxMailbox, InboxRow } from '../ledger/rows.ts';
import { inboxCanReply, inboxConnection, inboxReplyReady } from '../views/connection.ts';
import { findOnWork, refuseInFlight } from './refusals.ts';

const NO_REPLY = 'Tavrin can’t reply to this email from here. Open it in Gmail to answer.';

/**
 * Both budget stops share one sentence. A null stop, as after an empty answer, falls through to
 * the last one, which invites another try.
 */
function whyNoDraft(stop: InboxDraftsOutcome['stoppedBy']): string {
  if (stop === 'account') {
    return 'Tavrin can’t reach the AI model right now. Write your reply here, or try Reply again later.';
  }
  return stop === 'room_budget' || stop === 'workspace_budget'
    ? 'The room’s budget for this month is used up. Write your reply here.'
    : 'Tavrin couldn’t write this reply. Write it here, or click Reply to try again.';
}

/**
 * A card that is gone counts as holding no reply. The message id goes along because a card can
 * pass to a newer mail of its thread.
 */
function holdsReply({ workspaceId, messageId }: InboxRow, cardId: string): boolean {
  const card = inboxCard(workspaceId, cardId);
  return card !== undefined && inboxReplyReady(card, messageId);
}

/**
 * Turns each outcome of the writer other than a card into a refusal, so the caller gets a card id
 * or an exception.
 */
async function cardForReply(mailbox: InboxMailbox, row: InboxRow): Promise<string> {
  const { workspaceId } = mailbox;
  // A row already shown as a card must still be on Work, and keeps the plain reason. A line may
  // also come from the triaged state, and records that the owner asked for the reply.
  const placing =
    row.display === 'card'
      ? ({ reason: 'placed', from: ['on_work'] } as const)
      : ({ reason: 'owner_reply', from: ['on_work', 'triaged'] } as const);
  const asked = { ownerAsked: true, redraft: { workType: 'draft' } } as const;
  const outcome = await writeInboxCard({ workspaceId, mailbox, row, ...placing, ...asked });
  if (outcome.kind === 'refused') throw new InboxActionRefused(outcome.message);
  if (outcome.kind === 'line') throw new InboxActionRefused(ALREADY_REPLIED);
  if (outcome.kind === 'waiting') {
    throw new InboxActionRefused('Gmail could not give this conversation. Try again in a moment.');
  }
  // Brings rows and card into step before the caller reads the card again.
  syncInboxCard(workspaceId, outcome.cardId);
  return outcome.cardId;
}

/**
 * Three results share one shape: drafted true means this call wrote the text, drafted false with a
 * null message means the text was there already, and a message says why the card has none.
 */
export async function replyToInboxRow(
  workspaceId: string,
  rowId: string,
): Promise<{ cardId: string; drafted: boolean; message: string | null }> {
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  // The checks run from here down before anything is written, so a refusal leaves row and card as
  // they were.
  refuseInFlight(row);
  if (row.claimLabel) throw new InboxActionRefused(`${row.claimLabel}.`);
  // Done rows were refused by findOnWork, so what stops here is a row that has not been triaged
  // yet.
  if (row.state !== 'on_work' && row.state !== 'triaged') {
    throw new InboxActionRefused('This email is still being sorted. Try again in a moment.');
  }
  if (!inboxCanReply(row, inboxConnection(mailbox))) throw new InboxActionRefused(NO_REPLY);
  // A second click on Reply ends here, with no new card write and no model call.
  if (row.display === 'card' && row.resultId && holdsReply(row, row.resultId)) {
    return { cardId: row.resultId, drafted: false, message: null };
  }

  const cardId = await cardForReply(mailbox, row);
  // By now the card exists, so its id goes back with the sentence instead of an exception, and the
  // caller can still open it.
  if (!makeInboxReplyCard(workspaceId, mailbox, cardId, row.messageId)) {
    return { cardId, drafted: false, message: NO_REPLY };
  }
  // A card that was put off comes back with its text.
  if (holdsReply(row, cardId)) return { cardId, drafted: false, message: null };
  // Comes before the pass, so that this pass starts with its tries reset.
  resetDraftTries(rowId);
  const pass = { mode: 'manual', capUsd: INBOX_MANUAL_COST_CAP_USD, onlyRowIds: [rowId] } as const;
  const { drafted, kept, stoppedBy } = await runInboxDrafts(workspaceId, pass);
  // The owner, or a check, may have written it meanwhile.
  const hasText = drafted + kept > 0 || holdsReply(row, cardId);
  // With drafted 0 and kept 1 the answer is drafted false and message null: there is text, but
  // this call did not write it.
  return { cardId, drafted: drafted > 0, message: hasText ? null : whyNoDraft(stoppedBy) };
}
