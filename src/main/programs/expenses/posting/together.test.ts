/*
 * Runs the approval of several purchases together, from cards placed in an accounting room to what
 * then stands in the test books. Each test adds cards, has the ready ones prepared, hands the
 * resulting ids and revisions to the approval, and compares what it gives back with the purchases
 * booked. The revisions must come from the prepared list, since an approval is bound to the
 * revision that was shown. Both tests read the same books object, which the hooks at the top set
 * up.
 */
import { expect, it, vi } from 'vitest';
import { getRoomRecord } from '#main/rooms/cards/index.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { importOf } from '#shared/expenses/expense.fixture.ts';
import type { ExpenseCandidate } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { prepareExpenseAction } from './prepare.ts';
import { approveExpenses, prepareReadyExpenses } from './together.ts';

useTestDatabase();
useRoomRuns();
const { books, troubleNextPurchase } = await useBooks();

it('posts all that was shown, each once, and says which were left and why', async () => {
  const room = await addAccountingRoom();
  const { workspaceId, programId } = room;
  const receipt = (name: string, candidate: Partial<ExpenseCandidate>, fields: Partial<RoomResult> = {}) =>
    addExpense(room, candidate, {
      title: `Expense: ${name}`,
      source: { kind: 'provided', reference: name, label: name, excerpt: '' },
      ...fields,
    });
  const ofLumber = { vendor: "Lu's Lumber", vendorRef: null };
  const addsVendor = { vendorCreationRequested: true, vendorAddedOnApproval: true };
  const boards = receipt('boards', { ...ofLumber, amount: 80 }, addsVendor);
  const beams = receipt('beams', { ...ofLumber, amount: 200 }, addsVendor);
  const paper = receipt('paper', { amount: 19.99 });
  const ink = receipt('ink', { amount: 45 });
  receipt('pens', { amount: 7 });
  receipt('private', { amount: 30 }, { missing: [{ key: 'for', label: 'What was it for?' }] });
  receipt('unread', { amount: null });
  // The same purchase on two cards.
  receipt('pens again', { amount: 7 });

  // This one may have been mailed for approval.
  const mailed = prepareExpenseAction(workspaceId, programId, ink, 1).revision;
  const waiting = prepareReadyExpenses(workspaceId, programId);
  const ids = waiting.map(({ id }) => id);
  expect(ids).toEqual(expect.arrayContaining([boards, beams, paper, ink]));
  // Five are the four above and one of the two cards for 7. The private one still has an open
  // question and the unread one has no amount, so neither is prepared.
  expect(ids).toHaveLength(5);
  const cards = waiting.map(({ id, record: { revision } }) => ({ id, revision }));
  // Preparing the rest must leave an entry that already waits at its revision, or an approval
  // given for the earlier one would no longer fit.
  expect(cards).toContainEqual({ id: ink, revision: mailed });

  const { transactionDate } = waiting[0]!.record.expenseCandidate!;
  const byHand = { TotalAmt: 19.99, TxnDate: transactionDate, EntityRef: { value: '7' } };
  // Same amount, day and vendor as the paper card, so approving that card has to stop at this
  // purchase.
  books.Purchase.push({ Id: '77', DocNumber: 'PAPER-7', ...byHand });
  // One revision behind stands for an owner who looked at the ink card before it changed.
  const seen = cards.map((card) => (card.id === ink ? { ...card, revision: mailed - 1 } : card));
  expect(await approveExpenses(workspaceId, programId, seen)).toEqual(
    expect.arrayContaining([
      { id: paper, reason: expect.stringContaining('duplicate of reference PAPER-7') },
      { id: ink, reason: expect.stringContaining('changed') },
    ]),
  );
  const stateOf = (id: string) => getRoomRecord(workspaceId, programId, id).result.status;
  await vi.waitFor(() => expect([boards, beams].map(stateOf)).toEqual(['completed', 'completed']), 15_000);
  expect(books.Vendor.filter(({ DisplayName }) => DisplayName === "Lu's Lumber")).toHaveLength(1);
  // The purchase entered by hand for 19.99, plus 80, 200 and 7. Nothing is booked for ink, so 45
  // is absent.
  expect(books.Purchase).toHaveLength(4);
  expect(new Set(books.Purchase.map(({ TotalAmt }) => TotalAmt))).toEqual(new Set([7, 19.99, 80, 200]));
});

it('posts purchases that are alike but for their day, and tells what QuickBooks did not confirm', async () => {
  const room = await addAccountingRoom();
  const { workspaceId, programId } = room;
  const days = ['2030-05-06', '2030-05-07', '2030-05-08', '2030-05-09'];
  for (const transactionDate of days.slice(1)) addExpense(room, { amount: 8, transactionDate });
  // One that was approved before, and provably never left.
  const action = importOf('failed_before_submission');
  addExpense(room, { amount: 8, transactionDate: days[0]!, action });
  const waiting = prepareReadyExpenses(workspaceId, programId);
  // Set before the approval, so that it meets one of these four purchases.
  void troubleNextPurchase('saveThenDrop');
  const left = await approveExpenses(
    workspaceId,
    programId,
    waiting.map(({ id, record: { revision } }) => ({ id, revision })),
  );
  expect(left).toEqual([{ id: expect.any(String), reason: expect.stringContaining('did not confirm') }]);
  // The unconfirmed purchase is in the books too. Four different days among four purchases show
  // that none was sent twice.
  expect(new Set(books.Purchase.map(({ TxnDate }) => TxnDate))).toEqual(new Set(days));
  expect(books.Purchase).toHaveLength(days.length);
});
