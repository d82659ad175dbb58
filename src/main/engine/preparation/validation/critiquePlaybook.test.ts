import { expect, it, onTestFinished } from 'vitest';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { recordGenerationUsage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { critiquePlaybook } from './critiquePlaybook.ts';
import { validatePlaybook } from './validatePlaybook.ts';

useTestDatabase();
const { models } = useModelStandIns();

const playbook = {
  name: 'P',
  description: '',
  instructions: '',
  steps: [],
  inputs: [],
  trigger: null,
  guardrails: [],
};
/**
 * The default assistant is resolved without an agent row, so the draft has an agent although the
 * database is empty.
 */
const input = { workspaceId: 'w', draft: { ...playbook, defaultAgentId: DEFAULT_ASSISTANT_AGENT_ID } };
const issues = [{ code: 'semantic-other', severity: 'suggestion' as const, message: 'Say which week' }];

const report = () => validatePlaybook(input);

const usage = () => getDb().select().from(llmUsage).all();

it('adds what a model would change, and what that cost', async () => {
  toolRegistry.register({ name: 'save_file', description: '', inputSchema: {}, execute: async () => null });
  onTestFinished(() => void toolRegistry.unregister('save_file'));
  models.reply(JSON.stringify({ issues }));
  const { critique, ...rest } = await critiquePlaybook(input);
  expect(rest).toMatchObject({ ...report(), suggestions: issues });
  expect(critique).toMatchObject({ ran: true, issueCount: 1 });
  expect(usage()).toMatchObject([{ usageType: 'plan_critique' }]);
  // NaN is close to no number, so the check fails if the critique did not run.
  expect(usage()[0]?.cost).toBeCloseTo(critique.ran ? critique.costUsd : NaN, 8);
  // The registered tool has to reach the prompt, which shows that the available tools are passed
  // on.
  expect(JSON.stringify(models.requests)).toContain('- save_file');
});

it('answers the plain report when no model reads it', async () => {
  // Two replies are queued because an answer that can't be parsed is asked for a second time
  // before the critic gives up.
  models.reply('Looks fine.');
  models.reply('It really does.');
  const critique = { ran: false, skipped: 'parse-failed', model: expect.any(String) };
  expect(await critiquePlaybook(input)).toEqual({ ...report(), critique });

  upsertSetting('w', 'monthly_budget_usd', '1');
  recordGenerationUsage('w', 'claude-haiku-4-5', 9_000_000, 0, 'other');
  expect(await critiquePlaybook(input)).toEqual({ ...report(), critique: { ran: false, skipped: 'budget' } });
  // The failed critique made two requests and two usage rows; the row recorded by hand is the
  // third. The critique over budget added neither.
  expect([models.requests.length, usage().length]).toEqual([2, 3]);
});
