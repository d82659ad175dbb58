/*
 * Fills an inbox ledger with 50,000 handled messages, some with a finished card, and adds 500 open
 * cards. It then times the prune of the ledger and the sweep that brings cards into step with it.
 * The sweep comes after both prunes and so works on the rows they leave.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, inboxMessages, timestamp } from '#main/db/index.ts';
import { reconcileInboxCards } from '#main/programs/inbox/cards/cardSync.ts';
import { pruneInboxLedger } from '#main/programs/inbox/jobs/retention.ts';
import { addCardRow, addRow, answerOf, at, WORKSPACE } from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { inTransaction, later } from '#main/programs/inbox/ledger/rows.ts';
import { DAY_MS } from '#main/programs/inbox/triage/days.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { timed, type Figure } from './measuring.ts';

const ROWS = 50_000;
/**
 * At this rate the 50,000 rows reach back 500 days.
 */
const ROWS_A_DAY = 100;
const ROWS_TO_A_CARD = 10;
const OPEN_CARDS = 500;

/**
 * All cards share this one message, whose body of 4,000 characters gives them a realistic weight.
 */
const gmail: GmailSnapshot = {
  account: 'a',
  threadId: 't',
  messageId: 'm',
  version: 'v',
  recipient: '',
  rfcMessageId: '',
  subject: '',
  date: '',
  body: 'x'.repeat(4000),
  attachments: [],
  facts: {
    listUnsubscribe: false,
    precedenceBulk: false,
    autoSubmitted: false,
    latestFromUser: false,
    categories: [],
    userRepliedAt: null,
    latestInboundAt: null,
    calendarInvite: null,
    fromAddress: null,
    fromName: null,
  },
};

/** What pruning and the sweep after each sync cost on a mailbox that has been read for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const { sessionId } = addRoom({ programId: INBOX_PROGRAM_ID });
    // One real row serves as the pattern for the others. The ids, card and time of handling are
    // set after it in the spread and so replace its own.
    const read = {
      ...addRow({ labels: ['INBOX'], receivedAt: at('08:00') }),
      excerpt: 'x'.repeat(1500),
      triageJson: answerOf(),
    };
    const now = timestamp();
    inTransaction(() => {
      for (let i = 0; i < ROWS; i++) {
        const ids = { id: `r${i}`, messageId: `m${i}`, threadId: `t${i}` };
        const resultId =
          i % ROWS_TO_A_CARD
            ? null
            : addCard(WORKSPACE, INBOX_PROGRAM_ID, { sessionId, gmail, status: 'completed' });
        // Each row is a hundredth of a day older than the one before: row 250 was handled 2.5 days
        // ago.
        const handledAt = later(now, (-i / ROWS_A_DAY) * DAY_MS);
        getDb()
          .insert(inboxMessages)
          .values({ ...read, ...ids, resultId, handledAt })
          .run();
      }
      for (let i = 0; i < OPEN_CARDS; i++) addCardRow({}, { sessionId, gmail });
    });
    // Clears the backlog of all the years first. The timed prune then runs with the clock one day
    // ahead, as a daily job would, and does not pay for that backlog.
    pruneInboxLedger(now);
    return [
      await timed('a day’s prune', 200, () => pruneInboxLedger(later(now, DAY_MS))),
      await timed('sweep of cards that are in step', 30, () => reconcileInboxCards(WORKSPACE)),
    ];
  } finally {
    connection.sqlite.close();
  }
}
