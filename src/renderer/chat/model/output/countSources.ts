import { isRecord } from '#shared/isRecord.ts';
import type { ActivityState } from '../activity/activityState.ts';
import { collectToolCalls } from '../activity/toolCalls.ts';
import { extractSourceCitations } from './citations.ts';

/** How many pages and documents a reply read. The same page read twice is one. */
export function countSources(trace: ActivityState): number {
  const pages = collectToolCalls(trace).flatMap(({ tool, status, input }) =>
    tool === 'fetch_web' && status === 'done' && isRecord(input) ? [input.url] : [],
  );
  return new Set(pages).size + extractSourceCitations(trace).length;
}
