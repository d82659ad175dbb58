import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { playbookChecks, type PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { recordGenerationUsage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { critiquePlaybook } from './critiquePlaybook.ts';

useTestDatabase();
const { models } = useModelStandIns();

const report: PlaybookReport = {
  ok: false,
  errors: [{ code: 'agent-not-found', severity: 'error', message: 'Gone' }],
  warnings: [],
  info: [],
  agent: null,
  toolAudit: { resolved: [] },
  connectionHealth: { connections: [] },
};
const playbook = {
  name: 'P',
  description: '',
  instructions: '',
  steps: [],
  inputs: [],
  trigger: null,
  guardrails: [],
};
const input = { workspaceId: 'w', draft: playbook };
const issues = [{ code: 'semantic-other', severity: 'suggestion' as const, message: 'Say which week' }];

beforeEach(() => {
  onTestFinished(
    provide(playbookChecks, {
      validatePlaybook: () => report,
      resolvePlaybookShape: () => playbook,
      resolvePlaybookAgent: () => ({
        id: 'a',
        name: 'A',
        role: '',
        writingStyle: '',
        enabledSkills: ['crm'],
      }),
      resolveAvailableTools: (skills) => [`tools of ${skills?.join()}`],
    }),
  );
});

const usage = () => getDb().select().from(llmUsage).all();

it('adds what a model would change, and what that cost', async () => {
  models.reply(JSON.stringify({ issues }));
  const { critique, ...rest } = await critiquePlaybook(input);
  expect(rest).toMatchObject({ ...report, suggestions: issues });
  expect(critique).toMatchObject({ ran: true, issueCount: 1 });
  expect(usage()).toMatchObject([{ usageType: 'plan_critique' }]);
  expect(usage()[0]?.cost).toBeCloseTo(critique.ran ? critique.costUsd : NaN, 8);
  expect(JSON.stringify(models.requests)).toContain('- tools of crm');
});

it('answers the plain report when no model reads it', async () => {
  models.reply('Looks fine.');
  models.reply('It really does.');
  const critique = { ran: false, skipped: 'parse-failed', model: expect.any(String) };
  expect(await critiquePlaybook(input)).toEqual({ ...report, critique });

  upsertSetting('w', 'monthly_budget_usd', '1');
  recordGenerationUsage('w', 'claude-haiku-4-5', 9_000_000, 0, 'other');
  expect(await critiquePlaybook(input)).toEqual({ ...report, critique: { ran: false, skipped: 'budget' } });
  expect([models.requests.length, usage().length]).toEqual([2, 3]);
});
