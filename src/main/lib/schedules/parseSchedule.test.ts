import { expect, it } from 'vitest';
import { assertScheduleInterval, minCronIntervalMinutes } from './parseSchedule.ts';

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

it.each(['*/5 * * * *', 'no cron expression'])('allows %s', (cron) => {
  expect(() => assertScheduleInterval(cron)).not.toThrow();
});
