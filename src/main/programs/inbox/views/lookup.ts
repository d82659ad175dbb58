/** Finds a mail in the ledger, to say where it is now and why. */
import { and, desc, inArray, or, sql, type Column } from 'drizzle-orm';
import { getDb, inboxMessages as messages } from '#main/db/index.ts';
import {
  INBOX_STATE_REASONS,
  isLiveGmailState,
  WHY,
  type InboxEmailTextView,
  type InboxLookup,
  type InboxLookupRow,
} from '#shared/inbox/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { ofMailbox, rowById, selectRows, storedGmail, type InboxRow } from '../ledger/rows.ts';
import { categoryLabel, senderText } from './words.ts';

/**
 * Caps what the search returns, and so how many rows are read whole.
 */
export const INBOX_LOOKUP_LIMIT = 20;
export const INBOX_LOOKUP_QUERY_CHARS = 200;

const INBOX_LOOKUP_NOT_SEEN =
  'Tavrin has not seen an email like this. It may be older than the unread mail reviewed so far, or was read before Tavrin checked.';

/** LIKE is the faster, but knows the capitals of ASCII only. Other text gets both cases of each letter. */
function contains(text: string) {
  // For printable ASCII, the wildcards and the backslash are escaped so that they match
  // themselves: "50%" becomes `%50\%%`.
  if (/^[ -~]*$/.test(text)) {
    const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`;
    return (column: Column) => sql`${column} LIKE ${pattern} ESCAPE '\\'`;
  }
  // GLOB tells cases apart, so each small letter becomes a set: "é" turns into `[éÉ]`. "ß" has the
  // capital "SS", which is two characters and cannot stand in a set, so it stays `[ß]`. GLOB's own
  // signs are put in brackets to match literally. Capitals are not widened, so the text must
  // arrive in lower case.
  const letters = text.replace(/[\p{Ll}*?[]/gu, (letter) => {
    const capital = letter.toUpperCase();
    return `[${letter}${capital.length === letter.length ? capital : ''}]`;
  });
  return (column: Column) => sql`${column} GLOB ${`*${letters}*`}`;
}

/**
 * A stored reason that is not in the known list becomes null, so `where` can look up its words
 * without meeting a stranger.
 */
function lookupRowOf(row: InboxRow): InboxLookupRow {
  const { messageId, threadId, subject, receivedAt, state, triageAttempts, fetchAttempts, lastError } = row;
  const gmail = storedGmail(row);
  return {
    rowId: row.id,
    messageId,
    threadId,
    subject,
    sender: senderText(row),
    receivedAt,
    state,
    reason: INBOX_STATE_REASONS.find((reason) => reason === row.stateReason) ?? null,
    label: row.claimLabel ?? categoryLabel(row.triageJson?.category),
    onWork: isLiveGmailState(gmail) && state !== 'done',
    gmail,
    triageAttempts,
    fetchAttempts,
    lastError,
  };
}

/** It runs at every keystroke: the search reads an index alone, and only what it finds is read whole. */
function lookupInboxLedger(mailboxId: string, text: string): InboxLookupRow[] {
  const searched = [messages.senderAddress, messages.senderName, messages.subject];
  // The inner query yields row ids only, already cut to the newest matches. It is passed on unrun,
  // as a subquery of the one below.
  const found = getDb()
    .select({ rowid: sql`rowid` })
    .from(messages)
    .where(and(ofMailbox(mailboxId), or(...searched.map(contains(text)))))
    .orderBy(desc(messages.receivedAt))
    .limit(INBOX_LOOKUP_LIMIT);
  // Sorted again because `IN` does not keep the order of the subquery.
  return selectRows(inArray(sql`rowid`, found))
    .orderBy(desc(messages.receivedAt))
    .all()
    .map(lookupRowOf);
}

export function inboxLedgerLookup(workspaceId: string, query: string): InboxLookup {
  const mailbox = activeMailbox(workspaceId);
  // Lower case is what `contains` relies on for text beyond ASCII. A blank query runs no search
  // and gets the "not seen" message, as does a search without matches.
  const text = query.trim().toLowerCase().slice(0, INBOX_LOOKUP_QUERY_CHARS);
  const rows = mailbox && text ? lookupInboxLedger(mailbox.id, text) : [];
  return { rows, message: rows.length > 0 ? null : INBOX_LOOKUP_NOT_SEEN };
}

/** Tells the room's agent where a mail stands. */
export function where({ onWork, state, reason, label, gmail }: InboxLookupRow): string {
  // Null both without a reason and where WHY has no words for it, as far as the fallbacks below
  // are concerned.
  const why = reason && WHY[reason];
  // Without words for the reason, Gmail's state decides: an unread mail is "no longer listed", any
  // other is read.
  if (!onWork) return `not on Work: ${why ?? (gmail.unread ? 'no longer listed' : 'it is read in Gmail')}`;
  if (state === 'new') return 'on Work, waiting to be sorted';
  if (state === 'failed') return `on Work: ${why ?? 'it needs a retry'}`;
  return label ? `on Work as "${label}"` : 'on Work';
}

export function inboxEmailText(workspaceId: string, rowId: string): InboxEmailTextView {
  const row = rowById(rowId);
  // An unknown id and a row of another mailbox get the same empty answer, so the caller learns
  // nothing about mail outside this workspace. Without an active mailbox, the comparison fails for
  // any row.
  if (!row || row.mailboxId !== activeMailbox(workspaceId)?.id) {
    return { from: null, receivedAt: '1970-01-01T00:00:00.000Z', subject: null, text: null };
  }
  const { receivedAt, subject, excerpt, senderAddress } = row;
  // An excerpt of nothing but white space counts as no text, and a mail without a sender address
  // gives no sender, even if a name is stored.
  return { from: senderAddress ? senderText(row) : null, receivedAt, subject, text: excerpt?.trim() || null };
}
