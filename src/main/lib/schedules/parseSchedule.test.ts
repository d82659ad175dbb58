/*
 * Checks the gap between firings, the limit built on it, and schedules for the end of the month,
 * forwards and backwards in time.
 */
import { expect, it } from 'vitest';
import {
  assertScheduleInterval,
  minCronIntervalMinutes,
  parseSchedule,
  prevFireAt,
} from './parseSchedule.ts';

// The smallest gap counts, not the average: "0,1 9 * * *" fires at 9:00 and 9:01, so 1. The 31st
// of February never comes, which leaves no gap at all.
it.each([
  ['*/5 * * * *', 5],
  ['0 9 * * 1-5', 1440],
  ['0,1 9 * * *', 1],
  ['*/30 * * * * *', 0.5],
  ['0 0 31 2 *', Infinity],
  ['every now and then', Infinity],
  ['', Infinity],
])('the smallest gap of %j is %d minutes', (cron, minutes) => {
  expect(minCronIntervalMinutes(cron)).toBe(minutes);
});

it.each([
  ['*/30 * * * * *', 'it would run less than a minute. The minimum interval is 5 minutes'],
  ['0,1 9 * * *', 'it would run about every 1 minute(s).'],
])('refuses %s', (cron, message) => {
  expect(() => assertScheduleInterval(cron)).toThrow(message);
});

// A text that cannot be read has a gap of Infinity, so it passes here.
it.each(['*/5 * * * *', 'no cron expression'])('allows %s', (cron) => {
  expect(() => assertScheduleInterval(cron)).not.toThrow();
});

it.each([
  ['0 9 31 * *', ['01-31', '02-28', '03-31', '04-30', '05-31']],
  ['0 9 30 * *', ['01-30', '02-28', '03-30', '04-30', '05-30']],
  ['0 9 29 * *', ['01-29', '02-28', '03-29', '04-29', '05-29']],
])('%s runs each month, in a shorter one on its last day', (cron, days) => {
  const schedule = parseSchedule({ cron, timezone: 'UTC' });
  // A missing time becomes 01-01, which is in none of the lists.
  const dayOf = (ms = 0) => new Date(ms).toISOString().slice(5, 10);
  let at = new Date('2026-01-01T00:00:00Z');
  // Each run is the starting point for the next.
  const runs = days.map(() => (at = schedule?.nextRun(at) ?? at).getTime());
  expect(runs.map(dayOf)).toEqual(days);
  // One second after a run, the last one due must be that same run.
  expect(runs.map((run) => dayOf(schedule ? prevFireAt(schedule, run + 1000) : 0))).toEqual(days);
});
