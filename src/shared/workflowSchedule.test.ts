/*
 * Checks the wording and counting of schedules through tables of input and expected result. An
 * expression that has no plain words must come back exactly as it was typed, so several rows have
 * the same text on both sides.
 */
import { expect, test } from 'vitest';
import type { TriggerConfig } from './schemas/triggerConfig.ts';
import { describeCron, describeWorkflow, scheduleLine, startsADay } from './workflowSchedule.ts';

// Hours may go round midnight: 22 to 6 sorts as 0 to 6, 22, 23, and the single long pause after 6
// makes 22 the first start and 6:45 AM the last. A range ends at its last real start, so 7-21/4
// gives 7, 11, 15, 19 and reads "to 7:00 PM". Two blanks between fields are enough to leave the
// text untouched.
test.each([
  ['0 9 * * 1-5', 'weekdays at 9:00 AM'],
  [' 5 07 * * * ', 'every day at 7:05 AM'],
  ['30 4 * * 1-6', 'Mondays to Saturdays at 4:30 AM'],
  ['0 9 * * 4-2', '0 9 * * 4-2'],
  ['0 9,17 1,31 * *', 'the 1st and 31st of every month at 9:00 AM and 5:00 PM'],
  ['0 15 1 1 *', 'every year on January 1 at 3:00 PM'],
  ['30 8 L 3,6 *', 'the last day of March and June at 8:30 AM'],
  ['0 16 * 1 5', 'Fridays in January at 4:00 PM'],
  ['0 9 * * 1#1', 'the first Monday of every month at 9:00 AM'],
  ['0 9 * 1 1#1', 'the first Monday of January at 9:00 AM'],
  ['0 9 * * 1,4', 'Mondays and Thursdays at 9:00 AM'],
  ['*/30 8-18 * * 1-5', 'every 30 minutes from 8:00 AM to 6:30 PM on weekdays'],
  ['0 7-21/4 * * *', 'every 4 hours from 7:00 AM to 7:00 PM'],
  ['*/15 */4 * * *', '*/15 */4 * * *'],
  ['0 */4 * * *', 'every 4 hours'],
  ['0 0,12 * * 0', 'Sundays at 12:00 AM and 12:00 PM'],
  ['* * * * *', 'every minute'],
  ['0 9 1-5 * *', '0 9 1-5 * *'],
  ['5 4-6 * * *', 'every hour from 4:05 AM to 6:05 AM'],
  ['*/15 22,23,0,1,2,3,4,5,6 * * *', 'every 15 minutes from 10:00 PM to 6:45 AM'],
  ['0 20-23,0-6 * * *', 'every hour from 8:00 PM to 6:00 AM'],
  ['0,30 9-17 * * 1-5', 'every 30 minutes from 9:00 AM to 5:30 PM on weekdays'],
  ['30 */2 * * *', 'every 2 hours'],
  ['0 8,12,18 * * *', 'every day at 8:00 AM, 12:00 PM, and 6:00 PM'],
  ['0,20 9,17 * * *', '0,20 9,17 * * *'],
  ['0,x 9-17 * * *', '0,x 9-17 * * *'],
  ['0  9 * * 0', '0  9 * * 0'],
])('%j reads %j', (cron, words) => {
  expect(describeCron(cron)).toBe(words);
});

// These rows depend on the clock: the first date is far enough ahead to stay open, the second has
// passed and gets "now over". Both separators, T and a blank, are accepted.
test.each([
  ['2999-03-14T15:00', 'once on Thu, Mar 14, 2999 at 3:00 PM'],
  ['2020-02-03 08:30', 'once on Mon, Feb 3, 2020 at 8:30 AM, now over'],
])('%s, for work that is done once, reads %j', (time, words) => {
  expect(describeCron(time)).toBe(words);
});

// The count is minutes times hours within one day, whatever the weekdays: 5/20 runs on to 59 and
// gives 5, 25 and 45, so 3 starts in one hour.
test.each([
  ['2031-03-14T15:00', 1],
  ['*/15 * * * *', 96],
  ['0 8-18/2 * * 1-5', 6],
  ['0,30 9,17 * * *', 4],
  ['5/20 4 * * *', 3],
])('%s starts %d times a day', (cron, times) => {
  expect(startsADay(cron)).toBe(times);
});

// On the side `add` the line says off even for an enabled trigger. A missing `enabled` counts as
// off, and a schedule without an expression gives no line.
test.each<[Partial<TriggerConfig>, 'add' | 'share', string | null]>([
  [{ type: 'schedule', schedule: '0 8 * * 1' }, 'share', 'Schedule: Mondays at 8:00 AM, currently off'],
  [
    { type: 'schedule', schedule: '0 8 * * 0', timezone: 'UTC', enabled: true },
    'add',
    'Schedule: Sundays at 8:00 AM (UTC), off until you turn it on',
  ],
  [{ type: 'webhook', enabled: true }, 'share', 'Webhook trigger'],
  [{ type: 'schedule', enabled: true }, 'share', null],
])('a package tells of the trigger %j on the side %s', (trigger, side, line) => {
  expect(scheduleLine(describeWorkflow({ slug: 's', name: 'n', trigger }, []).schedule, side)).toBe(line);
});
