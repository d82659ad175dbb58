/*
 * Asks two sources about a query: the text search over documents, memories, skills and artifacts,
 * and the graph where it is enabled. Both run side by side, and their results are merged into one
 * answer with a status and counts. Whatever is thrown on the way ends in the single catch, which
 * gives back empty lists. An error that the graph reports in its result instead of throwing keeps
 * all that was found and only changes the status.
 */
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type GraphItem, type GraphOptions, knowledgeRetriever } from './knowledgeRetriever.ts';
import type { RerankOptions } from './rerankCandidates.ts';
import {
  type ContextLimits,
  type IsWanted,
  emptyContext,
  type RelevantContext,
  retrieveRelevantContext,
} from './retrieveRelevantContext.ts';

const log = createLogger('knowledge-retrieval');

export interface KnowledgeRequest extends Omit<GraphOptions, 'limit'> {
  workspaceId: string;
  /** What the work is about, in words. */
  query: string;
  /** Left out, the workspace's flag decides. */
  includeGraph?: boolean;
  rerankOptions?: RerankOptions;
  limits?: ContextLimits & { graph?: number };
  isWanted?: IsWanted;
}

export interface RelevantKnowledge extends RelevantContext {
  graph: GraphItem[];
  status: 'ok' | 'empty' | 'error';
  diagnostics: { smartItems: number; graphItems: number; graphEnabled: boolean; error?: string };
}

/** All that the workspace knows about a query. Never fails: see `status`. */
export async function retrieveKnowledge(request: KnowledgeRequest): Promise<RelevantKnowledge> {
  const { workspaceId, query, rerankOptions, limits = {}, isWanted, pinnedIds, agentId } = request;
  // Stands outside the try so that the catch can still report it. It stays false when reading the
  // flag throws.
  let graphEnabled = false;
  try {
    // An explicit false wins over the flag, which is read only when the caller left the choice
    // open.
    graphEnabled = request.includeGraph ?? getKnowledgeFlag(workspaceId, 'knowledge.retrieverV2');
    const [context, graph] = await Promise.all([
      retrieveRelevantContext(query, workspaceId, rerankOptions, limits, isWanted),
      graphEnabled
        ? knowledgeRetriever.retrieve(workspaceId, query, { limit: limits.graph, pinnedIds, agentId })
        : undefined,
    ]);
    // With the graph off this yields no items and no error, so the text search alone decides the
    // status.
    const { items = [], error } = graph ?? {};
    const smartItems = Object.values(context).flat().length;
    const diagnostics = {
      smartItems,
      graphItems: items.length,
      graphEnabled,
      ...(error !== undefined && { error }),
    };
    const foundStatus = smartItems + items.length > 0 ? 'ok' : 'empty';
    // The graph's error outranks what was found: 4 smart items with a failed graph give 'error',
    // yet the 4 are still in the lists.
    const status = error === undefined ? foundStatus : 'error';

    const record = { workspaceId, status, ...diagnostics, queryLength: query.length };
    if (status === 'error') log.warn(record, 'retrieveKnowledge: graph layer failed');
    else if (status === 'empty')
      log.warn(record, 'retrieveKnowledge: no knowledge matched (contributed nothing)');
    else log.debug(record, 'retrieveKnowledge: knowledge matched');
    return { ...context, graph: items, status, diagnostics };
  } catch (err) {
    log.warn({ err, workspaceId }, 'retrieveKnowledge failed (non-fatal) — returning error status');
    const error = err instanceof Error ? err.message : String(err);
    return {
      ...emptyContext(),
      graph: [],
      status: 'error',
      diagnostics: { smartItems: 0, graphItems: 0, graphEnabled, error },
    };
  }
}
