/** Lists the unread mail of the inbox, and brings the ledger up to a listing. */
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import {
  INBOX_TABS_REVIEW_LIST_LIMIT,
  isLiveGmailState,
  readsEveryTab,
  type InboxArrivalReason,
} from '#shared/inbox/index.ts';
import { observeGmail } from '../ledger/observations.ts';
import { inChunks, rowsByMessageIds, storedGmail, theRow, updateRows } from '../ledger/rows.ts';
import { tally, write, type SyncContext } from './context.ts';
import { MESSAGES_PER_WRITE, readMetadata, storeReadings } from './intake.ts';
import type { ListedMessage, ListingFilter } from './transport.ts';

type Bounds = Pick<ListingFilter, 'after' | 'before'>;

// Gmail's bounds are whole seconds. Both of these take in the time itself.
export const listedFrom = (time: string): Bounds => ({
  after: Math.max(0, Math.ceil(Date.parse(time) / 1000) - 1),
});
/**
 * 10.4 s gives `before: 11`, and so does 10.0 s, while `listedFrom` makes them `after: 10` and
 * `after: 9`. A listing that goes on from a known time thus repeats mail of that second, which
 * callers must expect to have rows already.
 */
export const listedUpTo = (time: string): Bounds => ({ before: Math.floor(Date.parse(time) / 1000) + 1 });

/**
 * With every tab read there is no `tabs` key at all, so the listing is not narrowed by tab.
 */
export const tabFilter = (tabs: readonly GmailTab[]): Pick<ListingFilter, 'tabs'> =>
  readsEveryTab(tabs) ? {} : { tabs };

export const idsOf = (messages: readonly { id: string }[]): string[] => messages.map(({ id }) => id);

/**
 * Lazy: the next page is asked for only when the consumer wants more, so a caller that returns
 * early spares the remaining requests. An empty page with a token does not end it.
 */
async function* pages({ transport, mailbox }: SyncContext, bounds: Bounds, tabs: readonly GmailTab[]) {
  let pageToken: string | undefined;
  do {
    const filter = { ...bounds, ...tabFilter(tabs), ...(pageToken && { pageToken }) };
    const page = await transport.listUnread(mailbox.connectionId, filter);
    yield page;
    pageToken = page.nextPageToken;
  } while (pageToken);
}

/** The newest comes first. `more` says that the limit cut the listing short. */
export async function listUnread(sync: SyncContext, bounds: Bounds, limit: number, tabs = sync.tabs) {
  const refs: ListedMessage[] = [];
  for await (const { messages, nextPageToken } of pages(sync, bounds, tabs)) {
    refs.push(...messages);
    if (refs.length >= limit) {
      // With a limit of 200, 200 refs and no further page give `more: false`; 201 refs, or 200 and
      // a next token, give true.
      return { refs: refs.slice(0, limit), more: refs.length > limit || Boolean(nextPageToken) };
    }
  }
  return { refs, more: false };
}

/** Newest first, until `limit` of the listed messages have no row. */
export async function listUntilUnlisted(sync: SyncContext, limit: number, bounds: Bounds = {}) {
  const refs: ListedMessage[] = [];
  let unlisted = 0;
  for await (const { messages } of pages(sync, bounds, sync.tabs)) {
    const known = rowsByMessageIds(sync.mailbox.id, idsOf(messages));
    for (const message of messages) {
      refs.push(message);
      if (!known.has(message.id)) unlisted++;
      // Known messages count towards the second limit only, so a mailbox whose mail is nearly all
      // stored cannot be listed without end. They stay in `refs`, because `storeListed` brings
      // their rows up to date.
      if (unlisted >= limit || refs.length >= INBOX_TABS_REVIEW_LIST_LIMIT) return { refs, unlisted };
    }
  }
  return { refs, unlisted };
}

/** Answers how many rows it stored or changed. */
export async function storeListed(
  sync: SyncContext,
  listed: readonly ListedMessage[],
  reason: InboxArrivalReason,
): Promise<number> {
  const { tabs } = sync;
  const known = rowsByMessageIds(sync.mailbox.id, idsOf(listed));
  let changes = 0;
  // Being listed proves that a message is unread and in the inbox, so known rows need no read. One
  // whose tab is not among those read can only have been listed through Primary. That change of
  // tab is not part of the answer.
  write(sync, (now) => {
    for (const row of known.values()) {
      if (tabs.includes('primary') && !tabs.some((tab) => tab === row.gmailTab)) {
        updateRows(theRow(row.id), { gmailTab: 'primary' }, now);
      }
      if (!isLiveGmailState(storedGmail(row))) {
        changes += tally(sync, observeGmail(row.id, { unread: true, inInbox: true, gone: null }, now));
      }
    }
  });

  const unknown = listed
    .filter(({ id }) => !known.has(id))
    .map((ref) => ({ ...ref, labels: ['INBOX', 'UNREAD'] }));
  // Each chunk is read before its own `write`. If a later one fails, the earlier ones stay, and
  // the next listing finds them known.
  for (const refs of inChunks(unknown, MESSAGES_PER_WRITE)) {
    const readings = await readMetadata(sync, idsOf(refs));
    changes += write(sync, (at) => storeReadings(sync, refs, readings, { reason, at, wasListed: true }));
  }
  return changes;
}

/** Among the rows of these messages; null when none has one. */
export function oldestReceivedAt(mailboxId: string, listed: readonly ListedMessage[]): string | null {
  // Messages that got no row have no say here. The sort is by text, so it relies on `receivedAt`
  // strings that sort by time.
  const rows = rowsByMessageIds(mailboxId, idsOf(listed)).values();
  return Array.from(rows, ({ receivedAt }) => receivedAt).toSorted()[0] ?? null;
}
