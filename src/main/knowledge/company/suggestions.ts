/** What waits for the owner's review: candidates, and entities of the graph that might be company facts. */
import { and, desc, eq, inArray, isNull, sql } from 'drizzle-orm';
import { agents, getDb, knowledgeEntities, playbooks } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { type EntityType, isEstablished } from '../graph/entities.ts';
import { appendEvent, dismissedSuggestionIds } from './ledger.ts';
import { requireEntity } from './stateEntities.ts';

const plain = (name: string): string => name.trim().toLowerCase();

/** The newest comes first. */
export function listStateCandidates(workspaceId: string) {
  const { id, type, canonicalName, summary, updatedAt, status } = knowledgeEntities;
  return getDb()
    .select({ id, type, name: canonicalName, summary, updatedAt })
    .from(knowledgeEntities)
    .where(and(eq(knowledgeEntities.workspaceId, workspaceId), eq(status, 'candidate')))
    .orderBy(desc(updatedAt), sql`rowid DESC`)
    .all();
}

/** The most mentioned comes first. */
export function listOrganicSuggestions(workspaceId: string, types: readonly EntityType[], limit = 12) {
  const dismissed = dismissedSuggestionIds(workspaceId);
  // Chats are full of these names, and extraction takes them for people and projects.
  const ownNames = new Set(
    [agents, playbooks]
      .flatMap((table) =>
        getDb().select({ name: table.name }).from(table).where(eq(table.workspaceId, workspaceId)).all(),
      )
      .map(({ name }) => plain(name)),
  );
  const { id, canonicalName, type, summary, mentionCount, status, authority, affirmedAt } = knowledgeEntities;
  return getDb()
    .select({ id, name: canonicalName, type, summary, mentionCount })
    .from(knowledgeEntities)
    .where(
      and(
        eq(knowledgeEntities.workspaceId, workspaceId),
        inArray(type, types),
        eq(status, 'active'),
        isNull(authority),
        isNull(affirmedAt),
      ),
    )
    .orderBy(desc(mentionCount), sql`rowid`)
    .all()
    .filter((entity) => !dismissed.has(entity.id) && !ownNames.has(plain(entity.name)))
    .slice(0, limit);
}

/** For good. The entity stays in the graph. */
export function dismissSuggestion(workspaceId: string, entityId: string): void {
  const entity = requireEntity(workspaceId, entityId);
  if (isEstablished(entity)) {
    throw new ServiceError('BAD_REQUEST', 'company-state: a company fact is not a suggestion');
  }
  if (dismissedSuggestionIds(workspaceId).has(entityId)) return;
  appendEvent({ workspaceId, entityId, eventType: 'suggestion_dismissed', newValue: entity.canonicalName });
}
