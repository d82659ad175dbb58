/*
 * Checks when escalations of a step should stop and how their history reads to the planner. Each
 * case writes a log from a short string of words into a test database, through the same functions
 * that the application uses. Only the clock is faked, so order and time stamps can be foretold.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { authoringCompileSessions, getDb, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { recordAttemptRow } from './compileSessions.ts';
import {
  appendEscalation,
  appendPlannerResponse,
  appendResolution,
  convergenceState,
  readForStep,
  renderHistorySlice,
} from './escalationLog.ts';

useTestDatabase();
afterEach(() => void vi.useRealTimers());

/** A word for each row: a failure class, "-" for none, or "resolved". */
function logOf(words: string, costUsd = 0) {
  // Only `Date` is replaced, so real timers still run. The first word is written at 08:00:01 and
  // each further one a second later, which puts every escalation clearly before or after a
  // resolution.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-05T08:00:00Z') });
  const key = { authoringSessionId: sessionWith(['a']).id, stepId: 'a' };
  const [now, id] = [timestamp(), 'build'];
  const build = { ...key, id, workspaceId: 'default', budgetMaxUsd: 5, wallClockMaxMs: 1 };
  getDb()
    .insert(authoringCompileSessions)
    .values({ ...build, state: 'failed', createdAt: now, wallClockStartedAt: now })
    .run();
  // The cost is read from attempts by way of their build, so both rows are needed.
  recordAttemptRow({ compileSessionId: id, stepId: 'a', attemptNumber: 1, status: 'failed', costUsd });
  for (const word of words.split(' ')) {
    vi.advanceTimersByTime(1000);
    const failureClass = word === '-' ? null : word;
    if (word === 'resolved') appendResolution({ ...key, reason: 'user_keep_trying' });
    else
      appendEscalation({
        ...key,
        failureClass,
        observation: 'Seen.',
        recommendedChange: failureClass && 'Do.',
      });
  }
  return key;
}

test.each([
  ['x y', 0, null],
  ['- -', 0, null],
  ['x x', 0, 'repeated_failure_class'],
  ['x x', 2, 'max_cost'],
  ['x y x', 2, 'max_escalations'],
  ['x x x resolved x', 0, null],
  ['x resolved', 2, 'max_cost'],
])('escalations "%s" at $%d stop for %s', (words, costUsd, reason) => {
  expect(convergenceState(logOf(words, costUsd).authoringSessionId, 'a').reason).toBe(reason);
});

test('the planner reads the newest rows, oldest first', () => {
  // Five rows exist and four are read, so "old" drops out. The resolution takes one of the four
  // places but prints nothing. The planner's answer shares its second with "-", so insertion order
  // decides.
  const key = logOf('old x resolved -');
  appendPlannerResponse({ ...key, plannerAction: { summary: 'Changed.' } });
  expect(renderHistorySlice(readForStep(key.authoringSessionId, 'a', 4)).split('\n')).toEqual([
    '- 08:00:02 compile-agent escalated (x) [outcome: re_escalated]: Seen.',
    '    Recommended: Do.',
    '- 08:00:04 compile-agent escalated: Seen.',
    '- 08:00:04 planner responded [unknown]: Changed.',
  ]);
});
