/*
 * Checks how the critique joins the plain report with a model's review, and when it does without
 * one. The contracts for checks and critic are replaced for each test, so the report is fixed and
 * the review answers as told, while usage and budget go through the real model code and a test
 * database.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  planCritic,
  playbookChecks,
  type PlanCritic,
  type PlaybookReport,
} from '#main/contracts/playbookChecks.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { recordGenerationUsage } from '#main/models/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { critiquePlaybook } from './critiquePlaybook.ts';

useTestDatabase();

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
const review = vi.fn<PlanCritic['review']>();

// The mock is shared, so its calls and answers are cleared first. Each provide() returns the
// function that undoes it, which runs when the test ends.
beforeEach(() => {
  review.mockReset();
  onTestFinished(provide(planCritic, { review }));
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
      // Puts the agent's skills into the answer, so that a test can see that they were passed on.
      resolveAvailableTools: (skills) => [`tools of ${skills?.join()}`],
    }),
  );
});

const usage = () => getDb().select().from(llmUsage).all();

it('adds what a model would change, and what that cost', async () => {
  review.mockResolvedValue({
    ran: true,
    model: 'claude-haiku-4-5',
    issues,
    inputTokens: 1_000_000,
    outputTokens: 0,
  });
  // Splits off the critique, so that the rest can be compared exactly with the report and its
  // suggestions.
  const { critique, ...rest } = await critiquePlaybook(input);
  expect(rest).toEqual({ ...report, suggestions: issues });
  expect(critique).toMatchObject({ ran: true, model: 'claude-haiku-4-5', issueCount: 1 });
  // The stored cost has to equal the reported one; the check of ran is what lets TypeScript reach
  // costUsd.
  expect(usage()).toMatchObject([{ usageType: 'plan_critique', cost: critique.ran && critique.costUsd }]);
  expect(review.mock.calls[0]?.[0].availableTools).toEqual(['tools of crm']);
});

it('answers the plain report when no model reads it', async () => {
  // No token counts come with this answer, and nothing is recorded for it.
  review.mockResolvedValue({ ran: false, skipped: 'parse-failed', model: 'm', issues: [] });
  const critique = { ran: false, skipped: 'parse-failed', model: 'm' };
  expect(await critiquePlaybook(input)).toEqual({ ...report, critique });

  // Nine million input tokens cost more than the budget of one dollar, so the next critique is
  // stopped before the review.
  upsertSetting('w', 'monthly_budget_usd', '1');
  recordGenerationUsage('w', 'claude-haiku-4-5', 9_000_000, 0, 'other');
  expect(await critiquePlaybook(input)).toEqual({ ...report, critique: { ran: false, skipped: 'budget' } });
  // One review, from the first critique, and one usage row, written by the line that used up the
  // budget: neither critique added any.
  expect([review.mock.calls.length, usage().length]).toEqual([1, 1]);
});
