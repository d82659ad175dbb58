import { expect, test, vi } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { expectOneEnd, savedAnswers, useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const REPORT = { name: 'report', input: { summary: 'Two orders are late.' } };
const LOOK = { name: 'look', input: {} };
const BREAK = { name: 'break', input: {} };

// What the model answers, one after the other, and what the owner reads in the end.
test.each<[string, Part[][], string]>([
  ['with words beside the call', [['Here it is.', { calls: [REPORT] }]], 'Here it is.'],
  ['without any', [[{ calls: [REPORT] }]], 'Two orders are late.'],
  ['after other work of the same answer', [[{ calls: [LOOK, REPORT] }]], 'Two orders are late.'],
  ['not when more work follows', [['First this.', { calls: [REPORT, LOOK] }], ['Done.']], 'Done.'],
  ['not when a call has failed', [['All done.', { calls: [BREAK, REPORT] }], ['Not quite.']], 'Not quite.'],
  ['not when more is to do', [['So far.', { calls: [{ ...REPORT, input: {} }] }], ['Late.']], 'Late.'],
])('a call that reports the end of the work ends the turn: %s', async (_case, answers, read) => {
  useTool({ name: 'look', execute: async () => 'seen' });
  // An `error` in the output makes the call count as failed, so `endsTurn` is not asked even
  // though the report after it succeeds.
  useTool({ name: 'break', execute: async () => ({ error: 'broken' }) });
  useTool({
    name: 'report',
    execute: async () => ({ recorded: true }),
    // Words beside the call win over the summary. An input without a summary gives undefined,
    // which sends the model on: that is how the last case gets to "Late."
    endsTurn: (words, { input }) => (typeof input.summary === 'string' ? words || input.summary : undefined),
  });
  const before = models.requests.length;
  for (const answer of answers) models.reply(...answer);
  await t.ask('How do the orders stand?');
  expect(savedAnswers().at(-1)?.content).toBe(read);
  // A turn that a call has ended must not ask the model again: one answer, one request.
  expect(models.requests.length - before).toBe(answers.length);
  expect(t.of('text_segment').filter(({ content }) => content === read)).toHaveLength(1);
});

test('a run that has spent its limit still says how far it came', async () => {
  const look = vi.fn(async () => 'seen');
  useTool({ name: 'look', execute: look });
  models.reply({ calls: [LOOK] });
  models.reply('3 of 25 are written to.');
  // Spent equals limit, and that already counts as over. The call to `look` is therefore dropped,
  // and one more request fetches the second reply.
  await t.ask('Write to all', { runBudget: { limitUsd: 1, spentUsd: () => 1 } });
  expect(savedAnswers().at(-1)?.content).toBe('3 of 25 are written to.');
  expect(look).not.toHaveBeenCalled();
});

// Whatever a model answers, the owner gets an end of it, and the window no call that runs for ever.
test.each<[string, Part[][], string]>([
  [
    'a tool that does not exist',
    [[{ calls: [{ name: 'fly', input: {} }] }], ['I cannot fly.']],
    'I cannot fly.',
  ],
  [
    'a connection that is gone',
    [[{ calls: [{ name: 'mcp_gone_send', input: {} }] }], ['It is gone.']],
    'It is gone.',
  ],
  ['no tool at all', [[{ calls: [{ name: '', input: {} }] }], ['Nothing to do.']], 'Nothing to do.'],
  ['an entry that no model may name', [[{ calls: [{ name: '__mcp_dispatch', input: {} }] }], ['No.']], 'No.'],
  ['arguments of another tool', [[{ calls: [{ ...LOOK, input: { wings: [2] } }] }], ['Seen.']], 'Seen.'],
  ['half of the arguments', [[{ calls: [{ ...LOOK, argumentText: '{"at": "t' }] }], ['Seen.']], 'Seen.'],
  ['a call after its answer', [['All is well.', { calls: [LOOK] }], ['Still well.']], 'Still well.'],
  ['nothing, and then something', [[], ['Here I am.']], 'Here I am.'],
  ['nothing, again and again', [[], [], [], [], []], 'The AI model gave no answer'],
  ['nothing but calls to the end', Array.from({ length: 3 }, () => [{ calls: [LOOK] }]), 'Enough.'],
])('a turn ends when the model answers with %s', async (_case, answers, read) => {
  useTool({ name: 'look', execute: async () => 'seen' });
  for (const answer of answers) models.reply(...answer);
  // Two rounds of calls are run. The third answer meets the limit, so a fourth request follows and
  // needs a reply of its own.
  if (read === 'Enough.') models.reply(read);
  // Empty answers do not count as rounds: the first and four follow-ups make the five of that
  // case.
  await t.ask('How is it?', { maxToolIterations: 2 });
  expect(savedAnswers().at(-1)?.content).toContain(read);
  const ended = t.of('tool_result').map(({ id }) => id);
  // Calls that are refused or unknown need a result with their id too.
  expect(t.of('tool_call').map(({ id }) => id)).toEqual(ended);
  expectOneEnd(t.events);
});
