/*
 * Tallies what a scan returned: the sessions in its window by tool, and the same sessions by
 * repository owner, with those of no known owner counted apart. It changes neither summaries nor
 * locations.
 */
import type { CodingTool } from '#shared/schemas/codingAgentsSection.ts';
import { ownerOfWork } from './gitLocation.ts';
import type { CodingScan } from './scanCodingLogs.ts';

/** How many sessions each repository owner accounts for: what the member chooses from. */
export interface OwnerPreview {
  owners: { owner: string; sessions: number }[];
  noRemoteSessions: number;
  sessions: Record<CodingTool, number>;
}

export function ownerPreview({
  summaries,
  locations,
  windowStart,
}: Pick<CodingScan, 'summaries' | 'locations' | 'windowStart'>): OwnerPreview {
  const sessions = { claude_code: 0, codex: 0 };
  const byOwner = new Map<string, number>();
  let noRemoteSessions = 0;
  for (const summary of summaries) {
    // Days compare as text. A session without a start day sorts before the window and is left out,
    // as is one that began earlier and ran on into it.
    if (summary.kind !== 'session' || (summary.startDay ?? '') < windowStart) continue;
    sessions[summary.tool]++;
    const owner = ownerOfWork(summary, locations);
    if (owner) byOwner.set(owner, (byOwner.get(owner) ?? 0) + 1);
    else noRemoteSessions++;
  }
  // Equal counts go by name, so the list does not depend on the order of the summaries.
  const owners = [...byOwner]
    .map(([owner, count]) => ({ owner, sessions: count }))
    .toSorted((one, other) => other.sessions - one.sessions || (one.owner < other.owner ? -1 : 1));
  return { owners, noRemoteSessions, sessions };
}
