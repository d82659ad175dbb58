import { expect, test, vi } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { savedAnswers, useTestRuntime, useTool } from '../runtime.fixture.ts';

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
  useTool({ name: 'break', execute: async () => ({ error: 'broken' }) });
  useTool({
    name: 'report',
    execute: async () => ({ recorded: true }),
    endsTurn: (words, { input }) => (typeof input.summary === 'string' ? words || input.summary : undefined),
  });
  const before = models.requests.length;
  for (const answer of answers) models.reply(...answer);
  await t.ask('How do the orders stand?');
  expect(savedAnswers().at(-1)?.content).toBe(read);
  expect(models.requests.length - before).toBe(answers.length);
  expect(t.of('text_segment').filter(({ content }) => content === read)).toHaveLength(1);
});

test('a run that has spent its limit still says how far it came', async () => {
  const look = vi.fn(async () => 'seen');
  useTool({ name: 'look', execute: look });
  models.reply({ calls: [LOOK] });
  models.reply('3 of 25 are written to.');
  await t.ask('Write to all', { runBudget: { limitUsd: 1, spentUsd: () => 1 } });
  expect(savedAnswers().at(-1)?.content).toBe('3 of 25 are written to.');
  expect(look).not.toHaveBeenCalled();
});
