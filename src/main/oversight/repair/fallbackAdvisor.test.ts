/*
 * Checks the advisor from both ends: what goes into the prompt and what is taken from the answer.
 * The tests with a model line up a reply, `ask` makes the call for one fixed dead end, and
 * `models.requests` then shows what was sent. Answers are also read directly, without a call.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { parseAdvisorOutput, suggestFallback } from './fallbackAdvisor.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

/**
 * Without the failed tool_0, 31 tools are left and 30 are listed, so tool_30 is the last that the
 * model sees and tool_31 is cut off.
 */
const availableTools = Array.from({ length: 32 }, (_, n) => ({
  name: `tool_${n}`,
  description: 'x'.repeat(200),
}));
const ask = () =>
  suggestFallback({
    workspaceId: 'w',
    stepGoal: 'Find bids',
    failedTool: 'tool_0',
    errorMessage: 'down',
    toolsTriedThisStep: [],
    availableTools,
    reason: 'repair_bail',
  });

test.each([
  ['tool_30', 'browser', { suggestedTool: 'tool_30', suggestedActivation: 'browser' }],
  ['tool_0', 'magic', {}],
  ['tool_31', null, {}],
])('of %s and %s only what was listed is passed on', async (suggestedTool, suggestedActivation, kept) => {
  models.reply(JSON.stringify({ recommendation: 'Go on.', suggestedTool, suggestedActivation }));
  expect(await ask()).toEqual({ recommendation: 'Go on.', ...kept });
  // Of the 200 characters, 139 and an ellipsis are left, which makes the limit of 140.
  expect(models.requests[0]?.prompt).toContain(`- tool_1: ${'x'.repeat(139)}…\n`);
  expect(models.requests[0]?.prompt).toContain('- browser (Browser): Web fetching');
});

test.each([
  ['Use {this}:\n```JSON\n{"recommendation":" Wait. "}\n```', 'Wait.'],
  ['Well: {"recommendation":"Wait."} Good luck!', 'Wait.'],
  ['Just wait.', 'Just wait.'],
  [' ', 'No advisor recommendation was returned.'],
])('the answer %j is read as "%s"', (answer, recommendation) => {
  expect(parseAdvisorOutput(answer, [], [])).toEqual({ recommendation });
});

test('a call is counted, and none is made without a model or without budget', async () => {
  models.reply('Wait.', { usage: { inputTokens: 1000, outputTokens: 100 } });
  await ask();
  expect(getDb().select().from(llmUsage).all()).toMatchObject([{ inputTokens: 1000 }]);
  const { keys } = credentials;
  credentials.keys = {};
  expect(await ask()).toBeNull();
  credentials.keys = keys;
  // The usage of the first call has already cost more than this, so the budget is spent before the
  // next one.
  upsertSetting('w', 'monthly_budget_usd', '0.000001');
  expect(await ask()).toBeNull();
  expect(models.requests).toHaveLength(1);
});

test('a call that takes too long is ended', async () => {
  const limit = new AbortController();
  // Puts the signal of the time limit in the test's hands, so that it need not wait for the 12
  // seconds.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  onTestFinished(() => timeout.mockRestore());
  // This reply never comes, so only the limit can end the call.
  models.reply({ pause: new Promise<void>(() => {}) });
  const advice = ask();
  await vi.waitFor(() => expect(models.requests).toHaveLength(1), 20_000);
  limit.abort();
  expect(await advice).toBeNull();
  await vi.waitFor(() => expect(models.requests[0]?.abandoned).toBe(true), 20_000);
});
