import { expect, it, onTestFinished, vi } from 'vitest';
import { useBooks } from '#main/programs/expenses/books/books.fixture.ts';
import { reading } from '#main/programs/expenses/cases/reading.fixture.ts';
import { startExpenseWork } from '#main/programs/expenses/index.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { bookReceiptsTool } from './bookReceiptsTool.ts';

useTestDatabase();
const { models } = useRoomRuns();
await useBooks();
const gmail = useGmail();

const call = (input: object, task = {}) =>
  bookReceiptsTool.execute({ ...input }, { workspaceId: 'default', task } as ToolExecutionContext);

it('brings all receipts that are found to a room for the books, which it sets up, and doubles only once', async () => {
  onTestFinished(startExpenseWork());
  const shop = "O'Brien Paper <shop@paper.example>";
  const mails = ['A-1001', 'A-1001'].map((number) =>
    gmail.mailbox.receive({ from: shop, subject: `Receipt ${number}`, text: `Total of receipt ${number}` }),
  );
  for (const mail of mails) expect(await call({ query: 'receipt' })).toContain(`Message ID: ${mail.id}\n`);
  // A call with a query leaves no trace in the room.
  expect(listRoomRecords('default', 'quickbooks')).toEqual([]);

  // One scripted answer for each real mail; the id 'gone' never gets as far as a reading.
  for (const _ of mails) models.reply(reading());
  const messageIds = [...mails.map(({ id }) => id), 'gone'];
  // A job that runs by itself may not set the room up. The call after it does, and from then on
  // such a job is let through.
  await expect(call({ messageIds }, { startedByItself: true })).rejects.toThrow('once in a chat');
  const first = await call({ messageIds, ownerSaid: 'Paid with the Mastercard' });
  expect(first).toMatchObject({ room: 'QuickBooks Accountant', taken: 2, notTaken: [{ messageId: 'gone' }] });
  expect(await call({ messageIds }, { startedByItself: true })).toMatchObject({ taken: 0, knownBefore: 2 });

  await vi.waitFor(() => {
    const cards = listRoomRecords('default', 'quickbooks').map(({ result }) => result);
    const imports = cards.map((card) => card.expenseCandidate?.action?.state ?? card.status);
    // Sorted, as either mail may be the one that ends as the double.
    expect(imports.toSorted()).toEqual(['completed', 'pending_approval']);
  }, 30_000);
  for (const known of [`From: ${shop}`, ': Paid with the Mastercard'])
    expect(models.requests[0]?.prompt).toContain(known);
});
