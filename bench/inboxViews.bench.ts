/*
 * Measures the queries behind the work panel and its search on a table of 50,000 old mails and 500
 * open items. All rows are written in one transaction before the first measurement, and the
 * measured calls only ask for views. The three search words stand for different cases: one that
 * many subjects contain, one without a match and one with a letter beyond ASCII.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, inboxMessages, timestamp } from '#main/db/index.ts';
import {
  addCardRow,
  addLine,
  addRow,
  answerOf,
  WORKSPACE,
} from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { inTransaction } from '#main/programs/inbox/ledger/rows.ts';
import { inboxLedgerLookup } from '#main/programs/inbox/views/lookup.ts';
import { inboxWorkPanel } from '#main/programs/inbox/views/workPanel.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { timed, type Figure } from './measuring.ts';

const ROWS = 50_000;
const OPEN = 500;
/** Unread mail of a tab that the room does not read. */
const EXCLUDED = 5000;

/** The middle of several runs: all of these are asked for again and again. */
const measure = (name: string, limit: number, work: () => unknown) => timed(name, limit, work, 15);

/** What the Work tab and its search box cost on a mailbox that has been read for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    // Template for the filler rows; ids, subject and date are replaced for each of them.
    const read = { ...addRow({ labels: ['INBOX'] }), excerpt: 'x'.repeat(1500), triageJson: answerOf() };
    const excluded = {
      ...read,
      gmailUnread: true,
      gmailTab: 'promotions',
      stateReason: 'tab_excluded',
    } as const;
    inTransaction(() => {
      for (let i = 0; i < ROWS; i++) {
        const ids = { id: `r${i}`, messageId: `m${i}`, threadId: `t${i}` };
        // The dates start in 1970 and lie an hour apart, so 50,000 rows span about 5.7 years.
        // Every subject contains "order", the word of the first search.
        const mail = { subject: `Your order ${i} has left our works`, receivedAt: timestamp(i * 3_600_000) };
        getDb()
          .insert(inboxMessages)
          .values({ ...(i < EXCLUDED ? excluded : read), ...ids, ...mail })
          .run();
      }
      for (let i = 0; i < OPEN; i++) {
        // 500 items share 200 senders, so senders 0 to 99 have three each and the others two.
        const mail = { from: `Sender ${i % 200} <mail@firm${i % 200}.example>` };
        // Odd numbers become lines and even ones cards, 250 of each. As 200 is even, a sender has
        // only one kind: sender 0 gets the cards 0, 200 and 400.
        if (i % 2) addLine(mail, { topics: ['orders'] });
        else addCardRow(mail, { draft: 'x'.repeat(3000) });
      }
    });
    // Returns a function, so that the query runs inside the measurement and not while the list is
    // built.
    const search = (query: string) => () => inboxLedgerLookup(WORKSPACE, query);
    return [
      await measure('the work panel, half of it cards', 50, () => inboxWorkPanel(WORKSPACE)),
      await measure('a search that finds many', 15, search('order')),
      await measure('a search that finds nothing', 15, search('rosewood')),
      await measure('the same, with letters beyond ASCII', 100, search('müller')),
    ];
  } finally {
    connection.sqlite.close();
  }
}
