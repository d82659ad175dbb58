/*
 * Sends numbered requests to two rooms and kills their process again and again on the same
 * database. The played model checks each request against the stored rows as it arrives, and
 * collects repeats and overtaking as faults. After the last kill the remaining requests finish,
 * the interrupted ones once they are resumed. The stored rows must then match everything asked, in
 * the same order, with the right answer to each.
 */
import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { kill, KILLS, PATIENCE_MS, preloadWorkers, random, ready } from './processes.ts';
import type { FromWorker, RoomCommand } from './protocol.ts';

/** Kills the process while two rooms work through their requests. Only the model is played. */
const ROOMS = ['orders', 'bills'];
/**
 * The longest that a life goes on in the rounds without a trap.
 */
const LIFE_MS = 300;

/**
 * Numbers run on through all lives, so an answer is matched to its own command.
 */
let commands = 0;
/**
 * Resolves when the worker reports this command done. The empty callback takes the error of a send
 * to a killed process, which would otherwise surface as an event; the promise then stays open, so
 * a command sent just before a kill must not be awaited.
 */
function tell(worker: ChildProcess, message: RoomCommand): Promise<void> {
  const command = ++commands;
  return new Promise((resolve) => {
    const listen = (answer: FromWorker) => {
      if (answer.kind !== 'done' || answer.command !== command) return;
      worker.off('message', listen);
      resolve();
    };
    worker.on('message', listen).send({ ...message, command }, () => {});
  });
}

interface Stored {
  objective: string;
  status: string;
  outputs: string;
}

it(
  'loses no accepted request, answers none twice, keeps their order and blocks no room, however often the process is killed',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-requests-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const dbPath = join(folder, 'workspace.db');
    // Reads requests in the order of their acceptance, and the rooms that still hold an active
    // run.
    const stored = () => {
      const database = new Sqlite(dbPath, { readonly: true });
      const rows = database
        .prepare<[], Stored>(
          `SELECT objective, runs.status, outputs FROM program_room_requests requests
           JOIN workflow_runs runs ON runs.id = run_id ORDER BY requests.rowid`,
        )
        .all();
      const held = database
        .prepare('SELECT id FROM program_room_instances WHERE active_run_id NOT NULL')
        .all();
      database.close();
      return { rows, held };
    };

    const faults: string[] = [];
    /** The next request that reaches the model is cut off there, with others waiting behind it. */
    let trap: (() => void) | undefined;
    const models = await startModelStandIns({
      answer({ prompt }) {
        // Takes the last match, as a prompt may also quote earlier requests. "Count orders 5."
        // gives the whole sentence as objective and "orders" as room.
        const [objective, room = ''] = [...prompt.matchAll(/Count (\w+) \d+\./g)].at(-1) ?? [];
        // Other calls to the model, which name no request, get an empty object.
        if (!objective) return ['{}'];
        const ofRoom = stored().rows.filter((row) => row.objective.includes(room));
        const place = ofRoom.findIndex((row) => row.objective === objective);
        // A completed request that reaches the model again would be answered twice.
        if (ofRoom[place]?.status === 'completed') faults.push(`${objective} is worked on again`);
        // One that waits for its owner to resume it gives the room back.
        const passed = ofRoom.slice(0, place).find(({ status }) => status === 'queued');
        if (passed) faults.push(`${objective} goes before ${passed.objective}`);
        if (!trap) return [{ pause: random() * 60 }, `Done: ${objective}`];
        // The trap stays set until the process is dead, so later calls of this life stall too and
        // nothing finishes behind the one cut off.
        trap();
        return [{ stall: true }];
      },
    });
    onTestFinished(() => models.stop());
    const nextWorker = preloadWorkers(new URL('roomRequestProcess.ts', import.meta.url), [dbPath], {
      ...models.env,
      TAVRIN_DISABLE_RUN_SUMMARY: '1',
      TAVRIN_DISABLE_PUBLISHER_FEED: '1',
    });

    const asked: (RoomCommand & { objective: string })[] = [];
    // The number is the count of requests so far, over both rooms. A round adds five, so the first
    // asks 0 to 4 and the second begins at 5.
    const newRequest = (programId: string) => {
      const objective = `Count ${programId} ${asked.length}.`;
      asked.push({ kind: 'ask', programId, objective, clientRequestId: randomUUID() });
      return asked.at(-1)!;
    };
    /** Sent just before a kill, so that the window cannot know whether it was accepted and sends it again. */
    let inDoubt: RoomCommand | undefined;
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      // Sent again with the same `clientRequestId` and before any new request, so it keeps its
      // place whether or not it had been accepted.
      if (inDoubt) await tell(worker, inDoubt);
      return worker;
    };

    for (let kills = 0; kills < KILLS; kills++) {
      // Even rounds kill when a request reaches the model, odd ones after a random time. The trap
      // is set before the start, since recovered work may reach the model at once.
      const sprung = kills % 2 === 0 ? new Promise<void>((resolve) => (trap = resolve)) : undefined;
      const worker = await start();
      for (const room of [...ROOMS, ...ROOMS]) await tell(worker, newRequest(room));
      await (sprung ?? delay(random() * LIFE_MS));
      // Not awaited, as the kill may come first. The random delay after it lets the kill fall
      // before, during or after acceptance.
      void tell(worker, (inDoubt = newRequest(ROOMS[kills % 2]!)));
      await delay(random() * 20);
      await kill(worker);
      trap = undefined;
    }

    const worker = await start();
    const settle = (...statuses: string[]) =>
      vi.waitFor(() => {
        // Passes when no request is outside the given states and no room is held.
        const { rows, held } = stored();
        expect([rows.filter(({ status }) => !statuses.includes(status)), held]).toEqual([[], []]);
      }, PATIENCE_MS);
    // Nothing that waited needs the owner to get going.
    await settle('completed', 'interrupted');
    for (const programId of ROOMS) await tell(worker, { kind: 'resumeInterrupted', programId });
    await settle('completed');

    expect(faults).toEqual([]);
    // Lengths must agree as well, so a lost request or one stored twice fails here, as does a
    // changed order.
    expect(stored().rows).toMatchObject(
      asked.map(({ objective }) => ({ objective, outputs: expect.stringContaining(`Done: ${objective}`) })),
    );
  },
  3 * PATIENCE_MS + KILLS * 20_000,
);
