/*
 * Checks the bounds and labels of report windows and how they are cut into weeks and days. Times
 * are built in local time, because the code cuts at local midnights.
 */
import { expect, test } from 'vitest';
import { timestamp } from '#main/db/index.ts';
import { armWindow, dayBuckets, weekBuckets, type ArmPeriod } from './armWindow.ts';

/** In the time zone of this computer, as the owner's are. */
const at = (year: number, month: number, day: number, hour = 0, minute = 0) =>
  new Date(year, month - 1, day, hour, minute);

test.each<[ArmPeriod, Date, Date, Date, string]>([
  ['month', at(2026, 3, 1, 0, 30), at(2026, 3, 1), at(2026, 3, 1, 0, 30), 'March 2026'],
  ['last_month', at(2026, 1, 31, 9), at(2025, 12, 1), at(2026, 1, 1), 'December 2025'],
  ['90d', at(2026, 3, 31, 9), at(2026, 1, 1), at(2026, 3, 31, 9), 'Jan 1 – Mar 31'],
])('%s on %s', (period, now, start, end, label) => {
  const window = armWindow(period, now);
  // The span before is as long in milliseconds, not a calendar month: for December's 31 days it
  // reaches back to October 31.
  const length = end.getTime() - start.getTime();
  expect(window).toMatchObject({
    start: timestamp(start),
    end: timestamp(end),
    label,
    previous: { start: timestamp(start.getTime() - length), end: timestamp(start) },
  });
});

test.each([
  [at(2026, 2, 23), at(2026, 3, 9, 12), ['Feb 23 – Mar 1', 'Mar 2–8', 'Mar 9']],
  [at(2026, 3, 1), at(2026, 3, 2), ['Mar 1']],
])('the weeks from %s to %s', (startDate, endDate, labels) => {
  const weeks = weekBuckets({ startDate, endDate });
  // Labels name the last day inside a piece: the first week ends at midnight on March 2 and so
  // reads 'Mar 1'.
  expect(weeks.map(({ label }) => label)).toEqual(labels);
  expect(weeks.at(-1)?.end).toEqual(endDate);
});

test('ninety days have thirteen weeks, and no span more than fourteen', () => {
  const window = armWindow('90d', at(2026, 12, 1, 9));
  // Twelve full weeks make 84 days, and the remaining six form a thirteenth. The full year below
  // is cut off after its first fourteen.
  expect(weekBuckets(window)).toHaveLength(13);
  expect(dayBuckets(window)).toHaveLength(90);
  expect(weekBuckets({ startDate: at(2025, 1, 1), endDate: at(2026, 1, 1) })).toHaveLength(14);
});
