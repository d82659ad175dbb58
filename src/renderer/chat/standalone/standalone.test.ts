import { expect, it } from 'vitest';
import { bucketSessions, formatRelative } from './bucketSessions.ts';
import { greetingFor } from './greetingFor.ts';

const now = new Date(2026, 2, 10, 12);
const at = (...time: [number, number, number, number, number]) => new Date(...time).toISOString();

it('sorts chats by the day on which something last happened', () => {
  const sessions = [
    at(2027, 0, 1, 0, 0),
    at(2026, 2, 10, 0, 0),
    at(2026, 2, 9, 23, 59),
    at(2026, 2, 4, 0, 0),
    at(2026, 2, 3, 23, 59),
    'unknown',
    '',
  ].map((updatedAt) => ({ updatedAt }));
  expect(bucketSessions(sessions, now).map(({ label, sessions: { length } }) => [label, length])).toEqual([
    ['Today', 2],
    ['Yesterday', 1],
    ['This week', 1],
    ['Older', 3],
  ]);
  expect(bucketSessions([], now)).toEqual([]);
});

it.each([
  [-60, 'now'],
  [59, 'now'],
  [61 * 60, '1h'],
  [59 * 60, '59m'],
  [6 * 86_400, '6d'],
  [34 * 86_400, '4w'],
])('%i seconds ago reads "%s"', (seconds, text) => {
  expect(formatRelative(new Date(now.getTime() - seconds * 1000).toISOString(), now.getTime())).toBe(text);
});

it('gives the date of what is older, and nothing for no time', () => {
  const old = new Date(now.getTime() - 35 * 86_400_000);
  expect(formatRelative(old.toISOString(), now.getTime())).toMatch(/\d/);
  expect([formatRelative(null), formatRelative('soon')]).toEqual(['', '']);
});

it('greets in the same words all morning, and in others the next day', () => {
  const morning = (day: number, hour: number) => greetingFor(new Date(2026, 0, day, hour));
  expect([morning(1, 0), morning(1, 11), morning(2, 9), morning(3, 9)]).toEqual([
    'Morning.',
    'Morning.',
    'Rise and build.',
    'Good morning.',
  ]);
  expect([morning(1, 12), morning(1, 17)]).toEqual(['Afternoon.', 'Evening.']);
});
