/*
 * Compiles the semantic plans that ship with the application and pins down the physical plans that
 * come out. Built-in tools are registered once, connected ones are mocked anew before each test,
 * and the compile then runs strictly against them. One test holds every seed to the same general
 * demands; the others fix the steps, wiring and inputs of single seeds.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { inferToolContract, mcpBridge } from '#main/connections/index.ts';
import { googleTools } from '#main/mcp-servers/google-workspace/tools.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import {
  INBOX_TRIAGE_AUTHORING_REQUIREMENTS,
  INBOX_TRIAGE_SEMANTIC_PLAN,
} from '#shared/packs/seeds/inboxSeeds.ts';
import {
  RFP_PROPOSAL_AUTHORING_REQUIREMENTS,
  RFP_PROPOSAL_SEMANTIC_PLAN,
} from '#shared/packs/seeds/proposalSeed.ts';
import { SLED_RFP_AUTHORING_REQUIREMENTS, SLED_RFP_SEMANTIC_PLAN } from '#shared/packs/seeds/rfpSeeds.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { SemanticCompileResultSchema } from '#shared/schemas/semanticCompileResult.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { outline, stepOf } from './compile.fixture.ts';
import { compileSemanticPlan } from './compileSemanticPlan.ts';
import { schemaOf } from './plans.fixture.ts';

useTestDatabase();

/**
 * Tools with one input schema between them, all read-only; the flag later becomes the
 * `readOnlyHint` from which the contract is inferred.
 */
const readers = (inputs: Record<string, string>, ...names: string[]) =>
  names.map((name) => ({ name, inputSchema: schemaOf(inputs), isReadOnly: true }));

/**
 * The keys serve as connection ids and so become part of the tool names: `search_rfps` under `rfp`
 * is offered as `mcp_rfp_search_rfps`, which the outlines below expect.
 */
const SERVERS = {
  google: googleTools,
  rfp: readers({ 'query?': 'string', 'sources?': 'array', 'postedSince?': 'string' }, 'search_rfps'),
  finance: readers({ ticker: 'string' }, 'get_stock_quote', 'get_analyst_ratings', 'get_company_news'),
  books: readers({ 'params?': 'object' }, 'get_profit_and_loss', 'get_cash_flow', 'get_aged_receivables'),
};

beforeAll(() => {
  for (const tool of builtInTools({})) toolRegistry.register(tool);
});

beforeEach(() => {
  vi.spyOn(mcpBridge, 'getCachedToolsWithConnectionId').mockReturnValue(
    Object.entries(SERVERS).flatMap(([connectionId, tools]) =>
      tools.map(({ name, inputSchema, isReadOnly }) => ({
        connectionId,
        tool: {
          name: `mcp_${connectionId}_${name}`,
          description: '',
          inputSchema,
          contract: inferToolContract(name, { readOnlyHint: isReadOnly }),
        },
      })),
    ),
  );
});
// Takes the spy away after each test, which is why it is set in `beforeEach` and not once.
afterEach(() => vi.restoreAllMocks());

/**
 * The same call that `compileStrictly` makes for an install, with a fixed workspace.
 */
const compile = (plan: SemanticPlan, requirements: AuthoringRequirements) =>
  compileSemanticPlan(plan, requirements, [], { workspaceId: 'default', strict: true });

/**
 * The proposal is added by hand to the playbooks of the packs. An entry without a plan or
 * requirements becomes an empty list and drops out, which also narrows both types for the tests.
 */
const SEEDS = [
  ...SOLUTION_PACKS.flatMap(({ playbooks }) => playbooks),
  {
    name: 'proposal',
    semanticPlan: RFP_PROPOSAL_SEMANTIC_PLAN,
    requirements: RFP_PROPOSAL_AUTHORING_REQUIREMENTS,
  },
].flatMap(({ name, semanticPlan, requirements }) =>
  semanticPlan && requirements ? { name, semanticPlan, requirements } : [],
);

test.each(SEEDS)('the seed of $name compiles without a finding', ({ semanticPlan, requirements }) => {
  // The seeds are shared constants, so a copy from before the compile shows whether the compiler
  // wrote into its input.
  const before = structuredClone({ semanticPlan, requirements });
  const result = compile(semanticPlan, requirements);
  expect(result).toMatchObject({ status: 'compiled', errors: [], questions: [] });
  // The result must survive JSON and its own schema unchanged, apart from undefined properties,
  // which `toEqual` ignores.
  expect(SemanticCompileResultSchema.parse(JSON.parse(JSON.stringify(result)))).toEqual(result);
  expect({ semanticPlan, requirements }).toEqual(before);
  expect(result.decisions.at(-1)?.detail).toContain('binder wiring matched the engine');
  for (const { id, inferredTools } of semanticPlan.operations) {
    // A step may name one tool, a list of allowed ones or both; together they must cover what the
    // operation asked for. `expect.fail` throws, so a missing step is reported by its id.
    const { toolName = '', allowedTools = [] } = stepOf(result, id) ?? expect.fail(`${id} has no step`);
    expect([toolName, ...allowedTools].map(bareToolName)).toEqual(expect.arrayContaining(inferredTools));
  }
});

test('state and local bids are joined, scored in the collection, checked, and marked only by publishing', () => {
  const result = compile(SLED_RFP_SEMANTIC_PLAN, SLED_RFP_AUTHORING_REQUIREMENTS);
  // Each line is a step, its tool and its wires: `op_merge.results>items` hands the field
  // `results` of `op_merge` to the input `items`. The merge keeps its two lists apart under the
  // ids of their steps.
  expect(outline(result)).toEqual([
    'op_search mcp_rfp_search_rfps',
    'op_search_web web_search',
    'op_merge llm_judgment op_search.results>inputs.op_search op_search_web.hits>inputs.op_search_web',
    'op_stage stage_opportunities op_merge.results>items',
    'op_score llm_judgment op_merge.results>inputs.op_merge',
    'op_verify verify_records',
    'op_filter filter_unseen op_score.results>items',
    'op_emit finalize_records',
    'query_opportunities query_records',
    'op_digest output query_opportunities.records>records',
  ]);
  expect(stepOf(result, 'op_search')?.staticInputs).toEqual({});
  expect(Object.keys(stepOf(result, 'op_merge')?.staticInputs ?? {})).toEqual(['goal']);
  // No wire leads from `op_stage` to the score, so only `dependsOn` makes the score wait until the
  // records are staged.
  expect(stepOf(result, 'op_score')).toMatchObject({
    goal: expect.stringContaining("save each record's score, rationale with stage_record"),
    staticInputs: { collection: 'opportunities' },
    dependsOn: ['op_merge', 'op_stage'],
  });
  // The outline has no `mark_seen` step: the stream to mark is an input of publishing itself, next
  // to the conditions a record must meet.
  expect(stepOf(result, 'op_emit')?.staticInputs).toEqual({
    collection: 'opportunities',
    minScore: 70,
    promoteToSeenStream: 'rfp:sled',
    where: { verified: true },
    emitAs: { packId: 'sled-rfp', recordType: 'rfp_opportunity' },
  });
});

test('triage reads each new message and in the end marks all that it read, not only those it published', () => {
  const result = compile(INBOX_TRIAGE_SEMANTIC_PLAN, INBOX_TRIAGE_AUTHORING_REQUIREMENTS);
  // `mark_seen` takes `op_filter.unseen`, the list from before the judgment, so a message that was
  // judged but not published is marked as well.
  expect(outline(result)).toEqual([
    'op_search mcp_google_gmail_search',
    'op_filter filter_unseen op_search.results>items',
    'op_read mcp_google_gmail_read op_filter.unseen>items',
    'op_judge stage_record op_read.results>results',
    'op_emit finalize_records',
    'mark_emails_seen mark_seen op_filter.unseen>items',
  ]);
  expect(stepOf(result, 'mark_emails_seen')?.staticInputs).toEqual({
    stream: 'email:triage',
    keyField: 'messageId',
  });
});

test('the proposal is a serial chain of pinned stages, and a stage must be named', () => {
  const result = compile(RFP_PROPOSAL_SEMANTIC_PLAN, RFP_PROPOSAL_AUTHORING_REQUIREMENTS);
  expect(result.physicalPlan?.executionPolicy?.executor).toBe('serial');
  // The dash stands where the other outlines have a tool name.
  expect(outline(result).at(-1)).toBe('package - final_review.result>prior');
  expect(stepOf(result, 'review')?.definitionRef?.definitionId).toBe('rfp-proposal:review:v1');
  // Changes copies of the operations, so that the shared plan keeps its stages.
  const operations = RFP_PROPOSAL_SEMANTIC_PLAN.operations.map((op) => ({
    ...op,
    stageDefinitionId: undefined,
  }));
  // This failure is thrown, not listed in `errors`, so the call is wrapped for `toThrow`. In an
  // install, `cleanPlanOf` catches it.
  expect(() =>
    compile({ ...RFP_PROPOSAL_SEMANTIC_PLAN, operations }, RFP_PROPOSAL_AUTHORING_REQUIREMENTS),
  ).toThrow('Evidence-document operation prepare_sources is missing stageDefinitionId');
});
