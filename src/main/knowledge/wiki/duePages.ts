/** Keeps the pages of entities in step with their claims. */
import { getSqlite } from '#main/db/index.ts';
import { USER_EDIT_GENERATOR } from '../graph/projections.ts';

/** Flags the generated pages whose entity has gained or lost a claim since. */
export function flagOutdatedPages(workspaceId: string): void {
  getSqlite()
    .prepare(
      `UPDATE knowledge_projections AS page SET stale = 1
       WHERE workspace_id = ? AND kind = 'entity' AND stale = 0 AND generator IS NOT ? AND EXISTS (
         SELECT 1 FROM knowledge_claims WHERE subject_entity_id = page.key AND status <> 'candidate'
           AND iif(status = 'active', created_at, updated_at) > page.generated_at)`,
    )
    .run(workspaceId, USER_EDIT_GENERATOR);
}

/** The entities whose page is stale, or that a document names and that have none. The most mentioned first. */
export function entitiesDueAPage(workspaceId: string): { id: string; hasFacts: number }[] {
  flagOutdatedPages(workspaceId);
  return getSqlite()
    .prepare<[string, string], { id: string; hasFacts: number }>(
      `SELECT entity.id,
         EXISTS (SELECT 1 FROM knowledge_claims WHERE subject_entity_id = entity.id AND +status = 'active') AS hasFacts
       FROM knowledge_entities AS entity LEFT JOIN knowledge_projections AS page
         ON page.workspace_id = entity.workspace_id AND page.kind = 'entity' AND page.key = entity.id
       WHERE entity.workspace_id = ? AND status = 'active' AND type <> 'tool' AND iif(page.id IS NULL,
         EXISTS (SELECT 1 FROM knowledge_evidence WHERE target_id = entity.id AND target_type = 'entity'),
         page.stale AND page.generator IS NOT ?)
       ORDER BY mention_count DESC, entity.rowid`,
    )
    .all(workspaceId, USER_EDIT_GENERATOR);
}
