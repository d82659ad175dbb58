/*
 * Checks how much of a text the budget grants and what it then counts as used.
 */
import { expect, test } from 'vitest';
import { ContextBudget } from './ContextBudget.ts';

const MARKER = '\n… (truncated for context budget)';

// With a cap of 12, the newline at 10 lies past the middle, 6, so the cut falls there.
test.each<[string, string, number, number, string, number]>([
  ['fits exactly', '12345', 5, 100, '12345', 5],
  ['is cut at the last line', 'first line\nsecond', 12, 100, `first line${MARKER}`, 10 + MARKER.length],
  // A newline at exactly half of the room is too early.
  ['has its line too early', 'ab\ncdef', 4, 100, `ab\nc${MARKER}`, 4 + MARKER.length],
  ['has no lines', '1234567890', 4, 100, `1234${MARKER}`, 4 + MARKER.length],
  ['finds nothing left', 'text', 10, 0, '', 0],
])('a text that %s', (_, content, cap, total, granted, used) => {
  const budget = new ContextBudget(total);
  expect(budget.fit(content, cap)).toBe(granted);
  expect(budget.used).toBe(used);
});

test('a prompt is over its budget by one marker at most', () => {
  const budget = new ContextBudget(10);
  // Ten characters are granted and the marker comes on top, so used passes the total while
  // remaining stops at 0.
  budget.fit('x'.repeat(20), 100);
  expect(budget.remaining).toBe(0);
  expect(budget.fit('more', 100)).toBe('');
  expect(budget.used).toBe(10 + MARKER.length);
});
