/*
 * Checks that matching ends within its limit, keeps no state between calls and repeats a try that
 * was cut short unfairly.
 */
import { Script } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { compilePattern, matchPattern } from './matchPattern.ts';

test('a pattern that never ends is stopped, and the next one works', () => {
  expect(matchPattern(/^(a+)+$/, `${'a'.repeat(60)}!`)).toBe('timed_out');
  // With `g`, `test()` would resume from `lastIndex`; the repeated calls would reveal that.
  const sent = /sent|delivered/gi;
  expect(matchPattern(sent, ['Drafted', 'It was SENT'], 60_000)).toBe('matched');
  expect(matchPattern(sent, 'Sent', 60_000)).toBe('matched');
  expect(matchPattern(sent, 'Drafted', 60_000)).toBe('unmatched');
  expect(compilePattern('C++ (')).toBeNull();
});

test('a pattern whose time ran out while the computer did other work is tried again', () => {
  // Only the first run throws, having used hardly any processor time, so `matchPattern` tries
  // again.
  vi.spyOn(Script.prototype, 'runInContext').mockImplementationOnce(() => {
    throw Object.assign(new Error('Script execution timed out'), { code: 'ERR_SCRIPT_EXECUTION_TIMEOUT' });
  });
  expect(matchPattern(/sent/, 'It was sent', 60_000)).toBe('matched');
});
