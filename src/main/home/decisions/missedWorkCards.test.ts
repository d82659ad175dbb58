/*
 * Checks on a fake clock that work which fell due while nothing could run is told in one card, and
 * that the card goes once the owner or a later run has dealt with it. Three cron hooks are set up
 * on a Sunday evening; each test then jumps ahead, by a restart or by a sleep, and reads the cards
 * anew. Settling takes its time from the key of the first card, so a card has to be there before
 * `choose` is called.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import {
  hookScheduler,
  keepHeldWork,
  readRun,
  settleMissed,
  startHooks,
  updateHook,
} from '#main/engine/index.ts';
import { addPlaybook, WORKSPACE } from '#main/engine/preparation/preparation.fixture.ts';
import { addHook, recordStartedRuns } from '#main/engine/triggers/triggers.fixture.ts';
import { timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { computeJobs } from '../computeJobs.ts';
import { heldWorkCards } from './heldWorkCards.ts';

useTestDatabase();

const HOUR = 3_600_000;
const cards = () => heldWorkCards(WORKSPACE, Date.now());
const titles = () => cards().map(({ title }) => title);

let started: string[];
let stopSchedules: () => void;
let stopOthers: (() => void)[];
beforeEach(() => {
  // A Sunday evening.
  vi.useFakeTimers({ now: new Date('2026-03-01T18:00:00Z') });
  started = recordStartedRuns();
  stopOthers = [startHooks(), keepHeldWork()];
  for (const [id, cron] of [
    ['Stock list', '0 8 * * 1'],
    ['Reminders', '0 7 * * *'],
    ['Mail check', '*/30 * * * *'],
  ]) {
    addPlaybook({ id, name: id });
    addHook({ id, playbookId: id, config: { cron, timezone: 'UTC' } });
  }
  stopSchedules = hookScheduler.start();
});
afterEach(() => {
  // `closeUntil` puts a new handle here, so this stops the latest scheduler. Real timers come back
  // last, because what was set on the fake clock has to be cleared there.
  stopSchedules();
  stopOthers.forEach((stop) => stop());
  vi.useRealTimers();
});

/** Tavrin is closed for the night. */
function closeUntil(time: string) {
  vi.advanceTimersByTime(2 * 60_000);
  stopSchedules();
  vi.setSystemTime(time);
  stopSchedules = hookScheduler.start();
}

/** As a computer that slept: no timer has run meanwhile. */
function sleepUntil(time: string) {
  // Setting the time fires no timer. The 30 seconds after it let the pending ones run, with the
  // clock already far ahead.
  vi.setSystemTime(time);
  vi.advanceTimersByTime(30_000);
}

const choose = (run: boolean) =>
  settleMissed({ workspaceId: WORKSPACE, until: cards()[0]?.decisionKey.replace('missed:', '') ?? '', run });

it.each([
  ['closed', closeUntil],
  ['asleep', sleepUntil],
])('tells once of all that was due while Tavrin was %s, and runs it when asked', async (_, goUntil) => {
  goUntil('2026-03-02T09:52:00Z');
  expect(titles()).toEqual(['2 workflows did not run when they were due']);
  expect(cards()[0]?.what).toMatch(/“Reminders”, due Monday.*\n“Stock list”, due Monday/);
  // Emptied in place, since the recorder holds this same array. Whatever started on the way back
  // is left out of the count below.
  started.length = 0;
  await choose(true);
  expect(started).toHaveLength(2);
  expect(titles()).toEqual([]);
  // Whoever has just pressed the button is there to approve a mail.
  expect(started.map((id) => readRun(id)?.approvalPolicy)).toEqual(['interactive', 'interactive']);
});

it('asks no more about a single time that the owner has moved to another day', async () => {
  addPlaybook({ id: 'Call', name: 'Call' });
  const { id } = addHook({ playbookId: 'Call', config: { cron: '2026-03-02T07:00', timezone: 'UTC' } });
  closeUntil('2026-03-02T07:20:00Z');
  expect(cards()[0]?.what).toContain('“Call”, due Monday');
  updateHook({ id, config: { cron: '2026-03-06T07:00', timezone: 'UTC' } });
  expect(titles()).toEqual(['“Reminders” did not run when it was due']);
});

it('is silent once the owner has let it be, has run it by hand, or it has run again by schedule', async () => {
  const missed = '“Reminders” did not run when it was due';
  closeUntil('2026-03-03T09:52:00Z');
  const isOverdue = async () => (await computeJobs(WORKSPACE)).some(({ overdue }) => overdue);
  expect(await isOverdue()).toBe(true);
  await choose(false);
  expect([titles(), await isOverdue()]).toEqual([[], false]);

  // On Wednesday the daily hook alone has missed a time: the weekly one is not due before next
  // Monday.
  closeUntil('2026-03-04T09:52:00Z');
  expect(titles()).toEqual([missed]);
  // From Wednesday 09:52 this leads to Thursday 07:52, past the 07:00 of “Reminders”. The effect
  // of that run may come a little later, hence the wait.
  vi.advanceTimersByTime(22 * HOUR);
  await vi.waitFor(() => expect(titles()).toEqual([]));

  closeUntil('2026-03-06T09:52:00Z');
  expect(titles()).toEqual([missed]);
  storeQueuedRun({ id: 'by hand', playbookId: 'Reminders', startTime: timestamp() });
  expect(titles()).toEqual([]);
});
