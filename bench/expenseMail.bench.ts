/*
 * Fills a room and its email channel with expense intakes, each made of an expense card and a
 * processed channel message that points to it, and times two kinds of work on them. The order of
 * steps decides what is measured: the twin search runs while there are 2,000 cards, then the rest
 * are added and the projection runs over 5,000. All of it goes through one test database, which is
 * made the current connection before the first write.
 */
import { eq } from 'drizzle-orm';
import { setConnection } from '#main/db/connection/current.ts';
import {
  emailChannelMessages,
  emailChannelOutbox,
  emailChannels,
  feedItems,
  getDb,
  timestamp,
} from '#main/db/index.ts';
import { addExpense } from '#main/programs/expenses/books/accountingRoom.fixture.ts';
import { projectExpenseIntakes } from '#main/programs/expenses/mail/projection.ts';
import { receiptTwins } from '#main/programs/expenses/posting/twins.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { importOf } from '#shared/expenses/expense.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { timed, type Figure } from './measuring.ts';

const INTAKES = 5000;
const CARDS = 2000;
const OPEN_INTAKES = 20;

/**
 * The sentence has 43 characters and is repeated 135 times, so a body has some 5,800 characters.
 * The number in the first line keeps the bodies distinct.
 */
const receipt = (n: number) =>
  `Receipt #A-${1000 + n}\n${'Paper for the order of last week, 3 reams. '.repeat(135)}`;

/** What each pass of the channel and each prepared import cost in a room that has taken receipts for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const room = addRoom();
    const { workspaceId, programId } = room;
    const now = timestamp();
    const names = {
      purpose: 'expense_intake',
      principalId: 'owner',
      connectionId: 'gmail',
      account: 'a@b.example',
    };
    const channel = getDb()
      .insert(emailChannels)
      .values({
        ...room,
        ...names,
        id: 'c',
        intakeAddress: 'a+r@b.example',
        approvalCapCents: 0,
        createdAt: now,
        updatedAt: now,
      })
      .returning()
      .get();
    function addIntakes(from: number, to: number) {
      for (let n = from; n < to; n++) {
        // The numbers below 20 all fall into the first call, so the second call adds settled
        // intakes alone.
        const isOpen = n < OPEN_INTAKES;
        const body = receipt(n);
        const resultId = addExpense(
          room,
          { amount: n + 1, action: importOf(isOpen ? 'pending_approval' : 'confirmed') },
          {
            status: isOpen ? 'needs_review' : 'completed',
            source: { kind: 'provided', reference: 'r', label: '', excerpt: body },
          },
        );
        // Settled cards leave the open feed, as they would after years of use; the 20 open ones
        // stay.
        if (!isOpen)
          getDb().update(feedItems).set({ state: 'archived' }).where(eq(feedItems.id, resultId)).run();
        const ids = { id: `m${n}`, providerId: `p${n}`, threadId: `t${n}`, rfcMessageId: `<${n}@b.example>` };
        getDb()
          .insert(emailChannelMessages)
          .values({
            ...ids,
            channelId: 'c',
            kind: 'intake',
            state: 'processed',
            resultId,
            subject: 'Receipt',
            body,
            receivedAt: now,
            createdAt: now,
          })
          .run();
      }
    }

    addIntakes(0, CARDS);
    // These are the values of intake 6, whose amount is 6 + 1 = 7 and whose body is receipt(6), so
    // the search has a card to match.
    const facts = { vendor: 'Paper', amount: 7, transactionDate: '2026-03-02', text: receipt(6) };
    const search = () => receiptTwins(workspaceId, programId, { id: 'new', facts });
    search();
    const twins = await timed('twin search, 2,000 cards', 200, search);

    addIntakes(CARDS, INTAKES);
    await projectExpenseIntakes(channel);
    // There is no condition here: all outbox rows count as sent before the projection runs again,
    // so the timed passes start after that state has been taken in.
    getDb().update(emailChannelOutbox).set({ state: 'sent' }).run();
    await projectExpenseIntakes(channel);
    return [twins, await timed('projection, 5,000 intakes', 50, () => projectExpenseIntakes(channel))];
  } finally {
    connection.sqlite.close();
  }
}
