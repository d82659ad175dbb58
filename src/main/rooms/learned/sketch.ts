/*
 * Turns the trace of one room turn into a sketch of a repeatable job. The trace is first reduced
 * to the calls that succeeded; these become retrieval steps, merged by tool, and one delivery
 * step. projectSketch then sets them in a fixed order and signs the result, so that turns with the
 * same job can be matched. A turn that cannot be learned still gives a full sketch, so a caller
 * has to look at skipReason and thin before using it.
 */
import { toolRegistry } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { RoomConversationSource } from '#shared/rooms/index.ts';
import { parseCadence } from '#shared/schedules/parseCadence.ts';
import type { PlanArchetype } from '#shared/schemas/planVocabulary.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { toolFacts } from '#shared/tools/index.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { computeSignature, instanceMarkers } from './signature.ts';

/**
 * The verb must be a whole part between underscores: "mail_search_threads" matches,
 * "research_notes" does not.
 */
const SEARCH_SUFFIX = /(?:^|_)(?:search|list|find|query)(?:_|$)/;
const READ_SUFFIX = /(?:^|_)(?:read|get|fetch)(?:_|$)/;
/**
 * What stands under these keys is collected as queries, so staticArgs leaves it out.
 */
const QUERY_KEYS = ['query', 'queries', 'q', 'search', 'keyword', 'keywords'];
const ITEM_KEYS = ['url', 'id', 'messageId', 'threadId', 'fileId'];
/** What was true of this one turn: where it was in a list, the item at hand, the days that it looked at. */
const VOLATILE_KEYS: ReadonlySet<string> = new Set([
  ...ITEM_KEYS,
  ...'page pageToken page_token cursor offset timeMin timeMax startDate endDate start_date end_date'.split(
    ' ',
  ),
]);

export interface ToolIdentity {
  name: string;
  connectionId?: string;
  kind: 'builtin_tool' | 'mcp_tool';
}

export interface SketchOp {
  type:
    | 'search_records'
    | 'fetch_records'
    | 'filter_unseen'
    | 'rank_records'
    | 'stage_records'
    | 'emit_records'
    | 'draft_artifact';
  tool?: ToolIdentity;
  /**
   * For a search, the queries worth repeating; for a fetch, the addresses of pages that the owner
   * named.
   */
  queries: string[];
  /** Searches that what was read gave rise to. */
  followUpQueries: string[];
  /** One-off lookups, which are no part of the job. */
  instanceQueries?: string[];
  itemKeys: string[];
  /**
   * Arguments of the first call that no later call to the same tool contradicted.
   */
  toolArgs: Record<string, unknown>;
  /**
   * Zero for the steps that the projection adds without a call behind them.
   */
  callCount: number;
}

/** The job, as one turn of a room shows it. */
export interface Sketch {
  ask: string;
  archetype: PlanArchetype;
  ops: SketchOp[];
  constraints: string[];
  provenance: { programId?: string; messageId?: string; source?: RoomConversationSource; sourceKey?: string };
  signature: string;
  /** Why the turn cannot be learned at all. */
  skipReason?: string;
  /** It was a lookup, and no job. */
  thin: boolean;
  /**
   * Set when no repeatable source is left. A turn that is thin for having made a single call
   * carries no reason.
   */
  thinReason?: string;
}

function normalizeToolName(qualified: string): ToolIdentity {
  const kind = qualified.startsWith('mcp_') ? 'mcp_tool' : 'builtin_tool';
  return { name: bareToolName(qualified), connectionId: connectionIdOfTool(qualified), kind };
}

/**
 * Built-in tools declare their role, while an MCP tool is judged by its name. Search is tested
 * first, so "search_and_fetch" counts as a search.
 */
function roleOf({ name, kind }: ToolIdentity) {
  if (kind !== 'mcp_tool') return toolFacts(name)?.inLearnedWork ?? 'unknown';
  if (SEARCH_SUFFIX.test(name)) return 'search';
  return READ_SUFFIX.test(name) ? 'fetch' : 'unknown';
}

/**
 * Objects, null and lists holding anything but strings are not plain, and so never become fixed
 * arguments.
 */
const isPlain = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.every((item) => typeof item === 'string')
    : ['string', 'number', 'boolean'].includes(typeof value);

/**
 * From { query: 'flour', limit: 10, cursor: 'abc' } only { limit: 10 } is left: the query is kept
 * elsewhere and the cursor belongs to this one turn.
 */
const staticArgs = (input: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(input).filter(
      ([key, value]) => !QUERY_KEYS.includes(key) && !VOLATILE_KEYS.has(key) && isPlain(value),
    ),
  );

const union = (first: readonly string[] = [], second: readonly string[] = []) => [
  ...new Set([...first, ...second]),
];

/**
 * An argument stays if the second call lacks it or gives the same value. { limit: 10, lang: 'en' }
 * merged with { limit: 20 } leaves { lang: 'en' }. Arguments that only the second call has are not
 * taken over, so a dropped one cannot come back through a third call.
 */
const merged = (first: SketchOp, second: SketchOp): SketchOp => ({
  ...first,
  queries: union(first.queries, second.queries),
  followUpQueries: union(first.followUpQueries, second.followUpQueries),
  instanceQueries: union(first.instanceQueries, second.instanceQueries),
  itemKeys: union(first.itemKeys, second.itemKeys),
  toolArgs: Object.fromEntries(
    Object.entries(first.toolArgs).filter(
      ([key, value]) =>
        !(key in second.toolArgs) || JSON.stringify(value) === JSON.stringify(second.toolArgs[key]),
    ),
  ),
  callCount: first.callCount + second.callCount,
});

/**
 * The connection is part of the key, so the same tool on two accounts stays two operations.
 */
const toolKey = ({ tool }: SketchOp) => JSON.stringify([tool?.name, tool?.connectionId]);

/** One operation for each tool, where its first stood. */
const mergeByTool = (ops: readonly SketchOp[]): SketchOp[] =>
  [...Map.groupBy(ops, toolKey).values()].map((group) => group.reduce(merged));

const opOf = (type: SketchOp['type'], fields: Partial<SketchOp> = {}): SketchOp => ({
  type,
  queries: [],
  followUpQueries: [],
  itemKeys: [],
  toolArgs: {},
  callCount: 0,
  ...fields,
});

/** The calls that went well. One that failed or was refused shows nothing of the job. */
function callsOf(trace: readonly Record<string, unknown>[]) {
  // An event may stand in the trace by itself or wrapped in an agent_event entry; both are brought
  // to one shape.
  const events = trace.map((entry) => (entry.type === 'agent_event' ? entry.event : entry)).filter(isRecord);
  // Results are tied to their calls by id. A missing outcome counts as ok, but an output with an
  // error in it does not.
  const succeeded = new Set(
    events
      .filter(({ type, outcome = 'ok' }) => type === 'tool_result' && outcome === 'ok')
      .filter(({ output }) => !(isRecord(output) && output.error))
      .map(({ id }) => id),
  );
  return events.flatMap(({ type, tool: qualified, input, id }) => {
    if (type !== 'tool_call' || typeof qualified !== 'string' || !succeeded.has(id)) return [];
    const tool = normalizeToolName(qualified);
    return { qualified, tool, role: roleOf(tool), input: isRecord(input) ? input : {} };
  });
}

type Call = ReturnType<typeof callsOf>[number];

/** What a tool declares holds over its name; of one that declares nothing, only a reader's name is believed. */
function actsOutside({ qualified, tool, role }: Call): boolean {
  if (tool.kind === 'builtin_tool') return tool.name === 'send_room_reply';
  // The registry is asked by the qualified name, since the bare one no longer tells the
  // connection.
  const effect = toolRegistry.getSideEffects(qualified);
  return effect ? !isReadOnlySideEffect(effect) : role === 'unknown';
}

/** Whether the owner's words hold the page's host, or one below it, as a whole: "me.com" does not stand in "acme.com". */
function namesHostOf(ask: string, url: string): boolean {
  const host = URL.parse(url)?.host;
  // Slashes split the words, so a pasted link still gives its host as a word of its own. The dot
  // set before both sides makes the match begin at a whole label.
  const words = ask.toLowerCase().split(/[^\p{L}\d.:-]+/u);
  return words.some((word) => `.${word.replace(/[.:-]+$/, '')}`.endsWith(`.${host}`));
}

/**
 * A list under a key is spread out, so one call can contribute several queries.
 */
const textsAt = (input: Record<string, unknown>, keys: readonly string[]) =>
  keys.flatMap((key) => input[key]).flatMap((value) => textOf(value) ?? []);

function retrievalOps(calls: readonly Call[], ask: string): SketchOp[] {
  // Holds the tools that have already made a general search. With hasRead it tells a first search
  // from one that follows on from reading, so the calls must be gone through in the order of the
  // trace.
  const searched = new Set<string>();
  let hasRead = false;
  const ops = calls.flatMap(({ qualified, tool, role, input }) => {
    const call = { tool, toolArgs: staticArgs(input), callCount: 1 };
    if (role === 'fetch') {
      // The set only grows, so once this is true a later fetch cannot make it false again.
      hasRead = searched.size > 0;
      // Only a page that the owner has named is read again and again.
      const queries = textsAt(input, ['url']).filter((url) => namesHostOf(ask, url));
      return opOf('fetch_records', { ...call, queries, itemKeys: textsAt(input, ITEM_KEYS) });
    }
    if (role !== 'search') return [];
    const all = textsAt(input, QUERY_KEYS);
    const instanceQueries = all.filter((query) => instanceMarkers(query, ask).length > 0);
    const general = all.filter((query) => !instanceQueries.includes(query));
    // Search, read, then search with the same tool gives a follow-up. A different tool used for
    // the first time after the reading still counts as a source of its own.
    const isFollowUp = hasRead && searched.has(qualified);
    // This must come after the follow-up test; otherwise a tool's first search after a read would
    // count as following itself.
    if (general.length > 0) searched.add(qualified);
    return opOf('search_records', {
      ...call,
      instanceQueries,
      ...(isFollowUp ? { followUpQueries: general } : { queries: general }),
    });
  });
  return mergeByTool(ops);
}

/** A run outside the room cannot write the room's own cards: only a pack's records become cards again. */
function deliveryOf(calls: readonly Call[], replyText: string): SketchOp | undefined {
  // The first result that names a record type decides, whether it stands in emitAs or directly in
  // the input. Without both pack and type, any result or non-blank reply becomes a document.
  const results = calls.filter(({ role }) => role === 'result');
  const { packId, recordType } =
    results.map(({ input }) => (isRecord(input.emitAs) ? input.emitAs : input)).find((as) => as.recordType) ??
    {};
  if (packId && recordType) return opOf('emit_records', { toolArgs: { packId, recordType } });
  return results.length > 0 || replyText.trim() !== '' ? opOf('draft_artifact') : undefined;
}

interface Projection extends Pick<Sketch, 'ask' | 'provenance'> {
  trace: readonly Record<string, unknown>[];
  replyText: string;
}

/** Find, skip what is known, read, judge, keep, deliver: whatever order the room took. */
export function projectSketch({ trace, ask, replyText, provenance }: Projection): Sketch {
  const calls = callsOf(trace);
  const retrievals = retrievalOps(calls, ask);
  // A tool that only looked up single items is dropped. One called without any query text, such as
  // a plain listing, stays.
  const searches = retrievals.filter(
    ({ type, queries, instanceQueries = [] }) =>
      type === 'search_records' && (queries.length > 0 || instanceQueries.length === 0),
  );
  const reads = retrievals.filter(({ type }) => type === 'fetch_records');
  const delivery = deliveryOf(calls, replyText);
  // After a search, known items are filtered out before anything is read. Without one, the named
  // pages have to be read first, because until then there is nothing to filter.
  const ops = [
    ...(searches.length > 0
      ? [...searches, opOf('filter_unseen'), ...reads]
      : [...reads.filter(({ queries }) => queries.length > 0), opOf('filter_unseen')]),
    opOf('rank_records'),
    opOf('stage_records'),
    ...(delivery ? [delivery] : []),
  ];
  const isAskedToRepeat = parseCadence(ask) !== null || /\b(?:watch|monitor|keep an eye)\b/i.test(ask);
  const archetype = isAskedToRepeat ? 'monitoring_watcher' : 'record_pipeline';
  const constraints = calls
    .filter(({ tool }) => tool.name === 'remember_rule')
    .flatMap(({ input }) => textsAt(input, ['rule']));
  const job = { ask, archetype, ops, constraints, provenance } as const;
  const sketch = { ...job, signature: computeSignature(job), thin: false };

  // This is tested first, so a turn that both acted outside and searched nothing is given this
  // reason.
  if (calls.some(actsOutside)) {
    const skipReason =
      'This reply sent or changed something outside Tavrin. Only finding and reporting can be learned: build this one under Workflows.';
    return { ...sketch, skipReason };
  }
  if (retrievals.length === 0)
    return { ...sketch, skipReason: 'This reply searched no source, so there is nothing to repeat.' };
  // If neither a search nor a named page is left, the list starts with filter_unseen, which has no
  // tool.
  if (!ops[0]?.tool) {
    const thinReason = 'This reply looked up particular items, which would be the same every time.';
    return { ...sketch, thin: true, thinReason };
  }
  // One search for a one-time question is thin; the same search under a request to watch something
  // is a job.
  const work = calls.filter(({ role }) => role !== 'internal' && role !== 'unknown');
  return { ...sketch, thin: work.length === 1 && !isAskedToRepeat };
}
