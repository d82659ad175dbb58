import { isRecord } from '#shared/isRecord.ts';
import type { ActivityState } from '../activity/activityState.ts';
import { collectToolCalls } from '../activity/toolCalls.ts';

/** What backs a statement of an answer; `[cite:N]` in the text means the one with that index. */
export interface Citation {
  index: number;
  /** The statement or figure. */
  metric: string;
  tool: string;
  query?: string;
  result?: unknown;
}

/** A document that an answer drew on. */
interface SourceCitation {
  name: string;
  kind: 'artifact' | 'context_file';
  activation: 'smart' | 'always';
  score?: number;
}

const CITING_TOOLS: ReadonlySet<string> = new Set(['output_artifact', 'output', 'cite_sources']);

export const extractCitationsFromTrace = (trace: ActivityState): Citation[] =>
  collectToolCalls(trace).flatMap(({ tool, result }) =>
    CITING_TOOLS.has(tool) && isRecord(result) && Array.isArray(result.citations)
      ? (result.citations as Citation[])
      : [],
  );

/** The documents that were loaded because they matched, and those that the agent opened; each name once. */
export function extractSourceCitations(trace: ActivityState): SourceCitation[] {
  const sources = new Map<string, SourceCitation>();
  const add = (source: SourceCitation) => {
    if (!sources.has(source.name)) sources.set(source.name, source);
  };
  for (const { kind, name, activation, score } of trace.contextItems) {
    if (activation !== 'smart' || (kind !== 'artifact' && kind !== 'context_file')) continue;
    add({ name, kind, activation, score });
  }
  for (const { tool, input, result } of collectToolCalls(trace)) {
    if (tool !== 'get_entity' || !isRecord(result) || result.entityType !== 'artifact') continue;
    // What is read to be changed is the work itself, not its source.
    if (isRecord(input) && input.forEditing === true) continue;
    if (typeof result.name === 'string' && result.name !== '') {
      add({ name: result.name, kind: 'artifact', activation: 'always' });
    }
  }
  return [...sources.values()];
}

/** How many pages and documents a reply read. The same page read twice is one. */
export function countSources(trace: ActivityState): number {
  const pages = collectToolCalls(trace).flatMap(({ tool, status, input }) =>
    tool === 'fetch_web' && status === 'done' && isRecord(input) ? [input.url] : [],
  );
  return new Set(pages).size + extractSourceCitations(trace).length;
}
