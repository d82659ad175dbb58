/** What has to go along when a source is forgotten or withdrawn. */
import { and, eq, inArray, ne, or } from 'drizzle-orm';
import {
  getDb,
  knowledgeClaims,
  knowledgeEdges,
  knowledgeEvidence,
  knowledgeSources,
} from '#main/db/index.ts';
import type { KnowledgeClaim } from './claims.ts';
import { updateEntity, type KnowledgeEntity } from './entities.ts';

/** No source that still stands says it. */
export const isUnbacked = (claimId: string): boolean =>
  !getDb()
    .select({ id: knowledgeEvidence.id })
    .from(knowledgeEvidence)
    .innerJoin(knowledgeSources, eq(knowledgeSources.id, knowledgeEvidence.sourceId))
    .where(and(eq(knowledgeEvidence.targetId, claimId), ne(knowledgeSources.content, '')))
    .get();

const hasLivingClaim = (condition: ReturnType<typeof and>): boolean =>
  getDb()
    .select({ id: knowledgeClaims.id })
    .from(knowledgeClaims)
    .where(and(condition, inArray(knowledgeClaims.status, ['active', 'disputed', 'candidate'])))
    .get() !== undefined;

export const isInLivingClaim = (entityId: string): boolean =>
  hasLivingClaim(
    or(eq(knowledgeClaims.subjectEntityId, entityId), eq(knowledgeClaims.objectEntityId, entityId)),
  );

/** An edge between a claim's two ends says the same as the claim, and has no status to retire it by. */
export function unlink({ workspaceId, subjectEntityId, objectEntityId }: KnowledgeClaim): void {
  if (!subjectEntityId || !objectEntityId) return;
  const ends = [subjectEntityId, objectEntityId];
  const joinsThem = and(
    inArray(knowledgeClaims.subjectEntityId, ends),
    inArray(knowledgeClaims.objectEntityId, ends),
  );
  if (hasLivingClaim(joinsThem)) return;
  const { fromEntityId, toEntityId } = knowledgeEdges;
  getDb()
    .delete(knowledgeEdges)
    .where(
      and(
        eq(knowledgeEdges.workspaceId, workspaceId),
        inArray(fromEntityId, ends),
        inArray(toEntityId, ends),
      ),
    )
    .run();
}

/** Without its names, or a later mention would land on it and stay hidden. */
export function retireEntity({ id, workspaceId }: KnowledgeEntity): void {
  updateEntity(id, { status: 'stale', canonicalName: '', aliases: '[]', summary: null });
  const { fromEntityId, toEntityId } = knowledgeEdges;
  getDb()
    .delete(knowledgeEdges)
    .where(and(eq(knowledgeEdges.workspaceId, workspaceId), or(eq(fromEntityId, id), eq(toEntityId, id))))
    .run();
}
