/*
 * Gathers the knowledge that an agent may use when it answers outsiders, and checks the scope it
 * acts in. A query is split into terms, and documents, memories, claims and entities are searched
 * with conditions on what is switched on or live and what the program may see. The hits are read
 * in full, turned into cited excerpts, ranked together and cut to a fixed number. The result is a
 * snapshot whose status tells evidence found from nothing found and from a failed search.
 */
import { and, eq, inArray, or, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { z } from 'zod';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import {
  agents,
  connections,
  getDb,
  knowledgeApplicability,
  knowledgeClaims,
  knowledgeDocs,
  knowledgeEntities,
  memoryItems,
  projects,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { KnowledgeApplicability } from '../docs/applicability.ts';
import { type ChannelKnowledgeSnapshot, evidence, type EvidenceItem, snapshotOf } from './channelSnapshot.ts';
import { claimTitle, isClaimLive, isEntityLive, isEntityVouchedFor, isNoteSound } from './liveKnowledge.ts';
import { queryTerms } from './queryTerms.ts';
import { bestFirst, type Found, idsOf, withScores } from './ranking.ts';
import { readDocs, readMemories } from './retrieveRelevantContext.ts';
import { isDocOn, isMemoryOn } from './switchedOn.ts';
import { type SearchedKind, TermSearch } from './TermSearch.ts';

const log = createLogger('project-knowledge');

/**
 * Asked of each search, and once more of the documents that are always on. Up to 30 candidates can
 * therefore compete for the 14 places.
 */
const MAX_OF_A_KIND = 6;
const MAX_ITEMS = 14;

const ChannelAgentScopeSchema = z.object({
  workspaceId: z.string().min(1),
  programId: z.string().min(1),
  agentId: z.string().min(1),
  connectionId: z.string().min(1),
});
export type ChannelAgentScope = z.infer<typeof ChannelAgentScopeSchema>;
/**
 * Evidence does not depend on the connection, so building a snapshot neither takes nor checks one.
 */
type Owner = Omit<ChannelAgentScope, 'connectionId'>;

/**
 * The workspace must exist, the agent must belong to it and the program must be known there. All
 * three failures give the same message.
 */
export function validateProjectKnowledgeOwner(workspaceId: string, programId: string, agentId: string): void {
  const db = getDb();
  const isValid =
    db.select({ id: projects.id }).from(projects).where(eq(projects.id, workspaceId)).get() &&
    db
      .select({ id: agents.id })
      .from(agents)
      .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId)))
      .get() &&
    programDirectory.hasProgram(workspaceId, programId);
  if (!isValid) throw new Error('Invalid project knowledge scope');
}

/**
 * The shape is checked first, so a missing or empty id throws a parse error before the database is
 * asked.
 */
export function validateChannelAgentScope(raw: unknown): ChannelAgentScope {
  const scope = ChannelAgentScopeSchema.parse(raw);
  validateProjectKnowledgeOwner(scope.workspaceId, scope.programId, scope.agentId);
  // Connections belong to the installation, whatever workspace their row names.
  if (
    !getDb()
      .select({ id: connections.id })
      .from(connections)
      .where(eq(connections.id, scope.connectionId))
      .get()
  ) {
    throw new Error('Invalid channel agent project scope');
  }
  return scope;
}

/**
 * The evidence for one turn of an agent that answers outsiders. It comes only from what the owner has given to
 * the program and from confirmed company facts, and no model has a say. A scope that is not valid throws; a
 * search that fails gives a snapshot that says so.
 */
export function buildChannelKnowledgeSnapshot(owner: Owner, query: string): ChannelKnowledgeSnapshot {
  // Stands outside the `try`: inside it, an invalid scope would be caught and pass for a failed
  // search.
  validateProjectKnowledgeOwner(owner.workspaceId, owner.programId, owner.agentId);
  try {
    const items = gatherEvidence(owner, query);
    return snapshotOf(items, items.length > 0 ? 'ok' : 'empty');
  } catch (err) {
    log.warn({ err, workspaceId: owner.workspaceId }, 'Project knowledge retrieval failed');
    return snapshotOf([], 'error');
  }
}

function gatherEvidence({ workspaceId, programId }: Owner, query: string): EvidenceItem[] {
  const db = getDb();
  // Used twice: to search, and to choose the excerpt of each hit.
  const terms = queryTerms(query);
  // The conditions go into the search itself. Nothing later in this function checks permission
  // again, so each kind has to bring its own here.
  const find = (kind: SearchedKind, ...conditions: (SQL | undefined)[]): Found[] =>
    new TermSearch(kind, terms).best(MAX_OF_A_KIND, workspaceId, ...conditions);
  // Items with an applicability row of this type in the workspace. Without a condition a row for
  // any program counts, which is how a fact that was given to somebody is recognized.
  const scoped = (id: SQLiteColumn, type: KnowledgeApplicability['targetType'], condition?: SQL) => {
    const { targetId, targetType } = knowledgeApplicability;
    const ofType = and(eq(knowledgeApplicability.workspaceId, workspaceId), eq(targetType, type), condition);
    return inArray(id, db.select({ targetId }).from(knowledgeApplicability).where(ofType));
  };
  const given = (id: SQLiteColumn, type: KnowledgeApplicability['targetType']) =>
    scoped(id, type, inArray(knowledgeApplicability.scopeKey, ['*', `program:${programId}`]));
  // A confirmed fact is every program's, unless the owner has given it to another.
  const givenOrConfirmed = (id: SQLiteColumn, type: KnowledgeApplicability['targetType'], isConfirmed: SQL) =>
    or(given(id, type), and(isConfirmed, sql`NOT (${scoped(id, type)})`));

  const isGivenDoc = and(isDocOn(), given(knowledgeDocs.id, 'knowledge_doc'));
  const docs = find('knowledge_doc', isGivenDoc);
  // These come along whatever the question is, so a query that matches nothing can still give
  // evidence. Their score is 0, as no term speaks for them. The limit applies before duplicates
  // are removed: of six, two of which the search has found already, four are added.
  const always = db
    .select({ id: knowledgeDocs.id, score: sql<number>`0` })
    .from(knowledgeDocs)
    .where(
      and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.activationMode, 'always'), isGivenDoc),
    )
    .orderBy(knowledgeDocs.sortOrder, knowledgeDocs.id)
    .limit(MAX_OF_A_KIND)
    .all()
    .filter(({ id }) => !idsOf(docs).includes(id));
  // Memories have no confirmed variant: without being given, none gets in.
  const memories = find('memory', isMemoryOn(), given(memoryItems.id, 'memory_item'));
  // Where `authority` is null the comparison is null as well, so such a claim counts as
  // unconfirmed and must have been given.
  const claims = find(
    'claim',
    isClaimLive(),
    givenOrConfirmed(knowledgeClaims.id, 'knowledge_claim', sql`authority <> 'observed'`),
  );
  // The note is what gets quoted, so it has to be sound in addition to the entity being live.
  const entities = find(
    'knowledge_entity',
    isEntityLive(workspaceId),
    isNoteSound(),
    givenOrConfirmed(knowledgeEntities.id, 'knowledge_entity', isEntityVouchedFor()),
  );

  // Keeps the score on the item, since all kinds are ranked together by it afterwards. A missing
  // authority is cited as "observed".
  const cite = (
    kind: string,
    { id, score }: Found,
    title: string,
    content: string,
    authority: string | null,
  ) => ({
    ...evidence(kind, id, title, content, authority ?? 'observed', score, terms).item,
    score,
  });
  // The search returns ids and scores only. The rows are read here and get their scores back
  // through `withScores`.
  const claimRows = db
    .select()
    .from(knowledgeClaims)
    .where(inArray(knowledgeClaims.id, idsOf(claims)))
    .all();
  const entityRows = db
    .select()
    .from(knowledgeEntities)
    .where(inArray(knowledgeEntities.id, idsOf(entities)))
    .all();
  // Items with an empty excerpt are dropped before the cut, so they take none of the places.
  return bestFirst([
    ...readDocs([...docs, ...always]).map((doc) =>
      cite('knowledge_doc', doc, doc.name, doc.text(), 'document'),
    ),
    ...readMemories(memories).map((memory) => cite('memory_item', memory, memory.name, memory.text(), null)),
    ...withScores(claims, claimRows).map((claim) =>
      cite('knowledge_claim', claim, claimTitle(claim), claim.statement, claim.authority),
    ),
    ...withScores(entities, entityRows).map((entity) => {
      const { canonicalName: name, summary, affirmedAt, authority } = entity;
      // An entity can be affirmed by its date alone. With `affirmedAt` set and a null authority it
      // would be cited as "observed", so it is raised to "user_confirmed"; any other authority is
      // kept as it stands.
      const isAffirmedOnly = affirmedAt !== null && (authority ?? 'observed') === 'observed';
      return cite(
        'knowledge_entity',
        entity,
        name,
        summary || name,
        isAffirmedOnly ? 'user_confirmed' : authority,
      );
    }),
  ])
    .filter(({ excerpt }) => excerpt !== '')
    .slice(0, MAX_ITEMS);
}
