/*
 * Checks which questions of a compile result reach the owner. Raw results, some with malformed
 * entries, go in; the planner's questions must be left out, and a notice takes their place when
 * the owner would otherwise see nothing.
 */
import { expect, test } from 'vitest';
import { COMPILE_BLOCKED_QUESTION_ID, selectDisplayCompileQuestions } from './compileQuestion.ts';

const planner = (id: string) => ({ id, prompt: 'Which tool?', audience: 'planner' });
const owner = { id: 'tool_health', prompt: 'Reconnect the mailbox?' };

test('the owner sees their own questions; malformed entries are passed over', () => {
  const questions = [planner('a'), null, { prompt: 'no id' }, owner];
  expect(selectDisplayCompileQuestions({ status: 'needs_input', questions })).toEqual([owner]);
});

test.each([
  [[], 'not clear what is missing'],
  [[planner('a'), 'noise'], 'Tell the planner'],
])('a compile that waits with nothing to ask the owner still says so: %j', (questions, words) => {
  expect(selectDisplayCompileQuestions({ status: 'needs_input', questions })).toEqual([
    { id: COMPILE_BLOCKED_QUESTION_ID, audience: 'user', prompt: expect.stringContaining(words) },
  ]);
  // With the same questions but another status the list stays empty: the notice depends on
  // `needs_input`.
  expect(selectDisplayCompileQuestions({ status: 'compiled', questions })).toEqual([]);
});

test.each([[undefined], [null], ['needs_input']])('no result (%j) has no questions', (result) => {
  expect(selectDisplayCompileQuestions(result)).toEqual([]);
});
