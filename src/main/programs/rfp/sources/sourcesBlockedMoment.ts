/*
 * Builds the room card that explains why no source can be searched, or gives null when no card is
 * due. The health of the sources supplies the reason and the list. Both are folded into one
 * problem key, which the pinned time, the card's id and the "Not now" door share, so a dismissal
 * holds for that key alone.
 */
import { pinRoomSourcesCard, type MomentFacts } from '#main/rooms/moments/index.ts';
import type { RfpBlockedReason } from '#shared/rfp/index.ts';
import { RFP_PROGRAM_ID, type MomentDoor } from '#shared/rooms/index.ts';
import { lastRfpScan } from '../scans/results/reports.ts';
import { rfpSourceHealth } from './readiness.ts';

function fixFor(reason: RfpBlockedReason | null): Pick<MomentDoor, 'label' | 'kind' | 'href'> {
  if (reason === 'signed_out') return { label: 'Sign in', kind: 'navigate', href: '/settings' };
  if (reason === 'status_unreachable') return { label: 'Check again', kind: 'recheck_sources' };
  // Also the answer for a null reason, not just for a missing key.
  return { label: 'Add keys', kind: 'navigate', href: '/settings?section=connections' };
}

/** Tells the owner that nothing can be searched. "Not now" hides only this very problem. */
export function sourcesBlockedMoment(workspaceId: string): MomentFacts | null {
  const { searchable, blockedReason: reason, sources } = rfpSourceHealth(workspaceId);
  if (searchable || lastRfpScan(workspaceId)?.finished === false) return null;
  const ids = sources.map(({ sourceTypeId }) => sourceTypeId).toSorted();
  // Sorted, so that the order of the sources cannot change the key: a null reason with `b` and `a`
  // gives `unknown:a,b`.
  const problemKey = `${reason ?? 'unknown'}:${ids.join(',')}`;
  const at = pinRoomSourcesCard(workspaceId, RFP_PROGRAM_ID, problemKey);
  if (!at) return null;
  return {
    id: `sources:${RFP_PROGRAM_ID}:${problemKey}`,
    type: 'setup_ask',
    at,
    payload: {
      step: 'sources_blocked',
      sourcesBlocked: { reason, sources: sources.map(({ label }) => label) },
    },
    doors: [
      { id: 'sources-fix', ...fixFor(reason), tone: 'primary' },
      { id: 'sources-not-now', label: 'Not now', kind: 'dismiss_sources', problemKey, tone: 'ghost' },
    ],
  };
}
