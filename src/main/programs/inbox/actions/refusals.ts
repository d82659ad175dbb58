/** What every action on a row begins with, and the sentences with which several of them refuse. */
import { InboxActionRefused } from '../common.ts';
import { rowById, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { cardWorkOf } from '../ledger/threads.ts';
import { mailboxOrRefuse } from '../triage/ownerRules.ts';

export const GONE = 'This email is no longer on Work.';
export const REPLY_OUT = 'A reply or an action on this email is under way. Open its card to see how it ends.';

/**
 * Throws rather than answering undefined, so callers need no check of their own.
 */
function rowOnWork(mailbox: InboxMailbox, rowId: string): InboxRow {
  const row = rowById(rowId);
  // A missing row gives undefined here, which matches no mailbox id, so an unknown row and one of
  // another mailbox are refused alike.
  if (row?.mailboxId !== mailbox.id || row.state === 'done') throw new InboxActionRefused(GONE);
  return row;
}

/**
 * The mailbox is settled first, because the row is then checked against it.
 */
export function findOnWork(workspaceId: string, rowId: string): { mailbox: InboxMailbox; row: InboxRow } {
  const mailbox = mailboxOrRefuse(workspaceId);
  return { mailbox, row: rowOnWork(mailbox, rowId) };
}

/**
 * Only work in flight refuses; a card with the owner's edits passes.
 */
export function refuseInFlight(row: InboxRow): void {
  if (cardWorkOf(row) === 'in_flight') throw new InboxActionRefused(REPLY_OUT);
}
