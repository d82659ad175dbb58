/** What the graph knows of one entity, as a page and as the message from which a model writes one. */
import { and, eq, sql } from 'drizzle-orm';
import { getDb, knowledgeEdges, knowledgeEntities } from '#main/db/index.ts';
import type { KnowledgeEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { isOvertaken, outdatedSources, papersOfClaim, withPaper } from '../retrieval/claimSources.ts';

/**
 * Only the static page is cut. With 20 standing claims it shows the first 15 in the order of
 * `listClaimsForEntity`, while `perEntityInput` and `factDigest` pass on all 20.
 */
const MAX_STATIC_FACTS = 15;
const MAX_STATIC_EDGES = 15;

/** Without what a newer paper has changed. */
export function factLines({ id }: KnowledgeEntity): string[] {
  // Read once and used for every claim, so that all lines are judged by the same state.
  const outdated = outdatedSources();
  return knowledgeCore.listClaimsForEntity(id).flatMap((claim) => {
    const papers = papersOfClaim(claim.id, outdated);
    // An empty array makes `flatMap` drop the claim. The result may be empty even when the entity
    // has claims, which is why the callers have a text for no facts.
    return isOvertaken(claim, papers, outdated) ? [] : `- ${withPaper(claim.statement, papers)}`;
  });
}

/** The outgoing edges. One whose target is gone, or has lost its name, has no `target`. */
const relationships = ({ id, workspaceId }: KnowledgeEntity) =>
  getDb()
    .select({ relation: knowledgeEdges.relation, target: knowledgeEntities.canonicalName })
    .from(knowledgeEdges)
    .leftJoin(
      knowledgeEntities,
      and(
        eq(knowledgeEntities.id, knowledgeEdges.toEntityId),
        eq(knowledgeEntities.workspaceId, workspaceId),
      ),
    )
    .where(and(eq(knowledgeEdges.workspaceId, workspaceId), eq(knowledgeEdges.fromEntityId, id)))
    .orderBy(sql`${knowledgeEdges}.rowid`)
    .all()
    .map(({ relation, target }) => ({ relation: relation.replaceAll('_', ' '), target }));

export function staticPage(entity: KnowledgeEntity): string {
  const facts = factLines(entity).slice(0, MAX_STATIC_FACTS);
  const edges = relationships(entity).slice(0, MAX_STATIC_EDGES);
  // Links stand in the double brackets that wiki pages use, but no edges are drawn from them: a
  // static page never goes through `persistPage`.
  const links = edges.flatMap(({ relation, target }) => (target ? `- [[${target}]] — ${relation}` : []));
  // Each section ends with an empty string, so the joined page ends with a line break, even when
  // the opening sentence is all there is.
  return [
    entity.summary?.trim() || `${entity.canonicalName} is tracked in the workspace knowledge graph.`,
    '',
    ...(facts.length > 0 ? ['## Key Facts', ...facts, ''] : []),
    ...(edges.length > 0 ? ['## Relationships', ...links, ''] : []),
  ].join('\n');
}

const heading = ({ canonicalName, type }: KnowledgeEntity) => [`Entity: ${canonicalName}`, `Type: ${type}`];

/**
 * Nothing is cut here, and names stand without brackets, since the system prompt asks the model to
 * add them.
 */
export function perEntityInput(entity: KnowledgeEntity): string {
  const facts = factLines(entity);
  const links = relationships(entity).flatMap(({ relation, target }) =>
    target ? `- ${relation}: ${target}` : [],
  );
  return [
    ...heading(entity),
    ...(entity.summary ? [`Existing summary: ${entity.summary}`] : []),
    '',
    'Known facts (aggregated from multiple sources):',
    ...(facts.length > 0 ? facts : ['- (no structured facts yet)']),
    ...(links.length > 0 ? ['', 'Known relationships:', ...links] : []),
  ].join('\n');
}

/** An entity's facts as a source text. */
export function factDigest(entity: KnowledgeEntity): string {
  // Becomes the text that `#enrich` hands to the source path, so it carries neither summary nor
  // relationships.
  const facts = factLines(entity);
  return [...heading(entity), '', 'Known facts:', ...(facts.length > 0 ? facts : ['- (no facts yet)'])].join(
    '\n',
  );
}
