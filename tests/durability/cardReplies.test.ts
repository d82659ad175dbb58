import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished, vi } from 'vitest';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { kill, KILLS, PATIENCE_MS, preloadWorkers, random, ready } from './processes.ts';

/** Kills the process while the owner sends the replies on a room's cards. Only Gmail is played. */
const LIFE_MS = 400;
/** A kill after Gmail took the mail, one before it did, one between the mail and its mark, and one anywhere. */
const AIMS = [['send', 'hang-after'], ['send', 'hang'], ['modify', 'hang'], undefined] as const;

it(
  'sends no reply twice and calls none sent that was not, however often the process is killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-replies-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const gmail = await new GmailStandIn().start();
    onTestFinished(() => gmail.stop());
    const { mailbox } = gmail;
    const dbPath = join(folder, 'workspace.db');

    const threads: string[] = [];
    const receive = (count: number) => {
      for (let left = count; left > 0; left--)
        threads.push(
          mailbox.receive({ from: 'dana@shop.example', subject: `Order ${threads.length}`, text: 'When?' })
            .id,
        );
      // Written aside and then renamed, because the worker reads the list all the time and must
      // not find it half written.
      writeFileSync(`${dbPath}.next`, JSON.stringify(threads));
      renameSync(`${dbPath}.next`, `${dbPath}.mail`);
    };
    const nextWorker = preloadWorkers(
      new URL('cardReplyProcess.ts', import.meta.url),
      [dbPath],
      gmail.env,
      KILLS + 2,
    );
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      return worker;
    };
    // Writes an empty list, which the worker expects to find when its loop begins.
    receive(0);
    let worker = await start();
    for (let kills = 0; kills < KILLS; kills++) {
      const aim = AIMS[kills % AIMS.length];
      // Set before the mails arrive, so that their replies cannot pass the call unnoticed. The
      // aims take turns: kill 0 strikes after a send, kill 3 has no trap, and kill 4 is like kill
      // 0.
      const trap = aim && gmail.fail(aim[0], aim[1]).struck;
      receive(2);
      // A trap that is never struck ends in a kill too, once the patience is over.
      await (trap
        ? Promise.race([trap, delay(PATIENCE_MS, undefined, { ref: false })])
        : delay(random() * LIFE_MS));
      await kill(worker);
      worker = await start();
    }

    const database = new Sqlite(dbPath, { readonly: true });
    onTestFinished(() => void database.close());
    const cards = database.prepare<[], { thread: string; status: string }>(
      `SELECT payload ->> 'sourceItemId' AS thread, payload ->> 'status' AS status FROM feed_items`,
    );
    const isSettled = ({ status }: { status: string }) => status === 'completed' || status === 'unconfirmed';
    await vi.waitFor(() => expect(cards.all().filter(isSettled)).toHaveLength(threads.length), PATIENCE_MS);
    // The Google server of a killed process may have finished its send after the next start looked for it.
    await kill(worker);
    // The worker reports ready only after it has checked the unconfirmed replies, so this start
    // has done its work when it is killed.
    await kill(await start());

    const copies = (thread: string) => mailbox.sent.filter(({ threadId }) => threadId === thread).length;
    const outcomes = new Set(
      cards.all().map(({ thread, status }) => `${status}, left ${copies(thread)} times`),
    );
    // Equality of the sets demands both outcomes at least once and allows no other: `completed,
    // left 2 times` or `unconfirmed, left 1 times` would fail.
    expect(outcomes).toEqual(new Set(['completed, left 1 times', 'unconfirmed, left 0 times']));
  },
  3 * PATIENCE_MS + KILLS * 20_000,
);
