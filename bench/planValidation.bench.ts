/*
 * Measures how long it takes to build the tool catalog and compile one fixed plan against it, with
 * 3,000 tools offered by 50 pretended connections. The shared bridge is made to return a prepared
 * list, so no server has to run. The same work is then done 15 times, and both the first time and
 * the median are reported.
 */
import { inferToolContract, mcpBridge } from '#main/connections/index.ts';
import { op, requirementsWith, semanticPlan } from '#main/plans/compile.fixture.ts';
import { compileInContext } from '#main/plans/compileSemanticPlan.ts';
import { buildAvailableToolCatalog } from '#main/plans/index.ts';
import { schemaOf } from '#main/plans/plans.fixture.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import type { Figure } from './measuring.ts';

const CONNECTIONS = 50;
const TOOLS_EACH = 60;
const ROUNDS = 15;
/**
 * The plan has 13 operations, which must compile to 15 physical steps. Whoever changes the plan
 * has to adjust this number, or each round throws.
 */
const STEPS = 15;

/** Searches without a source cost the most: each ranks every search tool. */
const PLAN = semanticPlan('record_pipeline', [
  ...['a', 'b', 'c'].map((id) => op(id, 'search_records', { query: 'bids' })),
  op('d', 'search_records', { query: 'bids', inferredTools: ['search_things_1'], sourceRefs: ['one'] }),
  op('join<a,b,c,d', 'aggregate'),
  op('new<join', 'filter_unseen', { onEmpty: 'skip_downstream' }),
  op('read<new', 'fetch_records'),
  op('keep<read', 'stage_records'),
  op('rank<keep', 'rank_records'),
  op('check<rank', 'verify'),
  op('emit<check', 'emit_records'),
  op('digest<emit', 'write_artifact'),
  op('send<digest', 'send_message'),
]);

/** How long it takes to list very many tools and to compile a plan against them. */
export async function run(): Promise<Figure[]> {
  // Each connection gets every n from 0 to 59 once: one send_email, 20 searches and 39 others. For
  // i = 57 the connection is n7 and n is 1, which gives mcp_n7_search_things_1, the very tool that
  // the source below refers to.
  const offered = Array.from({ length: CONNECTIONS * TOOLS_EACH }, (_, i) => {
    const connectionId = `n${i % CONNECTIONS}`;
    const n = Math.floor(i / CONNECTIONS);
    const toolName = n === 0 ? 'send_email' : `${n % 3 === 1 ? 'search_things' : 'get_thing'}_${n}`;
    return {
      connectionId,
      tool: {
        name: `mcp_${connectionId}_${toolName}`,
        description: '',
        inputSchema: schemaOf({ 'id?': 'string', 'query?': 'string' }),
        contract: inferToolContract(toolName),
      },
    };
  });
  mcpBridge.getCachedToolsWithConnectionId = () => offered;
  mcpBridge.getConnectionCurationTags = () => new Map();
  // Tools that are already registered are left as they are.
  for (const tool of builtInTools({})) if (!toolRegistry.get(tool.name)) toolRegistry.register(tool);
  const requirements = requirementsWith({
    sources: [{ id: 'one', label: 'One', kind: 'mcp_tool', toolName: 'search_things_1', connectionId: 'n7' }],
  });

  // The catalog is built anew in each round and so counts in the time. A plan with errors or
  // another number of steps throws, since its time would say nothing about a full compile.
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    const context = { ...buildAvailableToolCatalog(), selfAddresses: [], strict: true };
    const { physicalPlan, errors } = compileInContext(PLAN, requirements, [], context);
    if (physicalPlan?.steps.length !== STEPS || errors.length > 0) throw new Error('The plan is not clean');
    return performance.now() - start;
  });
  // The 3,000 is plain text and does not follow the constants. Below, toSorted leaves times in
  // order, so times[0] is still the first round; the median is the eighth of the 15 sorted values,
  // at index 7.
  const name = `catalog and compile of ${STEPS} steps among 3,000 tools`;
  return [
    { name: `${name}, first time`, value: times[0] ?? 0, unit: 'ms', limit: 100 },
    { name, value: times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0, unit: 'ms', limit: 50 },
  ];
}
