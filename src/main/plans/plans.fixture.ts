/*
 * Builds small plans, tool catalogs and invariant contexts from terse arguments. Every step starts
 * in `judgment`, which supplies the defaults; `call` turns it into a tool call, and `search`,
 * `filter`, `mark` and `stage` fix the tool and its inputs. `recordPipeline` chains them into a
 * whole plan, while `contextOf` wraps steps with `planOf` and sets them beside the default
 * catalog. Steps refer to tools and to each other by plain strings, so renaming a tool or a step
 * id here means changing each wire and call that mentions it.
 */
import { z } from 'zod';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep, StepInputSource } from '#shared/schemas/physicalStep.ts';
import type { WesActionType } from '#shared/schemas/planVocabulary.ts';
import type { CatalogTool, ToolCatalog } from './context/toolCatalog.ts';
import type { InvariantContext, Observations } from './validation/invariantContext.ts';

/** From a field's name to its type; a name that ends in "?" is optional. */
export function schemaOf(fields: Record<string, string>): Record<string, unknown> {
  // For example, `{ stream: 'string', 'items?': 'array' }` gives the properties `stream` and
  // `items`, and only `stream` is required. The mark has to be stripped from the property name but
  // is still needed on the key when the required list is made.
  const entries = Object.entries(fields);
  return {
    type: 'object',
    properties: Object.fromEntries(entries.map(([name, type]) => [name.replace('?', ''), { type }])),
    required: Object.keys(fields).filter((name) => !name.endsWith('?')),
  };
}

/**
 * `rest` is spread last, so it can replace even the description or the input schema. A tool given
 * no `sideEffects`, such as `llm_judgment`, simply lacks the property.
 */
export const tool = (
  name: string,
  inputs: Record<string, string> = {},
  rest: Partial<CatalogTool> = {},
): CatalogTool => ({
  name,
  description: '',
  inputSchema: schemaOf(inputs),
  ...rest,
});

/**
 * The items are unknown on purpose of the type: a schema built with it says that there is a list,
 * but not which fields a record has. Tests supply those through `observed`.
 */
const list = z.array(z.unknown());

/**
 * `filter_unseen` alone declares where its inputs must come from: `items` from an earlier step,
 * `stream` and `keyField` as fixed values. The helper `filter` fills them in just that way.
 */
const TOOLS = [
  tool(
    'web_search',
    { query: 'string' },
    { sideEffects: 'external_read', outputSchema: z.object({ hits: list }) },
  ),
  tool('fetch_web', { url: 'string' }, { sideEffects: 'external_read' }),
  tool('merge_records', {}, { sideEffects: 'none', outputSchema: z.object({ results: list }) }),
  tool(
    'filter_unseen',
    { stream: 'string', items: 'array', keyField: 'string' },
    {
      sideEffects: 'internal_read',
      requiredInputSources: { stream: 'static', items: 'upstream', keyField: 'static' },
      outputSchema: z.object({ unseen: list, seenCount: z.int() }),
    },
  ),
  tool('mark_seen', { stream: 'string', 'items?': 'array' }, { sideEffects: 'internal_write' }),
  tool(
    'stage_record',
    { collection: 'string', key: 'string', fields: 'object' },
    { sideEffects: 'internal_write' },
  ),
  tool(
    'query_records',
    { collection: 'string' },
    { sideEffects: 'internal_read', outputSchema: z.object({ records: list }) },
  ),
  tool('finalize_records', { collection: 'string' }, { sideEffects: 'internal_write' }),
  tool(
    'llm_judgment',
    { goal: 'string', inputs: 'object' },
    { outputSchema: z.object({ results: z.unknown() }) },
  ),
  tool('output', { kind: 'string', payload: 'object' }, { sideEffects: 'internal_write' }),
  tool(
    'mcp_c1_gmail_send',
    { to: 'string', body: 'string' },
    { sideEffects: 'external_send', connectionId: 'c1' },
  ),
  tool('mcp_c1_gmail_search', {}, { sideEffects: 'external_read', connectionId: 'c1' }),
];

/** The tools of a record pipeline and of one mailbox, and any others. */
export function catalogWith(...more: CatalogTool[]): ToolCatalog {
  // The extra tools come last, and a Map keeps the last entry for a key, so a tool passed in
  // replaces a default one of the same name.
  const tools = [...TOOLS, ...more];
  // A connected tool is also listed under its short name: `mcp_c1_gmail_send` and `gmail_send`
  // lead to the same object. Without arguments the catalog therefore holds 12 tools under 14
  // names, and going through its values meets the two mailbox tools twice. Only the default tools
  // get such an alias.
  const aliases = TOOLS.filter(({ connectionId }) => connectionId).map(
    (entry) => [entry.name.replace('mcp_c1_', ''), entry] as const,
  );
  // Aliases are written after the tools, so they win: an extra tool named `gmail_send` would be
  // hidden by the default one. Replacing `mcp_c1_gmail_send` likewise leaves its short name on the
  // default entry.
  return new Map([...tools.map((entry) => [entry.name, entry] as const), ...aliases]);
}

/** Each written as "step.field>input". */
export const wires = (...texts: string[]): StepInputSource[] =>
  texts.map((text) => {
    // The step id ends at the first dot and the source field at the last ">". So
    // "filter.unseen>inputs.filter" becomes step `filter`, field `unseen` and input
    // `inputs.filter`, with the later dot left alone. A text that does not fit throws nothing and
    // gives three empty strings.
    const [, fromStepId = '', fromField = '', toField = ''] = /^(.*?)\.(.*)>(.*)$/.exec(text) ?? [];
    return { fromStepId, fromField, toField };
  });

/**
 * The defaults name no tool and no success criterion; `rest` overrides any of them, the step type
 * included, which is what `call` relies on.
 */
export const judgment = (id: string, rest: Partial<PhysicalStep> = {}): PhysicalStep => ({
  id,
  goal: 'Do it.',
  stepType: 'judgment',
  actionType: 'transform',
  riskLevel: 'low',
  approvalRequired: false,
  successCriteria: [],
  ...rest,
});

/**
 * Wires come last as loose arguments, so a step that has them must also spell out the action type
 * and the static inputs, if only as `{}`. Without wires `inputSources` is an empty list, not
 * undefined.
 */
export const call = (
  id: string,
  toolName: string,
  actionType: WesActionType = 'transform',
  staticInputs: Record<string, unknown> = {},
  ...inputs: string[]
): PhysicalStep =>
  judgment(id, { stepType: 'tool_call', toolName, actionType, staticInputs, inputSources: wires(...inputs) });

/**
 * The risk summary is constant and does not follow the risk levels of the steps. The array is
 * kept, not copied, and `contextOf` gives the same one to the logical plan, so both plans agree on
 * their steps unless a test overrides one.
 */
export const planOf = (steps: PhysicalStep[]): PhysicalPlan => ({
  wesVersion: '0.1',
  id: 'plan',
  compiledFromHash: '',
  steps,
  forbiddenActions: [],
  riskSummary: { overall: 'low', highRiskSteps: [] },
  estimatedDurationSeconds: 0,
  estimatedCostUsd: null,
  version: 1,
});

/** Sends are allowed, deletions are not. */
export const contextOf = (
  steps: PhysicalStep[],
  rest: Partial<InvariantContext> = {},
  constraints: Partial<InvariantContext['workSpec']['constraints']> = {},
): InvariantContext => ({
  physicalPlan: planOf(steps),
  logicalPlan: { steps },
  workSpec: {
    successCriteria: [{ pattern: 'done', blocking: true }],
    constraints: {
      allowExternalSend: true,
      allowDestructive: false,
      requireHumanApproval: [],
      forbid: [],
      ...constraints,
    },
  },
  availableTools: catalogWith(),
  availableMcpToolNames: new Set(['gmail_send', 'gmail_search']),
  ...rest,
});

/** By step, the text fields that every record of a test run had. */
export const observed = (fieldsByStep: Record<string, string[]>): Observations =>
  new Map(
    Object.entries(fieldsByStep).map(([id, names]) => [
      id,
      {
        confidence: 'confident',
        fields: names.map((name) => ({ name, kind: 'string', presence: 'always' })),
      },
    ]),
  );

/**
 * Reads from no other step, so it can open a plan; the steps after it take its `hits`.
 */
export const search = (id: string): PhysicalStep => call(id, 'web_search', 'search', { query: 'bids' });

/**
 * `from` is a "step.field" text: 'merge.results' becomes the wire 'merge.results>items'. The step
 * id is fixed, so a plan should hold only one of these.
 */
export const filter = (from: string, keyField = 'url'): PhysicalStep =>
  call('filter', 'filter_unseen', 'query', { stream: 'seen', keyField }, `${from}>items`);

/**
 * Names the same stream and the same default key as `filter`. A test that changes the key in one
 * of them makes the two disagree.
 */
export const mark = (from: string, keyField = 'url'): PhysicalStep =>
  call('mark', 'mark_seen', 'update', { stream: 'seen', keyField }, `${from}>items`);

/**
 * The key is left as template text; nothing here fills it in. The collection has to match the one
 * that `emit` and `query` name in `recordPipeline`.
 */
export const stage = (from: string): PhysicalStep =>
  call(
    'stage',
    'stage_record',
    'create',
    { collection: 'bids', key: '{{record.url}}', fields: {} },
    `${from}>results`,
  );

/** Searches twice, keeps what is new, publishes it, writes a digest and sends it. */
export const recordPipeline = (): PhysicalStep[] => [
  search('a'),
  search('b'),
  call('merge', 'merge_records', 'transform', {}, 'a.hits>source0', 'b.hits>source1'),
  filter('merge.results'),
  stage('filter.unseen'),
  call('score', 'llm_judgment', 'transform', { goal: 'Score them.' }, 'filter.unseen>inputs.filter'),
  call('emit', 'finalize_records', 'create', { collection: 'bids' }),
  call('query', 'query_records', 'query', { collection: 'bids' }),
  judgment('digest', {
    toolName: 'output',
    allowedTools: ['output'],
    outputKey: 'bids',
    inputSources: wires('query.records>records'),
    judgmentScope:
      "If query_records produced an empty list, do NOT call any tools. Produce a document via output({kind:'artifact'}).",
    successCriteria: ['artifact_created'],
  }),
  judgment('deliver', {
    toolName: 'mcp_c1_gmail_send',
    allowedTools: ['mcp_c1_gmail_send'],
    actionType: 'send',
    goal: 'Send a link to the digest using gmail_send.',
    staticInputs: { to: 'ada@example.org' },
    inputSources: wires('digest.id>artifactId'),
    successCriteria: [{ pattern: '/sent|delivered/i' }],
  }),
  mark('filter.unseen'),
];
