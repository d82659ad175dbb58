/*
 * Tests the playbooks that solution packs bring along, against a test database and the real tool
 * registry. The first group prepares runs and compares the snapshot kept in the run with the
 * stored playbook, to show when a seed plan is compiled and when the playbook is left as it is.
 * The other tests cover the creation of the proposal playbook and the names that each pack refers
 * to.
 */
import { eq } from 'drizzle-orm';
import { beforeAll, describe, expect, it } from 'vitest';
import { isIntegrationCatalogId, findTemplate, toAgentToolWhitelist } from '#main/connections/index.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { buildCompiledPlaybookColumns, ensureRfpProposalPlaybook } from '#main/plans/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { FEDERAL_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import { RFP_PROPOSAL_SEMANTIC_PLAN } from '#shared/packs/seeds/proposalSeed.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { PlaybookStepSchema } from '#shared/schemas/playbookStep.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addPlaybook, connect, planOf, WORKSPACE } from './preparation.fixture.ts';
import { prepareRun } from './prepareRun.ts';

useTestDatabase();

// The last test looks names up in this registry, which would otherwise lack the built-in tools.
beforeAll(() => {
  for (const tool of builtInTools({})) toolRegistry.register(tool);
});

const NOW = '2026-01-01T00:00:00.000Z';
const [SEARCH = { name: '' }] = FEDERAL_RFP_PACK.playbooks;

const stored = (id = 'playbook') => getDb().select().from(playbooks).where(eq(playbooks.id, id)).get();

/** The playbook as a run of it gets it. */
async function prepared() {
  // `force` lets the run through despite warnings, which would refuse an interactive one.
  const request = {
    playbookId: 'playbook',
    workspaceId: WORKSPACE,
    mode: 'interactive',
    force: true,
  } as const;
  const { runId } = await prepareRun(request);
  return getDb().select().from(workflowRuns).where(eq(workflowRuns.id, runId)).get()?.playbookSnapshot;
}

describe('a playbook with a seed plan', () => {
  it('runs on its instructions until its source is connected, then on a plan compiled once', async () => {
    addPlaybook({ ...buildCompiledPlaybookColumns(SEARCH, WORKSPACE, NOW) });
    // Nothing offers the search yet, so the run gets neither plan nor steps, and preparing it does
    // not fail.
    expect(await prepared()).toMatchObject({ planData: null, steps: null });

    connect('rfp', ['search_rfps']);
    const snapshot = await prepared();
    expect(snapshot).toMatchObject({
      planData: { approvedBy: 'solution_pack', outdated: false },
      steps: expect.arrayContaining([
        expect.objectContaining({ id: 'op_search', tool: 'mcp_rfp_search_rfps' }),
      ]),
      finalOutput: { format: 'prose', destination: 'workspace' },
    });
    // The compiled plan must reach the stored playbook too, not just the run's snapshot. The third
    // preparation then has to give the very same result.
    expect(stored()).toEqual(snapshot);
    expect(await prepared()).toEqual(snapshot);
  });

  it.each<[string, Partial<typeof playbooks.$inferInsert>]>([
    ['an outdated plan', { planData: { ...planOf({ toolName: 'output' }), outdated: true } }],
    ['a snapshot that cannot be read', { semanticPlanSnapshotJson: { version: 'another' } }],
    [
      'a plan at which the compiler throws',
      {
        semanticPlanSnapshotJson: {
          ...RFP_PROPOSAL_SEMANTIC_PLAN,
          operations: [{ id: 'a', type: 'verify', title: '', goal: '' }],
        },
      },
    ],
    [
      'steps that the owner wrote',
      {
        steps: [
          PlaybookStepSchema.parse({ id: 'own', type: 'action', name: 'Mine', instructions: 'Call Anna.' }),
        ],
      },
    ],
  ])('runs as it is with %s', async (_, fields) => {
    // `fields` is spread last, so each case overrides the seed's own columns.
    const playbook = addPlaybook({ ...buildCompiledPlaybookColumns(SEARCH, WORKSPACE, NOW), ...fields });
    connect('rfp', ['search_rfps']);
    // The source is connected here as well, so a missing connection can't be why the plan stays
    // uncompiled. Both the snapshot and the stored row must equal what was first added.
    expect(await prepared()).toEqual(playbook);
    expect(stored()).toEqual(playbook);
  });
});

it('makes the proposal playbook once, and refuses it when its review has been taken out', () => {
  const id = ensureRfpProposalPlaybook(WORKSPACE, '__assistant__');
  // One playbook for each workspace: a second call gives the same id, another workspace a
  // different one.
  expect(ensureRfpProposalPlaybook(WORKSPACE, '__assistant__')).toBe(id);
  expect(ensureRfpProposalPlaybook('other', '__assistant__')).not.toBe(id);

  const plan = PhysicalPlanSchema.parse(stored(id)?.planData);
  // Only the step 'final_review' goes; the rest of the plan stays valid, so the refusal can be put
  // down to that step.
  const planData = { ...plan, steps: plan.steps.filter((step) => step.id !== 'final_review') };
  getDb().update(playbooks).set({ planData }).where(eq(playbooks.id, id)).run();
  expect(() => ensureRfpProposalPlaybook(WORKSPACE, '__assistant__')).toThrow(
    'Reinstall Government RFP Scout',
  );
});

it.each(SOLUTION_PACKS)('$id names only connections, sources and tools that exist', (pack) => {
  // Filtering down to the unknown ids and expecting none makes a failure show which ids are wrong.
  expect(pack.recommendedConnections.filter((id) => !isIntegrationCatalogId(id))).toEqual([]);
  for (const { mcpId, sourceTypeId } of pack.playbookSources) {
    expect(findTemplate(mcpId)?.sourceTypeIds).toContain(sourceTypeId);
  }
  // Names with these beginnings are taken for tools of a connection and skipped, since the
  // registry is asked for built-in ones only. `search_rfps` is skipped, for example, while
  // `output` is looked up.
  const ofConnections = /^(?:gmail|get|search|create)_/;
  const builtIn = pack.playbooks.flatMap(({ requiredTools }) =>
    requiredTools.filter((name) => !ofConnections.test(name)),
  );
  expect(builtIn.filter((name) => !toolRegistry.get(name))).toEqual([]);
  // The added 'output' shows that the whitelist lets something through. Any other tool of a pack's
  // agent that came through would make the lists differ.
  expect(toAgentToolWhitelist([...pack.agents.flatMap(({ tools }) => tools), 'output'])).toEqual(['output']);
});
