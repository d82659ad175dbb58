import { getSetting } from '#main/db/index.ts';
import type { FtsMatch } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('tool-relevance');

/** So many of the best matches stay, however weak they are. */
export const MIN_RELEVANT_TOOLS = 5;
/** Of the best match's rank. */
const RELEVANCE_CUTOFF_RATIO = 0.3;

/** Drops matches that are much weaker than the best one, where the workspace's setting asks for that. */
export function trimByRelevance(matches: FtsMatch[], workspaceId?: string): FtsMatch[] {
  if (workspaceId === undefined || getSetting(workspaceId, 'mcp_tool_relevance_cutoff') !== 'true') {
    return matches;
  }
  const byName = new Map<string, FtsMatch>();
  for (const match of matches) {
    const bareName = match.id.slice(match.id.indexOf(':') + 1);
    if (!byName.has(bareName)) byName.set(bareName, match);
  }
  const distinct = [...byName.values()];
  const best = distinct[0]?.rank ?? 0;
  // Ranks are negative, and the smallest is the best.
  if (distinct.length <= MIN_RELEVANT_TOOLS || best >= 0) return distinct;
  const threshold = best * RELEVANCE_CUTOFF_RATIO;
  const kept = distinct.filter(({ rank }, position) => position < MIN_RELEVANT_TOOLS || rank <= threshold);
  if (kept.length < matches.length) {
    const counts = { before: matches.length, distinct: distinct.length, kept: kept.length };
    log.info({ ...counts, best, threshold }, 'mcp_tool_relevance_trimmed');
  }
  return kept;
}
