/*
 * Tests when the scheduler fires hooks, on fake timers that begin at 08:00 UTC on 2 March 2026.
 * Events are recorded, and `fired` empties the record, so each look covers only what came since
 * the last. `wait` lets timers run as time passes, while `jump` moves the clock past them. Each
 * test adds its hooks, then starts the scheduler and leaves `stop` to the cleanup.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getDb, hooks } from '#main/db/index.ts';
import type { DomainEvent } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addHook, recordEvents } from '../triggers.fixture.ts';
import { HookScheduler } from './HookScheduler.ts';

useTestDatabase();

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

let events: DomainEvent[];
let scheduler: HookScheduler;
let stop: () => void;
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-02T08:00:00Z') });
  events = recordEvents();
  scheduler = new HookScheduler();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

/** The hooks that have fired since the last look. */
const fired = () =>
  events.splice(0).map((event) => (event.type === 'schedule.triggered' ? event.hookId : event.type));
const wait = (ms: number) => void vi.advanceTimersByTime(ms);
/** As a computer that slept, or whose clock was set: no timer runs meanwhile. */
const jump = (ms: number) => {
  vi.setSystemTime(Date.now() + ms);
  // Gives the scheduler's timers half a minute to notice the new time.
  wait(MINUTE / 2);
};

it('fires every active schedule at its times, in its own time zone', () => {
  addHook({ id: 'utc', config: { cron: '0 9 * * *', timezone: 'UTC' } });
  addHook({ id: 'tokyo', config: { cron: '30 17 * * *', timezone: 'Asia/Tokyo' } });
  addHook({ id: 'off', active: false });
  addHook({ id: 'unreadable', config: { cron: 'at nine' } });
  addHook({ id: 'webhook', type: 'webhook' });
  stop = scheduler.start();
  // 17:30 in Tokyo is 08:30 UTC, half an hour after the start; a millisecond earlier nothing may
  // fire.
  wait(30 * MINUTE - 1);
  expect(fired()).toEqual([]);
  wait(1);
  expect(fired()).toEqual(['tokyo']);
  wait(24 * HOUR);
  expect(fired()).toEqual(['utc', 'tokyo']);
});

it('fires at the right hour across clock changes, once each day', () => {
  // Berlin is one hour ahead of UTC before the change on the 29th and two after it, so 02:30 moves
  // from 01:30 to 00:30 UTC. The missing half past two fires at 01:00 UTC, which is 03:00 there.
  vi.setSystemTime('2026-03-28T00:00:00Z');
  addHook({ config: { cron: '30 2 * * *', timezone: 'Europe/Berlin' } });
  stop = scheduler.start();
  const times = () => {
    const found: string[] = [];
    for (let minutes = 0; minutes < 3 * 24 * 60; minutes += 30) {
      wait(30 * MINUTE);
      if (fired().length > 0) found.push(new Date().toISOString().slice(5, 16));
    }
    return found;
  };
  // On the 29th there is no half past two.
  expect(times()).toEqual(['03-28T01:30', '03-29T01:00', '03-30T00:30']);
  vi.setSystemTime('2026-10-24T12:00:00Z');
  scheduler.reload();
  // Drops whatever the leap to October has fired, so that only the three days below count.
  fired();
  // On the 25th there are two.
  expect(times()).toEqual(['10-25T00:30', '10-26T01:30', '10-27T01:30']);
});

it('follows changes when it is told, without losing what is due that moment', () => {
  const { id } = addHook();
  scheduler.reload();
  stop = scheduler.start();
  const change = (fields: Partial<typeof hooks.$inferInsert>) => {
    getDb().update(hooks).set(fields).run();
    scheduler.reload();
  };
  // The clock passes nine without a timer running. The reload has to fire what was due by the old
  // config before it follows the new one.
  vi.setSystemTime('2026-03-02T09:00:00.010Z');
  change({ config: { cron: '0 10 * * *', timezone: 'UTC' } });
  expect(fired()).toEqual([id]);
  wait(HOUR);
  expect(fired()).toEqual([id]);
  change({ active: false });
  wait(48 * HOUR);
  expect(fired()).toEqual([]);
});

it('makes up what the computer slept through only where that is wanted, and once', () => {
  addHook({ id: 'strict', config: { cron: '0 * * * *' } });
  addHook({ id: 'patient', config: { cron: '0 * * * *', catchUpMissed: true } });
  stop = scheduler.start();
  // From 08:00 to 13:20 five full hours go by, yet 'patient' fires once for all of them.
  jump(5 * HOUR + 20 * MINUTE);
  expect(fired()).toEqual(['patient']);
  wait(HOUR);
  expect(fired()).toEqual(['strict', 'patient']);
});

it('goes on after the clock was set back, without firing one time twice', () => {
  addHook({ id: 'hourly', config: { cron: '0 * * * *' } });
  addHook({ id: 'daily' });
  stop = scheduler.start();
  wait(HOUR + 5 * MINUTE);
  expect(fired()).toEqual(['hourly', 'daily']);
  // Back from 09:05 to 07:05, so the next hour passes 08:00, which has not fired yet.
  jump(-2 * HOUR);
  wait(HOUR);
  expect(fired()).toEqual(['hourly']);
  // This passes 09:00 on the 2nd, which has fired already, and on the 3rd, so 'daily' may come
  // only once.
  wait(25 * HOUR);
  expect(fired().filter((id) => id === 'daily')).toHaveLength(1);
  // The last firing now lies a year ahead and must not keep the hook silent until then.
  jump(-365 * 24 * HOUR);
  wait(24 * HOUR);
  expect(fired()).toContain('daily');
});

it('does what is due once on its day, also after the clock has jumped there and back', () => {
  addHook({ id: 'once', config: { cron: '2026-03-03T09:00', timezone: 'UTC' } });
  stop = scheduler.start();
  // The jump passes the date without a firing, and must not use it up: once the clock is back, the
  // date lies ahead again.
  jump(30 * 24 * HOUR);
  jump(-30 * 24 * HOUR);
  expect(fired()).toEqual([]);
  wait(48 * HOUR);
  expect(fired()).toEqual(['once']);
});

it('makes up once, after a moment, what was missed while Tavrin was closed', () => {
  // Created a day before the start, so 09:00 on 1 March counts as missed.
  const createdAt = '2026-03-01T00:00:00.000Z';
  addHook({ id: 'strict', createdAt });
  addHook({ id: 'patient', createdAt, config: { cron: '0 9 * * *', timezone: 'UTC', catchUpMissed: true } });
  stop = scheduler.start();
  wait(10 * MINUTE);
  expect(fired()).toEqual(['patient']);
  stop();

  // Four times at nine were missed since the stop, from the 2nd to the 5th, and one firing makes
  // up for them.
  vi.setSystemTime('2026-03-05T12:00:00Z');
  stop = scheduler.start();
  wait(MINUTE / 2);
  // Closed again too soon: it is still owed.
  stop();
  stop = scheduler.start();
  wait(10 * MINUTE);
  expect(fired()).toEqual(['patient']);
  stop();
  // What was made up stays settled across another stop and start.
  stop = scheduler.start();
  wait(HOUR);
  expect(fired()).toEqual([]);
});
