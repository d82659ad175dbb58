/*
 * Pins moves that the two transition tables must leave out, so that widening a table by mistake
 * fails here.
 */
import { expect, test } from 'vitest';
import { SESSION_TRANSITIONS, STEP_TRANSITIONS } from './authoringState.ts';

test('a finished session stays finished, and a promotion cannot fall back into drafting', () => {
  expect(SESSION_TRANSITIONS.promoted).toEqual([]);
  expect(SESSION_TRANSITIONS.abandoned).toEqual([]);
  expect(SESSION_TRANSITIONS.promoting).not.toContain('drafting');
  expect(SESSION_TRANSITIONS.ready).not.toContain('awaiting_repair');
});

test('a step is tested once at a time, and a removed one comes back untested', () => {
  expect(STEP_TRANSITIONS.testing).not.toContain('testing');
  expect(STEP_TRANSITIONS.testing).not.toContain('demoted');
  // A blocked step has to go through `testing` or `failed` first; a direct way to `validated`
  // would skip that.
  expect(STEP_TRANSITIONS.blocked).not.toContain('validated');
  expect(STEP_TRANSITIONS.demoted).toEqual(['proposed']);
});
