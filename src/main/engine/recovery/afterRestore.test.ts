/*
 * Plays through the loss of a database and the return to its safety copy. The database is filled
 * under one version and opened under a newer one, which makes the copy; then the file is
 * overwritten and opened again. Engine and scheduler start on a fake clock, and neither the queued
 * run nor the missed hourly hook may be carried out, while the next regular slot must fire.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { closeDb, connections, getDb, openWorkspaceDatabase, unreadDataNotices } from '#main/db/index.ts';
import { temporaryFolder } from '#main/db/migrations.fixture.ts';
import { createScriptedRuntime, storeQueuedRun } from '../engine.fixture.ts';
import { readRun } from '../runs.ts';
import { startExecutionEngine } from '../startExecutionEngine.ts';
import { HookScheduler } from '../triggers/schedules/HookScheduler.ts';
import { addHook, recordEvents } from '../triggers/triggers.fixture.ts';

const HOUR = 3_600_000;
let dbPath: string;
const open = (appVersion: string) => openWorkspaceDatabase(dbPath, { appVersion });

beforeEach(() => {
  dbPath = join(temporaryFolder(), 'workspace.db');
});
afterEach(closeDb);

test('after a safety copy has taken the place of a damaged database, nothing is done a second time by itself', async () => {
  open('1.0');
  const hourly = { cron: '0 * * * *', catchUpMissed: true };
  addHook({
    id: 'post',
    name: 'Auto: Post the figures',
    config: hourly,
    createdAt: '2026-01-01T00:00:00.000Z',
  });
  addHook({ id: 'yearly', name: 'Taxes', config: { cron: '0 9 1 1 *' } });
  const runId = storeQueuedRun();
  addConnection('gmail', { transport: 'builtin', integrationId: 'google-workspace' });
  getDb()
    .update(connections)
    .set({ autoApprovalTools: ['gmail_send'] })
    .run();
  closeDb();
  // An update makes the copy.
  open('1.1');
  closeDb();

  // Puts a full hour between the copy and the new start. With data written at 10:40 this is 11:00,
  // and the clock below is set to 11:20: the 11:00 slot was missed and the next is 40 minutes
  // away.
  const soon = Math.ceil(Date.now() / HOUR) * HOUR;
  vi.useFakeTimers({ now: soon + HOUR / 3, toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  writeFileSync(dbPath, 'The wrong bytes in the wrong place. '.repeat(500));
  open('1.1');
  expect(unreadDataNotices().map(({ text }) => text)).toEqual([
    expect.stringContaining('gone back to its safety copy'),
  ]);
  const started: string[] = [];
  const createRuntime = () =>
    createScriptedRuntime(async ({ task }) => {
      started.push(task.runId ?? '');
      return 'Done.';
    });
  const stopEngine = startExecutionEngine({ createRuntime });
  const events = recordEvents();
  const stop = new HookScheduler().start();
  // Goes on from 11:20 to 11:25 in that example, short of the next slot, so a trigger seen by now
  // could only be a catch-up.
  await vi.advanceTimersByTimeAsync(5 * 60_000);

  expect([events.filter(({ type }) => type === 'schedule.triggered'), started]).toEqual([[], []]);
  expect(readRun(runId)).toMatchObject({
    status: 'interrupted',
    error: expect.stringContaining('safety copy'),
  });
  // He may have taken it back since the copy was made.
  expect(getDb().select().from(connections).get()?.autoApprovalTools).toBeNull();
  const [, notice, ...others] = unreadDataNotices();
  expect(notice?.text).toContain('was made: “Post the figures”, “Taxes”.');
  // The yearly hook is named in the line above but not here, as its slot on 1 January did not fall
  // in between.
  expect(notice?.text).toContain('these were due: “Post the figures”.');
  expect(others).toEqual([]);

  // From 11:25 to 12:25 there is one slot, at 12:00. One event shows that the schedule goes on and
  // that the missed slot is not added later.
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(events.filter(({ type }) => type === 'schedule.triggered')).toHaveLength(1);
  stop();
  await stopEngine();
});
