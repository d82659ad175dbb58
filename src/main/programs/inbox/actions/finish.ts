/** The two ways of closing a mail that write nothing to Gmail, and their undo. */
import { eq } from 'drizzle-orm';
import { inboxMessages as messages } from '#main/db/index.ts';
import { cardIsClosed } from '#shared/rooms/index.ts';
import { syncInboxCard } from '../cards/cardSync.ts';
import { inboxCard } from '../cards/roomCards.ts';
import { InboxActionRefused } from '../common.ts';
import { finishByOwner, undoOwnerFinish } from '../ledger/ownerOutcomes.ts';
import { ofMailbox, selectRows, shownAs, type InboxRow } from '../ledger/rows.ts';
import { inboxActionAvailability } from '../triage/ownerActions.ts';
import { mailboxOrRefuse } from '../triage/ownerRules.ts';
import { inboxConnection } from '../views/connection.ts';
import { findOnWork, GONE, refuseInFlight } from './refusals.ts';

const STILL_UNREAD = 'This email is still unread in Gmail. Use Mark read or Archive.';
const NOT_NO_REPLY = 'This answer asks for a reply. Give it on the card.';

/**
 * Several mails can share one card. They are found by the card's id, within this mailbox and only
 * while they are shown as a card.
 */
const cardRows = (mailboxId: string, cardId: string): InboxRow[] =>
  selectRows(eq(messages.resultId, cardId), ofMailbox(mailboxId), shownAs('card')).all();

const idsOf = (rows: readonly InboxRow[]): string[] => rows.map(({ id }) => id);

export function inboxRowDone(workspaceId: string, rowId: string): void {
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  refuseInFlight(row);
  // The same rule that offers the button is asked again here, since the view that was clicked may
  // be out of date.
  if (!inboxActionAvailability(row, inboxConnection(mailbox)).done)
    throw new InboxActionRefused(STILL_UNREAD);
  // Done on a card closes all the mails behind it; done on a line closes that one mail.
  const rows = row.display === 'card' && row.resultId ? cardRows(mailbox.id, row.resultId) : [row];
  // An empty result means that no row was closed, for instance because another click came first.
  if (finishByOwner(idsOf(rows), 'owner_done').length === 0) throw new InboxActionRefused(GONE);
  if (row.resultId) syncInboxCard(workspaceId, row.resultId);
}

/** The owner answered a card's question with the choice that no reply is needed. */
export function inboxCardNoReply(workspaceId: string, cardId: string, fieldKey: string, value: string) {
  const mailbox = mailboxOrRefuse(workspaceId);
  const card = inboxCard(workspaceId, cardId);
  if (!card) throw new InboxActionRefused(GONE);
  // The value is looked up in the card's own question, so an unknown field or value ends in the
  // same refusal as a choice that does ask for a reply.
  const option = card.missing.find(({ key }) => key === fieldKey)?.options?.find((it) => it.value === value);
  if (option?.ref?.kind !== 'no_reply') throw new InboxActionRefused(NOT_NO_REPLY);

  // A closed card yields no rows, which leads to the refusal below without touching the ledger.
  const rows = cardIsClosed(card.status) ? [] : cardRows(mailbox.id, cardId);
  // All rows are checked before the first is closed, so one in flight stops the whole step.
  for (const row of rows) refuseInFlight(row);
  const rowIds = finishByOwner(idsOf(rows), 'owner_no_reply');
  if (rowIds.length === 0) throw new InboxActionRefused(GONE);
  syncInboxCard(workspaceId, cardId);
  return { rowIds };
}

export function undoInboxFinish(workspaceId: string, rowIds: readonly string[]) {
  const rows = undoOwnerFinish(mailboxOrRefuse(workspaceId), rowIds);
  if (rows.length === 0) throw new InboxActionRefused('This can’t be undone: the conversation has moved on.');
  // Rows without a card drop out, and a card shared by three rows is synced once.
  for (const cardId of new Set(rows.flatMap(({ resultId }) => resultId ?? [])))
    syncInboxCard(workspaceId, cardId);
  return { rowIds: idsOf(rows) };
}
