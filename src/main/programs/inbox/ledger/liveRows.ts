/** The rows that the ledger takes for unread inbox mail, as far as sync needs them to compare with Gmail. */
import { and, asc, desc, gte, sql, type SQL } from 'drizzle-orm';
import { getDb, inboxMessages as messages } from '#main/db/index.ts';
import { isOpen, ofMailbox, storedLive, type InboxRow } from './rows.ts';

export type LiveRow = Pick<InboxRow, 'id' | 'messageId' | 'gmailTab' | 'receivedAt' | 'updatedAt'>;

function selectLive(mailboxId: string, condition: SQL | undefined) {
  const { id, messageId, gmailTab, receivedAt, updatedAt } = messages;
  return getDb()
    .select({ id, messageId, gmailTab, receivedAt, updatedAt })
    .from(messages)
    .where(and(ofMailbox(mailboxId), storedLive, condition));
}

/** Cards first, then newest first. `excluding` holds message ids. */
export const liveOpenRows = (mailboxId: string, limit: number, excluding: ReadonlySet<string>): LiveRow[] =>
  selectLive(mailboxId, isOpen)
    .orderBy(desc(sql`${messages.display} IS 'card'`), desc(messages.receivedAt))
    .all()
    .filter(({ messageId }) => !excluding.has(messageId))
    .slice(0, limit);

/** In whatever state, oldest first. */
export const storedLiveRows = (mailboxId: string, since: string | null = null): LiveRow[] =>
  selectLive(mailboxId, since ? gte(messages.receivedAt, since) : undefined)
    .orderBy(asc(messages.receivedAt))
    .all();
