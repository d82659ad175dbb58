/*
 * Chooses the tool for a search or a fetch and gives the reason, or asks where no choice can be
 * made. `selectRecordTool` is the way in: a pinned tool goes first, then the source that the
 * operation refers to, and with neither the pool of candidates decides. Each way ends in a
 * `ToolSelection`, so the caller need not know which was taken. Names given by the planner or a
 * source go through `toolsNamed`, and one that still means several tools becomes a question and
 * not a guess. Narrowing the choice makes a smaller catalogue and leaves the one passed in as it
 * was.
 */
import { bareMcpToolName } from '#main/connections/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { healthOf, rankByHealth } from '../context/connectionHealth.ts';
import { listCatalogTools, type CatalogTool, type ToolCatalog } from '../context/toolCatalog.ts';
import { toSnakeCase } from '../rules/fieldRules.ts';
import { isDeliveryTool } from '../rules/toolRoles.ts';
import {
  buildSearchCandidatePool,
  isOpenWebTool,
  OPEN_WEB_TOOLS,
  type PoolOptions,
  type SearchSegment,
} from './toolPools.ts';

type Source = AuthoringRequirements['sources'][number];

/** A tool with the reason for it, or none, with a question where somebody can help. */
export interface ToolSelection {
  /**
   * All three fields may be absent: an empty search pool gives `{}`, and so does user input
   * without a tool.
   */
  tool?: CatalogTool;
  /**
   * Set here whenever `tool` is.
   */
  decision?: CompileDecision;
  question?: CompileQuestion;
}

/**
 * In order of preference: with `fetch_url` and `fetch` in the catalogue, `fetch_url` is taken.
 */
const FETCH_TOOLS = ['fetch_web', 'fetch_url', 'fetch'];
const ALTERNATIVES_SHOWN = 3;

/**
 * `silent` marks a choice that went the ordinary way. A swap for a healthier tool, or one web
 * search in place of another, leaves it false.
 */
export const toolDecision = (operationId: string, detail: string, silent = false): CompileDecision => ({
  kind: 'tool_selected',
  operationId,
  detail,
  silent,
  overridable: true,
  overrideAction: 'specify_search_tool',
});

/**
 * The fetch pool gives an empty reason, and `trimEnd` removes the space that it would leave.
 */
function chosen(op: SemanticOperation, tool: CatalogTool, why: string, silent = false): ToolSelection {
  return { tool, decision: toolDecision(op.id, `${op.type} → ${tool.name} ${why}`.trimEnd(), silent) };
}

/**
 * Sets no `audience`, unlike the questions for the planner, since connecting or repairing a tool
 * is up to the owner.
 */
const unavailable = (op: SemanticOperation, toolName: string, prompt: string): ToolSelection => ({
  question: { id: 'tool_health', prompt, target: { operationId: op.id, toolName } },
});

/** The tools that connections offer under this name of their own. */
const resolveBareMcpToolName = (name: string, catalog: ToolCatalog): CatalogTool[] =>
  listCatalogTools(catalog).filter(
    (tool) =>
      tool.connectionId && tool.name.endsWith(name) && bareMcpToolName(tool.name, tool.connectionId) === name,
  );

/** Every tool that the name may mean. A connection's own name goes before a built-in tool's. */
export function toolsNamed(name: string, catalog: ToolCatalog): CatalogTool[] {
  // A name with the prefix `mcp_` is already a full one, so only the exact entry counts. For a
  // plain `search` that connections `a` and `b` offer and that is also built in, the result is the
  // two offered tools.
  const offered = name.startsWith('mcp_') ? [] : resolveBareMcpToolName(name, catalog);
  const exact = catalog.get(name);
  return offered.length > 0 || !exact ? offered : [exact];
}

/** Undefined when the planner has named no tool. */
export function resolveInferredTool(op: SemanticOperation, catalog: ToolCatalog): ToolSelection | undefined {
  // Only the first name decides the step's own tool. The others are at most allowed beside it, by
  // `allowingInferredTools`.
  const [name] = op.inferredTools;
  if (!name) return undefined;
  const tools = toolsNamed(name, catalog);
  const [tool] = tools;
  const requests = `Op "${op.id}" requests tool "${name}" via inferredTools, but`;
  if (!tool) {
    const why = name.startsWith('mcp_')
      ? 'that MCP tool is not registered in this workspace. Connect the integration'
      : 'no registered MCP or built-in tool by that name is available. Connect an integration that exposes it';
    return unavailable(op, name, `${requests} ${why}, or revise the op to use a different tool.`);
  }
  // `selectRecordTool` has by then narrowed the catalogue to the source's connection where it
  // could, so what is left here cannot be told apart.
  if (tools.length > 1) {
    return {
      question: {
        id: 'tool_disambiguation',
        prompt: `${requests} multiple connected MCPs expose it: ${tools.map((one) => one.name).join(', ')}. Declare a sourceRef pointing at the desired connection so the compiler can pick deterministically.`,
        target: { operationId: op.id, toolName: name },
        audience: 'planner',
      },
    };
  }
  const why = tool.name === name ? 'via planner inferredTools' : `resolved from inferredTools "${name}"`;
  return chosen(op, tool, `(${why})`);
}

/** The checks only look at a step's own tool, so none of these may come in beside it. */
const isGrave = (tool: CatalogTool): boolean =>
  isDeliveryTool(tool.name, tool) || tool.sideEffects === 'destructive' || tool.sideEffects === 'financial';

/** Lets each step use all the tools that its operation names, so that a run counts those calls as the step's. */
export const allowingInferredTools = (
  steps: readonly PhysicalStep[],
  operations: readonly SemanticOperation[],
  catalog: ToolCatalog,
): PhysicalStep[] =>
  steps.map((step) => {
    // A step without a list of its own starts from its tool, or from nothing if it has none.
    const { id, toolName, allowedTools = toolName ? [toolName] : [] } = step;
    // Steps and operations are matched by id, so a step that the binder made up under an id of its
    // own stays as it is. A name that means no tool, or more than one, is passed over without a
    // question.
    const further = (operations.find((op) => op.id === id)?.inferredTools ?? []).flatMap((name) => {
      const [tool, another] = toolsNamed(name, catalog);
      return tool && !another && !isGrave(tool) && !allowedTools.includes(tool.name) ? tool.name : [];
    });
    // The set is needed because a bare and a full name can lead to the same tool.
    return further.length === 0
      ? step
      : { ...step, allowedTools: [...new Set([...allowedTools, ...further])] };
  });

/** A source goes by its id, or by its position: "2", "requirements.sources[2]". */
export function resolveSourceRef(reference: string, sources: readonly Source[]): Source | undefined {
  // `2` fills the first group and `requirements.sources[2]` the second; both mean the third
  // source, as positions count from zero.
  const [, bare, indexed] = /^(\d+)$|(?:^|\.)sources\[(\d+)\]$/.exec(reference) ?? [];
  // An id goes before a position, so a source with the id `2` wins over the third in the list.
  // With no match the index is `NaN`, which finds nothing.
  return sources.find(({ id }) => id === reference) ?? sources[Number(bare ?? indexed)];
}

/**
 * References that lead nowhere are dropped, so the result can be shorter than `sourceRefs`, or
 * empty.
 */
export const sourcesOf = ({ sourceRefs }: SemanticOperation, sources: readonly Source[]): Source[] =>
  sourceRefs.flatMap((reference) => resolveSourceRef(reference, sources) ?? []);

/**
 * Leaves out sources that name no tool. With none to tell of it gives an empty string, and the
 * caller then adds no ending to the reason.
 */
const describeAlternativeSources = (
  chosenId: string,
  sources: readonly Source[],
  catalog: ToolCatalog,
): string =>
  sources
    .flatMap(({ id, label, toolName }) =>
      toolName && id !== chosenId
        ? `${label} (${catalog.has(toolName) ? 'registered' : 'not connected'})`
        : [],
    )
    .join(', ');

/**
 * Whatever segment gets past the first three checks was curated for what was asked, and its domain
 * is mentioned before its output schema.
 */
function describeSegment(segment: SearchSegment, { domain, outputSchemaRef }: PoolOptions): string {
  if (segment === 'curated-other') return 'curated · domain mismatch';
  if (segment === 'open-web') return 'open-web fallback';
  if (segment === 'untagged') return 'untagged tool';
  if (domain) return `curated · domain=${domain}`;
  return outputSchemaRef ? `curated · output=${outputSchemaRef}` : 'curated';
}

/** The best suited search tool among the healthiest. `why` says how the operation came to the pool. */
function selectSearchTool(
  op: SemanticOperation,
  catalog: ToolCatalog,
  options: PoolOptions,
  why: string,
): ToolSelection {
  // The pool is in order of fitness, and the ranking by health is laid over it, so `preferred` and
  // `best` differ only when health moved another tool to the front.
  const pool = buildSearchCandidatePool(catalog, options);
  const [preferred] = pool;
  const [best] = rankByHealth(pool, options.health);
  // Neither tool nor question: the caller knows why it asked and words the refusal itself.
  if (!preferred || !best) return {};
  // `best` is the healthiest there is, so if it is down, all the candidates are. The question
  // names the preferred tool, as that is the one worth repairing.
  if (healthOf(best.tool, options.health) === 'down') {
    return unavailable(
      op,
      preferred.tool.name,
      'No healthy search tool is available — every candidate connection is down or unreachable. Reconnect a search-capable integration (e.g. Brave Search, Tavily) or wait for the upstream service to recover.',
    );
  }
  // Compares by identity, so `rankByHealth` has to hand back the pool's own entries and not
  // copies.
  if (best !== preferred) {
    const detail = `search_records → ${best.tool.name} (preferred ${preferred.tool.name} but it is ${healthOf(preferred.tool, options.health)})`;
    return { tool: best.tool, decision: toolDecision(op.id, detail) };
  }
  const others = pool.slice(1, 1 + ALTERNATIVES_SHOWN).map(({ tool }) => tool.name);
  const considered = others.length > 0 ? ` — also considered: ${others.join(', ')}` : '';
  return chosen(op, best.tool, `(${describeSegment(best.segment, options)}; ${why})${considered}`, true);
}

function selectFromFetchPool(op: SemanticOperation, catalog: ToolCatalog): ToolSelection {
  const [tool] = FETCH_TOOLS.flatMap((name) => catalog.get(name) ?? []);
  if (tool) return chosen(op, tool, '', true);
  return {
    question: {
      id: 'search_tool',
      prompt:
        'No registered fetch tool is available for a fetch_records operation. Connect a fetch-capable integration or re-type this op as search_records.',
      target: { operationId: op.id },
    },
  };
}

/** A domain that the operation's own words name, else that of the plan's sources. */
function domainHint(
  op: SemanticOperation,
  sources: readonly Source[],
  catalog: ToolCatalog,
): string | undefined {
  // Splits at anything but small letters, underscores included: the entity type `rfp_record` gives
  // `rfp` and `record`, and a tool of the domain `rfp` matches.
  const words = new Set(toSnakeCase(`${op.entityType ?? ''} ${op.title}`).split(/[^a-z]+/));
  // The added `s` lets the word `grants` find the domain `grant`. If the words name several
  // domains, the order of the catalogue decides.
  const named = catalog
    .values()
    .find(({ domain }) => domain && (words.has(domain) || words.has(`${domain}s`)));
  return named?.domain ?? sources.flatMap(({ toolName = '' }) => catalog.get(toolName)?.domain ?? [])[0];
}

function selectFromDefaultPool(
  op: SemanticOperation,
  sources: readonly Source[],
  catalog: ToolCatalog,
  options: PoolOptions,
): ToolSelection {
  if (op.type === 'fetch_records') return selectFromFetchPool(op, catalog);
  // A domain set by the caller goes before one read out of the operation's words.
  const domain = options.domain ?? domainHint(op, sources, catalog);
  return selectSearchTool(op, catalog, { ...options, domain }, 'no sourceRef on this op');
}

const only = (catalog: ToolCatalog, keep: (tool: CatalogTool) => boolean): ToolCatalog =>
  new Map(catalog.entries().filter(([, tool]) => keep(tool)));

/**
 * A source may state its connection, or only the full name of a tool, whose catalogue entry then
 * tells it.
 */
export const connectionOfSource = (source: Source | undefined, catalog: ToolCatalog): string | undefined =>
  source?.connectionId ?? catalog.get(source?.toolName ?? '')?.connectionId;

/** The source's connection decides between tools of one name, as long as it offers one. */
function narrowedTo(source: Source | undefined, name: string, catalog: ToolCatalog): ToolCatalog {
  // With `search_rfps` offered by `a` and `b` and a source on `b`, only the tools of `b` remain
  // and the name is no longer ambiguous. If the connection does not offer the name, the whole
  // catalogue stays, so that the tool can still be found elsewhere.
  const connectionId = connectionOfSource(source, catalog);
  const isOwn = (tool: CatalogTool) => tool.connectionId === connectionId;
  return connectionId && toolsNamed(name, catalog).some(isOwn) ? only(catalog, isOwn) : catalog;
}

function selectOfSource(
  op: SemanticOperation,
  source: Source,
  sources: readonly Source[],
  catalog: ToolCatalog,
  options: PoolOptions,
): ToolSelection {
  const { label, kind, toolName, connectionId } = source;
  const why = `source "${label}"`;
  // Built ahead because two of the ways below end in it.
  const notConnected = unavailable(
    op,
    toolName ?? label,
    `The source "${label}" is not connected. Connect it, or choose another source for "${op.title}".`,
  );
  if (!toolName) {
    // What the user hands in needs no tool, so there is nothing to ask about either.
    if (kind === 'user_input') return {};
    if (kind === 'web_source' && op.type === 'fetch_records') return selectFromFetchPool(op, catalog);
    // The check for a connection matters: a source without one would otherwise match the built-in
    // tools, whose `connectionId` is undefined as well.
    const serves = (tool: CatalogTool) =>
      kind === 'web_source'
        ? isOpenWebTool(tool)
        : Boolean(connectionId) && tool.connectionId === connectionId;
    const selection = selectSearchTool(op, only(catalog, serves), options, why);
    // Only an empty pool counts as not connected. A question about health is passed on as it is.
    return selection.tool || selection.question ? selection : notConnected;
  }
  const tools = toolsNamed(toolName, narrowedTo(source, toolName, catalog));
  const [tool] = tools;
  if (!tool) return notConnected;
  if (tools.length > 1) {
    return {
      question: {
        id: 'tool_disambiguation',
        prompt: `Source "${source.id}" names tool "${toolName}", but multiple connected MCPs expose it: ${tools.map(({ name }) => name).join(', ')}. Set the source's toolName to one of these.`,
        target: { operationId: op.id, toolName },
        audience: 'planner',
      },
    };
  }
  const others = describeAlternativeSources(source.id, sources, catalog);
  return chosen(op, tool, `(${why})${others && ` — other sources: ${others}`}`, true);
}

/** The tool of a search or a fetch: the pinned one, else its source's, else the best of the pool. */
export function selectRecordTool(
  op: SemanticOperation,
  sources: readonly Source[],
  catalog: ToolCatalog,
  options: PoolOptions = {},
): ToolSelection {
  const referred = sourcesOf(op, sources);
  // User input is taken only when nothing else is referred to, since another source can bring a
  // tool with it.
  const source = referred.find(({ kind }) => kind !== 'user_input') ?? referred[0];
  const [pinned] = op.inferredTools;
  const wanted = pinned ?? source?.toolName;
  // One web search is as good as another; no other tool is ever replaced.
  if (wanted && OPEN_WEB_TOOLS.includes(wanted) && toolsNamed(wanted, catalog).length === 0) {
    // If no other web search can be used, the result is dropped and the ways below deal with the
    // wanted tool.
    const other = selectSearchTool(op, only(catalog, isOpenWebTool), options, `${wanted} is not connected`);
    // Told openly, because the plan asked for a different tool.
    if (other.tool && other.decision) return { ...other, decision: { ...other.decision, silent: false } };
  }
  const selection = pinned && resolveInferredTool(op, narrowedTo(source, pinned, catalog));
  if (selection) return selection;
  // Counts different tool names and not sources, so two sources with one tool pass, and those
  // without a name do not count. `search_rfps` and `mcp_b_search_rfps` make two. A pinned tool has
  // settled the matter before this point.
  if (new Set(referred.flatMap(({ toolName }) => toolName ?? [])).size > 1) {
    return {
      question: {
        id: 'tool_disambiguation',
        prompt: `Op "${op.id}" refers to sources with different tools, and a step calls only one. Declare one operation for each source.`,
        target: { operationId: op.id },
        audience: 'planner',
      },
    };
  }
  // `source` is also undefined when none of the references could be resolved, and the operation is
  // then treated as if it had none.
  return source
    ? selectOfSource(op, source, sources, catalog, options)
    : selectFromDefaultPool(op, sources, catalog, options);
}
