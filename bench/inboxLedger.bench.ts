/*
 * Measures how long the ledger's sync, tab and recovery work takes once the table holds 50,000 old
 * rows and 500 open cards. `run` fills one test database, syncs once untimed and then takes four
 * measurements in turn on the same connection. Each is awaited before the next begins, so they
 * never overlap, and each sees what the earlier ones have written.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, inboxMessages } from '#main/db/index.ts';
import {
  addCardRow,
  addRow,
  answerOf,
  at,
  metaOf,
  theMailbox,
} from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { applyTabsToRows } from '#main/programs/inbox/ledger/observations.ts';
import { recoverInboxLedger } from '#main/programs/inbox/ledger/recoverInboxLedger.ts';
import { inTransaction } from '#main/programs/inbox/ledger/rows.ts';
import { syncOnce } from '#main/programs/inbox/sync/sync.fixture.ts';
import type { InboxTransport } from '#main/programs/inbox/sync/transport.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { timed, type Figure } from './measuring.ts';

const ROWS = 50_000;
const OPEN_CARDS = 500;
/** Unread mail of a tab that the room does not read. */
const EXCLUDED = 5000;
const TABS = ['primary', 'updates'] as const;

/** A Gmail that answers at once, so that only the ledger's own share is measured. */
function instantGmail(account: string, ids: string[]): Partial<InboxTransport> {
  return {
    // The history id is '1' here and in `history` too, so the mailbox's position does not move
    // between syncs.
    profile: async () => ({ account, historyId: '1' }),
    counts: async () => ({ messagesUnread: ids.length, threadsUnread: ids.length }),
    history: async () => ({ historyId: '1' }),
    // Each message forms a thread of its own, which is why `counts` can give the same number for
    // both.
    listUnread: async () => ({ messages: ids.map((id) => ({ id, threadId: id })) }),
    metadata: async (_, id) => metaOf({ id }),
  };
}

/** What sync and start-up cost on a mailbox that has been read for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const mailbox = theMailbox();
    // One row serves as the template for all the fillers. With 1,500 characters each, 50,000 of
    // them carry about 75 MB of excerpts.
    const read = { ...addRow({ labels: ['INBOX'] }), excerpt: 'x'.repeat(1500), triageJson: answerOf() };
    const excluded = {
      ...read,
      gmailUnread: true,
      gmailTab: 'promotions',
      stateReason: 'tab_excluded',
    } as const;
    const cards = inTransaction(() => {
      for (let i = 0; i < ROWS; i++) {
        const ids = { id: `r${i}`, messageId: `m${i}`, threadId: `t${i}` };
        getDb()
          .insert(inboxMessages)
          .values({ ...(i < EXCLUDED ? excluded : read), ...ids })
          .run();
      }
      return Array.from({ length: OPEN_CARDS }, () => addCardRow());
    });
    const sync = (account: string, ids: string[]) =>
      syncOnce({ tabs: TABS, transport: instantGmail(account, ids) });
    // Gmail lists exactly the messages of the 500 cards. The last measurement hands the first 200
    // of these ids to another account.
    const unread = cards.map(({ messageId }) => messageId);
    // Left out of the figures: it takes in the same list that the second measurement repeats.
    await sync(mailbox.account, unread);

    return [
      await timed('tabs, and a newer mail on a card', 30, () => {
        // Runs in every round, so each adds one more mail to the thread of the first card before
        // the tabs are applied.
        addRow({ threadId: cards[0]?.threadId, receivedAt: at('10:00') });
        applyTabsToRows(mailbox, TABS);
      }),
      await timed('a sync with nothing new', 50, () => sync(mailbox.account, unread)),
      await timed('start-up recovery', 200, recoverInboxLedger),
      await timed('first run of 200 mails', 2000, () => sync('new@example.com', unread.slice(0, 200))),
    ];
  } finally {
    connection.sqlite.close();
  }
}
