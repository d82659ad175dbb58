/*
 * Pins down, in tables of phrase and result, how typed times and repeated schedules are read,
 * including phrases that must give nothing.
 */
import { expect, test } from 'vitest';
import { parseCadence, parseTimeOfDay } from './parseCadence.ts';

test.each([
  ['7', '7:00'],
  [' 7:30 PM ', '19:30'],
  ['12am', '0:00'],
  ['12pm', '12:00'],
  ['7 a.m.', '7:00'],
  ['9.5', '9:05'],
  ['13pm', '13:00'],
  ['25', null],
  ['9:75', null],
  ['123', null],
  ['noon', null],
  ['', null],
])('%j is %s', (text, expected) => {
  const time = parseTimeOfDay(text);
  // A null passes through the && unchanged, so rejected texts compare with null. Minutes are
  // padded: "9.5" gives hour 9 and minute 5, shown as 9:05.
  expect(time && `${time.hour}:${String(time.minute).padStart(2, '0')}`).toBe(expected);
});

// "Every evening at 7" becomes 19, near the usual 18, but "every night at 2" stays 2, since 14 is
// too far from 21. An unreadable time falls back to the usual hour, as with "noon" and 9. A
// counted interval wins over "every day" even when it comes later in the text.
test.each([
  ['Send me a digest every weekday at 8am', '0 8 * * 1-5'],
  ['every weekday at 8am a digest', '0 8 * * 1-5'],
  ['every day at 7 a.m. sort my inbox', '0 7 * * *'],
  ['every day at 7 p.m.', '0 19 * * *'],
  ['every day at 8 a summary of the news', '0 8 * * *'],
  ['every monday at 8:30am', '30 8 * * 1'],
  ['every friday at 5pm, and tell Ada', '0 17 * * 5'],
  ['every Tues', '0 9 * * 2'],
  ['every sunday at 12am', '0 0 * * 0'],
  ['every evening', '0 18 * * *'],
  ['every evening at 7:15 pm', '15 19 * * *'],
  ['every evening at 7', '0 19 * * *'],
  ['every night at 2', '0 2 * * *'],
  ['every day at noon', '0 9 * * *'],
  ['every day at 25:00', '0 9 * * *'],
  ['every day at 100 shops', '0 9 * * *'],
  ['every 15 minutes', '*/15 * * * *'],
  ['every 2 hrs', '0 */2 * * *'],
  ['every day at 9 and every 2 hours', '0 */2 * * *'],
  ['every hour at 15', '0 * * * *'],
  // Uneven: cron would begin anew at each full hour or midnight.
  ['every 45 minutes', null],
  ['every 7 hours', null],
  ['every 90 min, every day', null],
  ['every 0 minutes', null],
  ['every 24 hours', null],
  ['everyday', null],
  ['every thur', null],
  ['write to every customer', null],
])('%j comes round at %s', (text, cron) => {
  // Null stands both for no match and for an interval that cron cannot repeat evenly.
  expect(parseCadence(text)?.cron ?? null).toBe(cron);
});

test('a cadence is put in words', () => {
  expect(parseCadence('every weekday at 8am')?.humanLabel).toBe('At 08:00 AM, Monday through Friday');
});
