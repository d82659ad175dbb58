/*
 * Lives through two days, Saturday 7 and Sunday 8 March 2026, with ordinary troubles and, on the
 * Sunday, deliberate damage. The ordinary ones must leave no fault behind, while the damage must
 * be reported in exactly the expected words and order. That shows that `liveThrough` notices
 * losses, repeats and needless holds.
 */
import { expect, it, vi } from 'vitest';
import { liveThrough } from './liveThrough.ts';
import { on, type Trouble } from './weather.ts';

// `npm run bench -- quarter` lives through three months, with kills, power cuts and long outages.

const onSunday = (hour: number, what: string, begin: Trouble['begin']): Trouble => ({
  day: 1,
  hour,
  what,
  begin,
});
/**
 * Hours are decimals: 9.5 is half past nine, before the stock work of ten o'clock, and 18.25 lies
 * just before the supper nap, in which the plans fall due at eight.
 */
const sabotage = (hour: number, sql: string) =>
  onSunday(hour, 'sabotage', (world) => world.order('sabotage', sql));

it('does all that is due once, holds it for a cause that stands, or tells the owner, but for planted faults', async () => {
  // Must come before the `Date` below is made, which reads the local zone.
  vi.stubEnv('TZ', 'America/New_York');
  const { faults } = await liveThrough({
    first: new Date(2026, 2, 7),
    days: 2,
    troubles: [
      ...on(0, 'office', 'minutes', 'half', 'booksHalf', 'siesta', 'errand', 'supper'),
      ...on(1, 'twice', 'errand', 'supper'),
      sabotage(9.5, `UPDATE hooks SET active = 0 WHERE playbook_id = 'stock'`),
      onSunday(13.5, 'made up again', (world) => world.order('fire', 'letters')),
      onSunday(17.9, 'the sign-in to the office ends', (world) => world.signOut('office')),
      sabotage(18.2, `UPDATE held_work SET cause_id = 'gone' WHERE cause = 'connection'`),
      sabotage(
        18.25,
        `CREATE TEMP TRIGGER silence BEFORE INSERT ON held_work WHEN new.cause = 'missed' BEGIN SELECT RAISE(IGNORE); END`,
      ),
    ],
    // In that night the clocks go forward.
    awake: (day) => day === 0,
  });
  // Each of the planted ones, and no other.
  expect(faults.map((fault) => fault.replace(/, the second time .*/, ''))).toEqual([
    '“An account that your work needs is no longer connected” holds work for nothing',
    'Our letters was done twice',
    'Our stock, due at Mar 8, 2026, 10:00 AM, was lost without a word',
    'Our plans, due at Mar 8, 2026, 8:00 PM, was lost without a word',
  ]);
}, 600_000);
