/*
 * Runs an accounting room together with an owner who attends to it, until the process is killed.
 * Startup provides the areas, recovers what an earlier life left, connects QuickBooks and adds the
 * room if the database has none. Each pass then reads the test's list of receipts, matches it with
 * the stored cards by amount, adds those that are missing and moves the others on through attend.
 * Progress is kept in the database alone, so a new process goes on from the cards it finds.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { provideConnections } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { openWorkspaceDatabase } from '#main/db/index.ts';
import { startExecutionEngine } from '#main/engine/index.ts';
import { addAccountingRoom, addExpense } from '#main/programs/expenses/books/accountingRoom.fixture.ts';
import {
  approveExpenseAction,
  checkExpenseStatus,
  markExpenseNotPosted,
  prepareExpenseAction,
  provideExpenses,
  recoverExpenses,
} from '#main/programs/expenses/index.ts';
import { SETTLING_MS } from '#main/programs/expenses/posting/settle.ts';
import { listRoomRecords } from '#main/rooms/cards/index.ts';
import { provideRooms, recoverRooms } from '#main/rooms/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { AgentRuntime } from '#main/runtime/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { connectQuickbooks } from '#tests/support/standIns/connectQuickbooks.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import type { FromWorker } from './protocol.ts';

const ROOM = { workspaceId: 'default', programId: 'accounts' };
const AT = [ROOM.workspaceId, ROOM.programId] as const;
/** In place of the two minutes: the server of a killed process may still be sending. */
const OWNER_WAITS_MS = 3000;

/** No two have the same amount, which is how the books are compared with them. */
export interface Receipt {
  /**
   * The key by which a receipt finds its card again, in this life and later ones.
   */
  amount: number;
  vendor: string;
  isApproved: boolean;
}

/** Makes a card of every receipt that the test lists, and does with each what the window would let an owner do. */
export async function start(dbPath: string): Promise<never> {
  provideIdleAreas();
  provide(keychain, testKeychain());
  provideConnections();
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  provideRooms();
  provideExpenses();
  startExecutionEngine({ createRuntime: () => new AgentRuntime() });
  recoverRooms();
  recoverExpenses();
  await connectQuickbooks();
  if (!roomRow(...AT)) await addAccountingRoom();
  process.send?.({ kind: 'ready' } satisfies FromWorker);
  for (;;) {
    // Read anew in every pass, because the test adds receipts while this process runs.
    const receipts: Receipt[] = JSON.parse(readFileSync(`${dbPath}.receipts`, 'utf8'));
    const cards = new Map(listRoomRecords(...AT).map((it) => [it.result.expenseCandidate?.amount, it]));
    for (const { amount, vendor, isApproved } of receipts) {
      const card = cards.get(amount);
      // A receipt without a card gets one now and is attended to in a later pass. One that already
      // has a card is not added again, which keeps a restart from doubling it.
      if (card) await attend(card.row.id, card.result, isApproved);
      else {
        const addsVendor = { vendorCreationRequested: true, vendorAddedOnApproval: true };
        addExpense(ROOM, { amount, vendor, vendorRef: null }, addsVendor);
      }
    }
    await delay(10);
  }
}

/**
 * Takes one step for a card, judged by the state it had when the pass began. A new card is
 * prepared in one pass and approved in a later one, once it is listed as pending_approval.
 */
async function attend(id: string, card: RoomResult, isApproved: boolean): Promise<void> {
  const action = card.expenseCandidate?.action;
  // The revision is the one that was listed, so each action refers to the card as the owner saw
  // it.
  const seen = [...AT, id, card.revision] as const;
  // A posting that failed before it was submitted is prepared again, and so needs a new approval.
  if (!action || action.state === 'failed_before_submission') prepareExpenseAction(...seen);
  if (action?.state === 'pending_approval' && isApproved) await approveExpenseAction(...seen);
  if (action?.state !== 'outcome_unknown') return;
  const hasWaited = Date.now() - Date.parse(action.submittedAt ?? '') > OWNER_WAITS_MS;
  // Until the wait is over the owner just asks for the status; after 3000 ms the expense is marked
  // as not posted. The time passed along lies SETTLING_MS ahead, since that long has not really
  // gone by.
  await (hasWaited ? markExpenseNotPosted(...seen, Date.now() + SETTLING_MS) : checkExpenseStatus(...AT, id));
}
