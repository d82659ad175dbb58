import { and, eq, or } from 'drizzle-orm';
import { agents, getDb, knowledgeClaims, knowledgeEdges, knowledgeEvidence } from '#main/db/index.ts';
import { writeEdge } from './mentionEdges.ts';
import { getEntity, isEstablished, namesOf, updateEntity, type KnowledgeEntity } from './entities.ts';
import { aliasesBeside } from './entityNames.ts';
import { findProjection, markProjectionStale, updateProjection } from './projections.ts';

/**
 * Gives the winner all that the loser had and leaves the loser `superseded` and nameless, so that no later
 * mention lands on it. False when nothing was done: what the owner has established never loses.
 */
export function mergeEntities(workspaceId: string, winnerId: string, loserId: string): boolean {
  const [winner, loser] = [winnerId, loserId]
    .map(getEntity)
    .filter((entity) => entity?.workspaceId === workspaceId && entity.status !== 'superseded');
  if (!winner || !loser || winnerId === loserId) return false;
  if (isEstablished(loser) || (winner.type === 'tool') !== (loser.type === 'tool')) return false;

  getDb().transaction(() => {
    updateEntity(winnerId, joined(winner, loser));
    updateEntity(loserId, { status: 'superseded', canonicalName: '', aliases: '[]' });
    moveClaimsAndEvidence(winnerId, loserId);
    moveEdges(workspaceId, winnerId, loserId);
    movePage(workspaceId, winnerId, loserId);
    movePins(workspaceId, winnerId, loserId);
  });
  return true;
}

const later = (a: string | null, b: string | null): string | null => (b && (!a || b > a) ? b : a);

const joined = (winner: KnowledgeEntity, loser: KnowledgeEntity): Partial<KnowledgeEntity> => ({
  aliases: JSON.stringify(aliasesBeside(winner.canonicalName, [...namesOf(winner), ...namesOf(loser)])),
  summary: winner.summary ?? loser.summary,
  confidence: Math.max(winner.confidence, loser.confidence),
  mentionCount: winner.mentionCount + loser.mentionCount,
  lastSeenAt: later(winner.lastSeenAt, loser.lastSeenAt) ?? winner.lastSeenAt,
  lastRetrievedAt: later(winner.lastRetrievedAt, loser.lastRetrievedAt),
});

function moveClaimsAndEvidence(winnerId: string, loserId: string): void {
  for (const side of ['subjectEntityId', 'objectEntityId'] as const) {
    getDb()
      .update(knowledgeClaims)
      .set({ [side]: winnerId })
      .where(eq(knowledgeClaims[side], loserId))
      .run();
  }
  getDb()
    .update(knowledgeEvidence)
    .set({ targetId: winnerId })
    .where(and(eq(knowledgeEvidence.targetType, 'entity'), eq(knowledgeEvidence.targetId, loserId)))
    .run();
}

/** Written anew, since the winner may have the same edge. An edge between the two says nothing any more. */
function moveEdges(workspaceId: string, winnerId: string, loserId: string): void {
  const edges = getDb()
    .delete(knowledgeEdges)
    .where(
      and(
        eq(knowledgeEdges.workspaceId, workspaceId),
        or(eq(knowledgeEdges.fromEntityId, loserId), eq(knowledgeEdges.toEntityId, loserId)),
      ),
    )
    .returning()
    .all();
  const moved = (id: string) => (id === loserId ? winnerId : id);
  for (const edge of edges) {
    const ends = { fromEntityId: moved(edge.fromEntityId), toEntityId: moved(edge.toEntityId) };
    if (ends.fromEntityId !== ends.toEntityId) writeEdge({ ...edge, ...ends });
  }
}

/** Neither page tells the whole any more. A winner without one inherits the loser's, edits included. */
function movePage(workspaceId: string, winnerId: string, loserId: string): void {
  const winnerPage = findProjection(workspaceId, 'entity', winnerId);
  const loserPage = findProjection(workspaceId, 'entity', loserId);
  if (winnerPage) markProjectionStale(winnerPage.id);
  if (loserPage) updateProjection(loserPage.id, { stale: true, key: winnerPage ? loserId : winnerId });
}

/** An agent that was given the loser on every turn would otherwise lose it without a word. */
function movePins(workspaceId: string, winnerId: string, loserId: string): void {
  const pinned = getDb()
    .select({ id: agents.id, pins: agents.linkedKnowledgeIds })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all();
  for (const { id, pins } of pinned) {
    if (!pins?.includes(`entity:${loserId}`)) continue;
    const moved = pins.map((pin) => (pin === `entity:${loserId}` ? `entity:${winnerId}` : pin));
    getDb()
      .update(agents)
      .set({ linkedKnowledgeIds: [...new Set(moved)] })
      .where(eq(agents.id, id))
      .run();
  }
}
