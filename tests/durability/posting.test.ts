/*
 * Checks that approved expenses reach the books once each while the worker is killed at chosen and
 * random moments. The test hands the worker a growing list of receipts through a file beside the
 * database; the worker turns them into cards, approves and posts them. After the last kill one
 * more worker is left running until every card has reached its expected state. Then the cards, the
 * purchases in the played QuickBooks and the requests it received are compared.
 */
import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import type { Receipt } from './postingProcess.ts';
import { kill, KILLS, PATIENCE_MS, preloadWorkers, random, ready, SEED } from './processes.ts';

/** Kills the process while the owner approves expenses. Only QuickBooks is played. */
const LIFE_MS = 150;
/** A life is too short for all that comes in it. */
const MAX_UNPOSTED = 8;
/** A kill after the purchase was saved, one before, one while its lost answer is dealt with, and one anywhere. */
const AIMS = ['saveThenHang', { connection: 'hang' }, 'saveThenDrop', undefined] as const;

it(
  'posts no purchase twice, loses none and posts none unapproved, however often the process is killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-posting-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const quickbooks = await startQuickbooksStandIn();
    onTestFinished(() => quickbooks.stop());
    const dbPath = join(folder, 'workspace.db');

    const receipts: Receipt[] = [];
    // Adds receipts and writes the whole list anew. The rename puts the finished file in place at
    // once, so the worker never parses half a list.
    const receive = (...approvals: boolean[]) => {
      for (const isApproved of approvals) {
        const count = receipts.length;
        // Amounts rise by seven cents, so they are unique and already sorted: receipt 0 is 10.01,
        // receipt 3 is 10.22. Vendors come round again after forty, so later purchases can meet
        // one that exists.
        receipts.push({ amount: (1001 + count * 7) / 100, vendor: `Shop ${count % 40}`, isApproved });
      }
      writeFileSync(`${dbPath}.next`, JSON.stringify(receipts));
      renameSync(`${dbPath}.next`, `${dbPath}.receipts`);
    };
    const nextWorker = preloadWorkers(
      new URL('postingProcess.ts', import.meta.url),
      [dbPath],
      quickbooks.env,
    );
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      return worker;
    };
    // Writes an empty list, as the worker reads the file in its first pass.
    receive();
    let worker = await start();
    for (let kills = 0; kills < KILLS; kills++) {
      const aim = AIMS[kills % AIMS.length];
      // Set before new receipts are handed over, so that a purchase already waiting can run into
      // it too.
      const trap = aim && quickbooks.troubleNextPurchase(aim);
      const unposted =
        receipts.filter(({ isApproved }) => isApproved).length - quickbooks.books.Purchase.length;
      // With ten approved and three booked, seven are open and three more come in; with eight open
      // none do. In rounds 0, 3, 6 and so on the middle one is not approved.
      if (unposted < MAX_UNPOSTED) receive(true, kills % 3 > 0, true);
      if (trap) await Promise.race([trap, delay(PATIENCE_MS, undefined, { ref: false })]);
      // After 'saveThenDrop' the worker lives on for up to LIFE_MS, so that the kill falls while
      // it deals with the lost answer. After the two hangs it is killed at once.
      if (!aim || aim === 'saveThenDrop') await delay(random() * LIFE_MS);
      await kill(worker);
      worker = await start();
    }

    const database = new Sqlite(dbPath, { readonly: true });
    onTestFinished(() => void database.close());
    const cards = database.prepare<[], { amount: number; state: string; purchase: string | null }>(
      `SELECT payload ->> '$.expenseCandidate.amount' AS amount, payload ->> 'receipt' AS purchase,
         payload ->> '$.expenseCandidate.action.state' AS state
       FROM feed_items WHERE record_type = 'room_result' ORDER BY amount`,
    );
    // Receipts were made with rising amounts and the cards are ordered by amount, so the two lists
    // match place by place. Those never approved have to stay at pending_approval.
    const ends = receipts.map(({ isApproved }) => (isApproved ? 'confirmed' : 'pending_approval'));
    await vi.waitFor(() => expect(cards.all().map(({ state }) => state)).toEqual(ends), PATIENCE_MS);
    // Ends the worker before the comparison, so that books and cards no longer change.
    await kill(worker);

    const { Purchase, Vendor } = quickbooks.books;
    // Includes the purchase's id, so a card that refers to the wrong purchase is found as well as
    // a missing or doubled one.
    const booked = Purchase.map(({ TotalAmt, Id }) => ({
      amount: Number(TotalAmt),
      purchase: Id,
      state: 'confirmed',
    }));
    expect(booked.toSorted((a, b) => a.amount - b.amount)).toEqual(
      cards.all().filter(({ state }) => state === 'confirmed'),
    );
    // QuickBooks answers a repeated request without saving again, which would hide one.
    const sent = quickbooks.requests.filter(({ path }) => path.endsWith('/purchase')).map(({ body }) => body);
    expect(sent).toEqual([...new Set(sent)]);
    process.stdout.write(
      `${KILLS} kills, seed ${SEED}: ${sent.length} sent, ${Purchase.length} purchases, ${Vendor.length} vendors\n`,
    );
  },
  3 * PATIENCE_MS + KILLS * 20_000,
);
