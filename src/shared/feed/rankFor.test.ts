/*
 * Pins one rank for each branch of `rankFor`, with the clock at zero so that deadlines are plain
 * hours from it.
 */
import { expect, it } from 'vitest';
import { rankFor } from './rankFor.ts';

const DAY = 86_400_000;
const inHours = (hours: number) => new Date(hours * 3_600_000).toISOString();

// 'soon' is no readable date, so the third case ranks as blocking: 2000 + 300 - 3.
it.each([
  [{ deadline: inHours(-2), priority: 'high', ageMs: 2 * DAY }, -2],
  [{ deadline: inHours(47.5), ageMs: 9 * DAY }, 1347],
  [{ deadline: 'soon', blocking: true, ageMs: 3 * DAY }, 2297],
  [{ priority: 'low', ageMs: 500 * DAY }, 3400],
] as const)('ranks %o at %i', (waiting, rank) => expect(rankFor(waiting, 0)).toBe(rank));
