/*
 * Checks helpers that turn values into what the window shows: class names, ages, dates and faces.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { AVATAR_PALETTES } from '#shared/avatars.ts';
import { cn } from './cn.ts';
import { dayAndTime } from './dateAndTime.ts';
import { drawFace } from './drawFace.ts';
import { formatTimeAgo } from './formatTimeAgo.ts';

test('a size and a colour stay side by side, and the later size wins', () => {
  // Both text-ui and text-small are sizes, while text-ink shares only their prefix. The entry with
  // false adds nothing.
  expect(cn('text-ui text-ink', 'text-small', 'rounded-2', { hidden: false }, 'rounded-3')).toBe(
    'text-ink text-small rounded-3',
  );
});

// Units are cut, not rounded: 47 hours are 1d. A time ahead of now counts as just now.
test.each([
  [-60, 'just now'],
  [59, 'just now'],
  [60, '1m ago'],
  [59 * 60 + 59, '59m ago'],
  [61 * 60, '1h ago'],
  [47 * 3600, '1d ago'],
])('%i seconds ago is "%s"', (seconds, text) => {
  const now = Date.UTC(2026, 0, 10);
  expect(formatTimeAgo(new Date(now - seconds * 1000).toISOString(), now)).toBe(text);
});

test('a coming day has its year only where it would be taken for a nearer one', () => {
  // Months count from 0, so today is 28 December 2026: 31 December 2027 without its year would
  // look three days away.
  vi.useFakeTimers({ now: new Date(2026, 11, 28) });
  onTestFinished(() => void vi.useRealTimers());
  expect(dayAndTime(new Date(2027, 0, 4, 8))).not.toContain('2027');
  expect(dayAndTime(new Date(2027, 11, 31, 8))).toContain('2027');
});

test('a name always has the same face, in two different colours', () => {
  const { colors } = AVATAR_PALETTES[0];
  const names = ['Odile', 'Suri', 'Bram', 'Teo', '', 'Zoë', '陈'];
  for (const name of names) {
    const face = drawFace(name, colors);
    expect(drawFace(name, colors)).toEqual(face);
    expect(face.skin).not.toBe(face.ground);
  }
  // A Set compares objects by identity, so the faces go in as JSON text.
  expect(new Set(names.map((name) => JSON.stringify(drawFace(name, colors)))).size).toBe(names.length);
});
