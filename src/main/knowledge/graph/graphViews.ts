/** The graph as the knowledge screens show it. */
import { and, count, desc, eq, gt, gte, inArray, isNotNull, ne, or, sql, type SQL } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import {
  getDb,
  getSetting,
  knowledgeClaims as claims,
  knowledgeDocs as docs,
  knowledgeEdges as edges,
  knowledgeEntities as entities,
  knowledgeProjections as projections,
} from '#main/db/index.ts';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { isGraphRefreshRunning } from '../refresh/graphRefresh.ts';
import { GRAPH_WATERMARK_KEY, obstacleToModelCalls } from '../refresh/intake.ts';
import { CO_OCCURS, MIN_COOCCURRENCE_WEIGHT } from '../refresh/limits.ts';
import type { KnowledgeClaim } from './claims.ts';
import { knowledgeCore } from './knowledgeCore.ts';
import { computeMentionEdges } from './mentionEdges.ts';

/**
 * When a workspace has more entities than this, those mentioned least drop out of the graph.
 */
const MAX_GRAPH_ENTITIES = 200;
const MAX_GRAPH_EDGES = 500;
/**
 * Applies to every relation but the co-occurrence one, which has its own minimum. A named edge of
 * weight 0.9 is not drawn, one of weight 1 is.
 */
const MIN_NAMED_EDGE_WEIGHT = 1;

/**
 * Entities that lost a merge are `superseded` and so fall out here, as do `stale` ones.
 */
const activeEntity = (workspaceId: string) =>
  and(eq(entities.workspaceId, workspaceId), eq(entities.status, 'active'));
const activeDoc = (workspaceId: string) => and(eq(docs.workspaceId, workspaceId), eq(docs.active, true));

export function getKnowledgeStats(workspaceId: string) {
  // Names the column in plain SQL because the table varies, so a table passed here must have a
  // `workspace_id` column. Without a condition, `and` drops the undefined part and every row of
  // the workspace counts.
  const countOf = (table: SQLiteTable, condition?: SQL): number =>
    getDb()
      .select({ rows: count() })
      .from(table)
      .where(and(sql`workspace_id = ${workspaceId}`, condition))
      .get()?.rows ?? 0;
  // One grouped query serves both the total and the split by type, so the two cannot disagree.
  const byType = getDb()
    .select({ type: entities.type, rows: count() })
    .from(entities)
    .where(activeEntity(workspaceId))
    .groupBy(entities.type)
    .all();
  // A document counts as pending when its `updatedAt` is strictly greater than this; one that
  // equals it counts as read.
  const watermark = getSetting(workspaceId, GRAPH_WATERMARK_KEY) ?? '';
  return {
    totalClaims: countOf(claims, ne(claims.status, 'candidate')),
    disputedClaims: countOf(claims, eq(claims.status, 'disputed')),
    totalEntities: byType.reduce((sum, { rows }) => sum + rows, 0),
    totalProjections: countOf(projections),
    staleProjections: countOf(projections, eq(projections.stale, true)),
    entitiesByType: Object.fromEntries(byType.map(({ type, rows }) => [type, rows])),
    edgeCount: countOf(edges),
    wikiCount: countOf(projections, eq(projections.kind, 'entity')),
    pendingSources: countOf(docs, and(eq(docs.active, true), gt(docs.updatedAt, watermark))),
    building: isGraphRefreshRunning(workspaceId),
    enrichmentEnabled: getKnowledgeFlag(workspaceId, 'knowledge.continuousGraph'),
    /** Without a model or budget the pending sources stay unread. */
    isHeldUp: obstacleToModelCalls(workspaceId) !== undefined,
  };
}

/** Scaffolding is tools, and what was mentioned once with nothing to show for it. */
export async function getGraph(workspaceId: string, includeScaffolding = false) {
  // A tool is out even when affirmed. Any other entity needs just one of the four signs: mentioned
  // once and never affirmed, it still shows if a single evidence row points at it.
  const isRealNode = and(
    ne(entities.type, 'tool'),
    or(
      isNotNull(entities.affirmedAt),
      gte(entities.mentionCount, 2),
      isNotNull(entities.authority),
      sql`EXISTS (SELECT 1 FROM knowledge_evidence WHERE target_id = knowledge_entities.id AND target_type = 'entity')`,
    ),
  );
  // The rowid settles ties in the mention count, so the same entities make the cut on each call.
  // The order matters further down too: computeMentionEdges gives a document's limited places to
  // earlier entities first.
  const nodes = getDb()
    .select()
    .from(entities)
    .where(and(activeEntity(workspaceId), includeScaffolding ? undefined : isRealNode))
    .orderBy(desc(entities.mentionCount), sql`rowid`)
    .limit(MAX_GRAPH_ENTITIES)
    .all();
  // Both ends of an edge must be among these ids, so no edge leads to a node that was cut by the
  // filter or the limit.
  const ids = nodes.map(({ id }) => id);
  const links = getDb()
    .select()
    .from(edges)
    .where(
      and(
        eq(edges.workspaceId, workspaceId),
        inArray(edges.fromEntityId, ids),
        // The plus sign keeps the planner from looking up every pair.
        inArray(sql`+${edges.toEntityId}`, ids),
        sql`${edges.weight} >= iif(${edges.relation} = ${CO_OCCURS}, ${MIN_COOCCURRENCE_WEIGHT}, ${MIN_NAMED_EDGE_WEIGHT})`,
      ),
    )
    .limit(MAX_GRAPH_EDGES)
    .all();
  // Only what is needed to list a document and tell its version. The text is fetched in
  // computeMentionEdges, and only for terms not yet searched in that version.
  const documents = getDb()
    .select({ id: docs.id, title: docs.title, folder: docs.folder, updatedAt: docs.updatedAt })
    .from(docs)
    .where(activeDoc(workspaceId))
    .all();
  // The one await in this function, and other work may run during it. The queries stand before it,
  // so nodes, edges and documents are read without a gap between them.
  const mentionEdges = await computeMentionEdges(workspaceId, nodes, documents);
  // Documents that name none of the shown entities are left out of the result.
  const mentioned = new Set(mentionEdges.map(({ docId }) => docId));
  const files = documents
    .filter(({ id }) => mentioned.has(id))
    .map(({ id, title, folder }) => ({ id, title, folder }));
  return { entities: nodes, edges: links, files, mentionEdges };
}

/**
 * Unlike getGraph, this has no limit and includes tools and entities mentioned only once.
 */
export const listEntities = (workspaceId: string) =>
  getDb()
    .select()
    .from(entities)
    .where(activeEntity(workspaceId))
    .orderBy(desc(entities.mentionCount), entities.canonicalName)
    .all();

export const listClaims = (workspaceId: string, status: KnowledgeClaim['status']) =>
  getDb()
    .select()
    .from(claims)
    .where(and(eq(claims.workspaceId, workspaceId), eq(claims.status, status)))
    .orderBy(desc(claims.updatedAt))
    .all();

/** Without the pages of entities that were merged, retired or forgotten. */
export function listProjections(workspaceId: string) {
  // Not run by itself: it becomes a subquery of the statement below. Topic pages skip the check
  // because their key is a topic such as `people`, not an entity id.
  const living = getDb().select({ id: entities.id }).from(entities).where(activeEntity(workspaceId));
  return getDb()
    .select()
    .from(projections)
    .where(
      and(
        eq(projections.workspaceId, workspaceId),
        or(eq(projections.kind, 'topic'), inArray(projections.key, living)),
      ),
    )
    .orderBy(projections.title)
    .all();
}

/**
 * The page row of a retired entity may still exist, so the entity's status is checked first.
 */
export const getWikiPage = (workspaceId: string, entityId: string) =>
  knowledgeCore.getEntity(entityId)?.status === 'active'
    ? knowledgeCore.findProjection(workspaceId, 'entity', entityId)
    : null;

/** The owner vouches for the entities of the claims. An unconfirmed company fact promotes none. */
export function affirmClaims(workspaceId: string, claimIds: readonly string[]): { affirmed: number } {
  // Unknown claim ids vanish, since flatMap flattens the empty array. The set makes an entity
  // count once: claims A–B and A–null give `affirmed: 2`, for A and B.
  const entityIds = new Set(
    claimIds
      .flatMap((id) => knowledgeCore.getClaim(id) ?? [])
      .filter((claim) => claim.workspaceId === workspaceId && claim.status !== 'candidate')
      .flatMap(({ subjectEntityId, objectEntityId }) => [subjectEntityId, objectEntityId])
      .filter((id) => id !== null),
  );
  for (const id of entityIds) knowledgeCore.affirmEntity(id);
  return { affirmed: entityIds.size };
}
