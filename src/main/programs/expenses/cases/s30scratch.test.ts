/*
 * Profiles the expense queue while a reconnected QuickBooks connection releases a room full of
 * blocked cards, and records how long the event loop was held up. Each test gets a new room with
 * the expense work running; the test then adds the blocked cards, emits the connection event and
 * polls the workflow runs. It asserts nothing: what it yields is a CPU profile on disk and one
 * printed line of counts and gaps.
 */
import { Session } from 'node:inspector/promises';
import { writeFileSync } from 'node:fs';
import { beforeEach, it, onTestFinished, vi } from 'vitest';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { eventBus } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { QUICKBOOKS_CONNECTION } from '#tests/support/standIns/connectQuickbooks.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { startExpenseWork } from '../startExpenses.ts';
import { reading } from './reading.fixture.ts';
import { switchRoomCaseQueue } from './refill.ts';

useTestDatabase();
const { models } = useRoomRuns();
await useBooks();
vi.setConfig({ testTimeout: 300_000 });
const N = Number(process.env.N30 ?? 500);
let room: Awaited<ReturnType<typeof addAccountingRoom>>;
beforeEach(async () => {
  room = await addAccountingRoom();
  onTestFinished(startExpenseWork());
});

it('measures', async () => {
  switchRoomCaseQueue('default', 'accounts', true);
  const resolutionBlocker = { kind: 'connection', explanation: '', nextAction: '' } as const;
  for (let i = 0; i < N; i++) addExpense(room, { amount: i + 1 }, { resolutionBlocker });
  for (let i = 0; i < 8; i++) models.reply(reading({ amount: i + 1 }));
  await new Promise((r) => setTimeout(r, 1000));
  const s = new Session();
  s.connect();
  await s.post('Profiler.enable');
  await s.post('Profiler.start');
  const gaps: [number, number][] = [];
  const t0 = performance.now();
  let last = t0, stop = false;
  // Reschedules itself on each turn of the loop, so a long pause between two ticks means that
  // synchronous work blocked it. Ticks at 100 ms and 150 ms after the start record [100, 50];
  // pauses of 20 ms or less are ignored.
  const tick = () => {
    const now = performance.now();
    if (now - last > 20) gaps.push([Math.round(last - t0), Math.round(now - last)]);
    last = now;
    if (!stop) setImmediate(tick);
  };
  setImmediate(tick);
  eventBus.emit({ type: 'connection.connected', connectionId: QUICKBOOKS_CONNECTION, toolCount: 1 });
  const count = () => getDb().select({ id: workflowRuns.id, s: workflowRuns.status }).from(workflowRuns).all();
  let done = 0;
  // Waits at most 240 times 250 ms, about a minute, and then goes on to write the profile even if
  // the runs are not done.
  for (let i = 0; i < 240; i++) {
    await new Promise((r) => setTimeout(r, 250));
    const rows = count();
    done = rows.filter((r) => r.s === 'completed').length;
    if (rows.length >= N && done >= 6) break;
  }
  stop = true;
  const { profile } = await s.post('Profiler.stop');
  writeFileSync(process.env.OUT30 ?? '/tmp/s30.cpuprofile', JSON.stringify(profile));
  console.log('runs', count().length, 'done', done, 'gaps', JSON.stringify(gaps), 'total', Math.round(performance.now() - t0));
});
