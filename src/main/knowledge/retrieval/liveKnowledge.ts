import { and, eq, inArray, ne, type SQL, sql } from 'drizzle-orm';
import { getDb, knowledgeClaims, knowledgeEntities, knowledgeProjections } from '#main/db/index.ts';
import { ownOrganizationEntityId } from '../company/organizationFacts.ts';
import { type KnowledgeProjection, USER_EDIT_GENERATOR } from '../graph/projections.ts';
import { outdatedSources } from './claimSources.ts';
import { listOf } from './TermSearch.ts';

// The graph repeats what documents, memories and chats said. What the owner has switched off or taken back
// there must not return through it.

const MAX_TITLE_CHARS = 80;

const sourcesOf = (type: 'claim' | 'entity', id: SQL): SQL => sql`
  knowledge_evidence evidence CROSS JOIN knowledge_sources source
    ON source.id = evidence.source_id AND evidence.target_id = ${id} AND evidence.target_type = ${type}`;

/** A forgotten source has no content, and of a changed document only the present text counts. */
const isWithdrawn = (): SQL => sql`(source.content = ''
  OR source.id IN ${listOf(outdatedSources())}
  OR EXISTS (SELECT 1 FROM knowledge_docs doc WHERE source.ref_table = 'knowledge_docs' AND doc.id = source.ref_id AND NOT doc.active)
  OR EXISTS (SELECT 1 FROM memory_items item WHERE source.ref_table = 'memory_items' AND item.id = source.ref_id AND NOT item.enabled))`;

/** Active, and either vouched for or not known from withdrawn sources alone. */
export const isClaimLive = (): SQL => sql`(
  knowledge_claims.status = 'active' AND (
    coalesce(knowledge_claims.authority, 'observed') <> 'observed'
    OR (SELECT coalesce(min(${isWithdrawn()}), 0) FROM ${sourcesOf('claim', sql`knowledge_claims.id`)}) = 0))`;

export const isEntityVouchedFor = (): SQL =>
  sql`(knowledge_entities.affirmed_at IS NOT NULL OR coalesce(knowledge_entities.authority, 'observed') <> 'observed')`;

/** Nobody knows which source an entity's note came from, so one withdrawn source or claim silences it. */
export const isNoteSound = (): SQL => sql`(${isEntityVouchedFor()} OR (
  NOT EXISTS (SELECT 1 FROM ${sourcesOf('entity', sql`knowledge_entities.id`)} WHERE ${isWithdrawn()})
  AND NOT EXISTS (
    SELECT 1 FROM knowledge_claims claim
    WHERE (claim.subject_entity_id = knowledge_entities.id OR claim.object_entity_id = knowledge_entities.id)
      AND claim.status IN ('archived', 'superseded', 'disputed'))))`;

/** Active, and not the owner's own organization, whose name and note only stand in for real ones. */
export const isEntityLive = (workspaceId: string): SQL | undefined =>
  and(
    eq(knowledgeEntities.status, 'active'),
    ne(knowledgeEntities.id, ownOrganizationEntityId(workspaceId) ?? ''),
  );

/** The pages of these ids, or those of these entities, that are not out of date. */
export function freshProjections(
  workspaceId: string,
  by: { ids: string[] } | { entityIds: string[] },
): KnowledgeProjection[] {
  const { id, kind, key, stale } = knowledgeProjections;
  const isWanted = 'ids' in by ? inArray(id, by.ids) : and(eq(kind, 'entity'), inArray(key, by.entityIds));
  return getDb()
    .select()
    .from(knowledgeProjections)
    .where(and(eq(knowledgeProjections.workspaceId, workspaceId), isWanted, eq(stale, false)))
    .all()
    .filter(
      (page) => page.kind !== 'entity' || page.generator === USER_EDIT_GENERATOR || restsOnLiveClaims(page),
    );
}

/** The flag `stale` is only set by a later sweep. */
const restsOnLiveClaims = ({ sourceClaimIds }: KnowledgeProjection): boolean =>
  !getDb()
    .select({ id: knowledgeClaims.id })
    .from(knowledgeClaims)
    .where(sql`${knowledgeClaims.id} IN ${listOf(sourceClaimIds)} AND NOT ${isClaimLive()}`)
    .get();

function humanizePredicate(predicate: string): string {
  const words = predicate
    .replaceAll(/(?<=\p{Ll})(?=\p{Lu})|[\s_.-]+/gu, ' ')
    .trim()
    .toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

export function claimTitle({ predicate, statement }: { predicate: string; statement: string }): string {
  const parts = [humanizePredicate(predicate), statement.replaceAll(/\s+/g, ' ').trim()];
  const title = parts.filter(Boolean).join(': ') || 'Claim';
  return title.length > MAX_TITLE_CHARS ? `${title.slice(0, MAX_TITLE_CHARS - 1).toWellFormed()}…` : title;
}
