/*
 * Runs both reviews of the critic against a test database and scripted model answers. The first
 * test checks what survives of a model's playbook issues when they name things that do not exist.
 * The second takes one plan through a good answer, an unreadable answer and an exhausted budget,
 * in that order, because usage and request counts build up along the way.
 */
import { expect, test } from 'vitest';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { recordGenerationUsage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { PlaybookStepSchema } from '#shared/schemas/playbookStep.ts';
import { SemanticPlanSchema } from '#shared/schemas/semanticPlan.ts';
import { folderSummaryProposal } from '#tests/support/standIns/offline/planner.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { planCritic } from './planCritic.ts';

useTestDatabase();
const { models } = useModelStandIns();

const workspaceId = 'default';

test('a playbook keeps every issue, but no target or fix that the model made up', async () => {
  // Each row holds what the model adds to a plain issue and whether that addition should survive.
  // `s9` and `teleport` exist nowhere in the playbook. The fifth row shows that one unknown id
  // among several is enough to lose the whole patch.
  const cases = [
    [{ target: { type: 'step', stepId: 's1' } }, true],
    [{ target: { type: 'step', stepId: 's9' } }, false],
    [{ target: { type: 'tool', name: 'teleport' } }, false],
    [{ proposedPatch: { kind: 'modify_step', stepId: 's1', changes: { dependsOn: ['s2'] } } }, true],
    [{ proposedPatch: { kind: 'modify_step', stepId: 's1', changes: { dependsOn: ['s2', 's9'] } } }, false],
    [
      {
        proposedPatch: {
          kind: 'insert_step',
          position: { relativeTo: 'after', stepId: 's9' },
          step: { name: 'N' },
        },
      },
      false,
    ],
  ] as const;
  const issue = { severity: 'warning', code: 'semantic-other', message: 'Look' };
  models.reply(JSON.stringify({ issues: cases.map(([extra]) => ({ ...issue, ...extra })) }));
  // `s1` depends on the missing `s0` and sends without acceptance criteria, which yields the two
  // findings expected at the end. `s2` also has the action type `send`, but as an approval step it
  // yields none.
  const steps = [
    { id: 's1', name: 'Mail', type: 'action', actionType: 'send', dependsOn: ['s0'] },
    { id: 's2', name: 'Ask', type: 'approval', actionType: 'send' },
  ].map((step) => PlaybookStepSchema.parse(step));
  const playbook = {
    name: '',
    description: '',
    instructions: null,
    steps,
    inputs: [],
    trigger: null,
    guardrails: [],
  };
  const { issues } = await planCritic.review({ workspaceId, playbook, agent: null, availableTools: [] });
  // Spreading `false` adds nothing, so a rejected row must come back as the bare issue, still
  // marked with its origin.
  expect(issues.slice(0, cases.length)).toEqual(
    cases.map(([extra, isKept]) => ({ ...issue, origin: 'llm', ...(isKept && extra) })),
  );
  expect(issues.slice(cases.length).map(({ message }) => message)).toEqual([
    expect.stringContaining('"Mail" lists dependsOn: "s0"'),
    expect.stringContaining('"Mail" is a non-trivial send action'),
  ]);
});

test("a plan's own findings come first, outlast a bad answer, and cost nothing over the budget", async () => {
  const proposal = folderSummaryProposal('.');
  // `find` names neither of the two sources and has a web address in a search goal, which gives
  // two findings. `read` refers to a connection's tool, so its goal without a URL is accepted.
  // `keep` stages records while no entity is declared, which gives the third.
  const operations = [
    { id: 'find', type: 'search_records', title: 'Find', goal: 'Search www.bids.test' },
    { id: 'read', type: 'fetch_records', title: 'Read', goal: 'All open invoices', sourceRefs: ['books'] },
    { id: 'keep', type: 'stage_records', title: 'Keep', goal: 'Keep them' },
  ];
  const plan = SemanticPlanSchema.parse({ ...proposal.semanticPlan, operations });
  const requirements = AuthoringRequirementsSchema.parse({
    ...proposal.requirements,
    cadence: { kind: 'manual' },
    entity: undefined,
    sources: [
      { id: 'web', kind: 'web_source', label: 'Web' },
      { id: 'books', kind: 'mcp_tool', label: 'Books', toolName: 'search_invoices' },
    ],
  });
  // Flattens a result into whether it ran, why it was skipped, and the issue codes in order.
  const review = async () => {
    const { ran, skipped, issues } = await planCritic.reviewSemantic({ workspaceId, plan, requirements });
    return [ran, skipped, ...issues.map(({ code }) => code)];
  };
  const own = [
    'semantic-missing-source-ref',
    'semantic-conflated-search-fetch',
    'semantic-missing-field-shape',
  ];
  const about = (code: string, operationId: string) => ({
    severity: 'warning',
    code,
    message: 'M',
    target: { operationId },
  });

  // The second issue targets an operation that the plan lacks, so it must be dropped entirely, not
  // just lose its target.
  models.reply(JSON.stringify({ issues: [about('orphan-op', 'keep'), about('other', 'invented')] }));
  expect(await review()).toEqual([true, undefined, ...own, 'orphan-op']);
  // Unreadable as JSON, yet the review still counts as run, because the plan's own findings are
  // there to return.
  models.reply('A fine plan.');
  expect(await review()).toEqual([true, 'parse-failed', ...own]);
  expect(getDb().select().from(llmUsage).all()).toMatchObject([
    { usageType: 'plan_critique' },
    { usageType: 'plan_critique' },
  ]);

  upsertSetting(workspaceId, 'monthly_budget_usd', '1');
  // Recorded as usage of another kind, so the budget has to count more than the critic's own
  // calls.
  recordGenerationUsage(workspaceId, 'claude-haiku-4-5', 9_000_000, 0, 'other');
  expect(await review()).toEqual([false, 'budget']);
  // Three reviews, two requests: the bad answer was not asked for again, and the review over
  // budget never reached the model.
  expect(models.requests).toHaveLength(2);
});
