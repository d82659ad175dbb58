import { expect, test } from 'vitest';
import { compilePattern, matchPattern } from './matchPattern.ts';

test('a pattern that never ends is stopped, and the next one works', () => {
  expect(matchPattern(/^(a+)+$/, `${'a'.repeat(60)}!`)).toBe('timed_out');
  const sent = /sent|delivered/gi;
  expect(matchPattern(sent, ['Drafted', 'It was SENT'], 60_000)).toBe('matched');
  expect(matchPattern(sent, 'Sent', 60_000)).toBe('matched');
  expect(matchPattern(sent, 'Drafted', 60_000)).toBe('unmatched');
  expect(compilePattern('C++ (')).toBeNull();
});
