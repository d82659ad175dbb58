import { sql } from 'drizzle-orm';
import { getDb, knowledgeEdges, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

export interface EdgeInput {
  workspaceId: string;
  fromEntityId: string;
  toEntityId: string;
  relation: string;
  weight?: number;
  derivedFromClaimId?: string | null;
}

/** An edge that stands already keeps the greater weight. An edge from an entity to itself is not refused. */
export function writeEdge(edge: EdgeInput): string {
  const { workspaceId, fromEntityId, toEntityId, relation, weight } = knowledgeEdges;
  return getDb()
    .insert(knowledgeEdges)
    .values({ ...edge, id: generateId(), createdAt: timestamp() })
    .onConflictDoUpdate({
      target: [workspaceId, fromEntityId, toEntityId, relation],
      set: { weight: sql`max(${weight}, excluded.weight)` },
    })
    .returning({ id: knowledgeEdges.id })
    .get().id;
}
