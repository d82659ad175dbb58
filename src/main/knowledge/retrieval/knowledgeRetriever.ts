import { and, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { agents, getDb, knowledgeClaims, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { getClaim } from '../graph/claims.ts';
import { isOvertaken, papersOfClaim, withPaper } from './claimSources.ts';
import { claimTitle, freshProjections, isClaimLive, isEntityLive, isNoteSound } from './liveKnowledge.ts';
import { originOf } from './originOf.ts';
import { passageOf } from './passageOf.ts';
import { queryTerms, type Term } from './queryTerms.ts';
import { bestFirst, type Found, idsOf, withScores } from './ranking.ts';
import { reinforce } from './reinforce.ts';
import { IN_TITLE, listOf, TermSearch } from './TermSearch.ts';
import { findTopicEntries } from './topicEntries.ts';

const DEFAULT_LIMIT = 5;
const CANDIDATE_FACTOR = 3;
/** A word in the names of more entities than this, such as "Inc", names none of them. */
const MAX_NAMESAKES = 12;
/** So many of the best claims are followed to their entities. */
const FOLLOWED_CLAIMS = 2;
const ONE_STEP_AWAY = 0.8;
/** A page or a note says what a thing is; a claim that holds the same words more likely is the answer. */
const ENTITY_WEIGHT = 0.8;
const MAX_ENTITIES = 2;
const MAX_TOPIC_ENTRIES = 3;
const PINNED_ENTITY_WEIGHT = 1.2;
/** The part of a claim's score that depends on how sure it is. */
const CONFIDENCE_SHARE = 0.25;
const PAGE_CHARS = 1500;

/** What the owner told or corrected is found among the memories, in the same words. */
const IS_NO_MEMORY = sql`NOT EXISTS (
  SELECT 1 FROM knowledge_memory_compat mirror JOIN memory_items item ON item.id = mirror.memory_item_id
  WHERE mirror.workspace_id = knowledge_claims.workspace_id AND mirror.target_type = 'claim'
    AND mirror.target_id = knowledge_claims.id AND item.type = 'preference')`;

export interface GraphItem extends Found {
  /** Also stands in front of the id: "claim:…". */
  kind: 'claim' | 'projection' | 'entity';
  title: string;
  content: string;
  /** The knowledge documents that alone say so. */
  paperIds?: string[];
  /** Where no document says so. */
  origin?: string;
}

export interface GraphOptions {
  limit?: number | undefined;
  /** What the asker has in any case, with the kind in front. It takes none of the places. */
  pinnedIds?: readonly string[] | undefined;
  /** Whose pins count when none are given. */
  agentId?: string | undefined;
}

export interface GraphResult {
  items: GraphItem[];
  /** The entities whose claims were looked at: those that the query names, and those one step away. */
  expandedEntityIds: string[];
  error?: string;
}

export class KnowledgeRetriever {
  /** What the graph knows about a query, best first. Never fails: see `error`. */
  async retrieve(workspaceId: string, query: string, options: GraphOptions = {}): Promise<GraphResult> {
    try {
      const result = search(workspaceId, queryTerms(query), options);
      const now = timestamp();
      if (result.items.length > 0) setImmediate(() => reinforce(result.items, now));
      return result;
    } catch (err) {
      return { items: [], expandedEntityIds: [], error: err instanceof Error ? err.message : String(err) };
    }
  }
}

export const knowledgeRetriever = new KnowledgeRetriever();

function search(workspaceId: string, terms: Term[], options: GraphOptions): GraphResult {
  const { limit = DEFAULT_LIMIT, agentId, pinnedIds = pinsOf(workspaceId, agentId) } = options;
  if (terms.length === 0 || limit <= 0) return { items: [], expandedEntityIds: [] };
  const entitySearch = new TermSearch('knowledge_entity', terms);
  const { found, expandedEntityIds } = findClaims(workspaceId, terms, entitySearch, limit * CANDIDATE_FACTOR);
  const ranked = bestFirst([
    ...claimItems(found, pinnedIds),
    ...topicItems(workspaceId, terms),
    ...entityItems(
      workspaceId,
      terms,
      entitySearch.best(MAX_ENTITIES, workspaceId, isEntityLive(workspaceId)),
    ),
  ]);
  // The same sentence may have been filed under two predicates.
  const distinct = ranked.filter(
    (item, place) => ranked.findIndex(({ content }) => content === item.content) === place,
  );
  let places = limit;
  return { items: distinct.filter(({ id }) => pinnedIds.includes(id) || places-- > 0), expandedEntityIds };
}

function pinsOf(workspaceId: string, agentId: string | undefined): string[] {
  if (!agentId) return [];
  const isAgent = and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId));
  return getDb().select({ pins: agents.linkedKnowledgeIds }).from(agents).where(isAgent).get()?.pins ?? [];
}

function findClaims(workspaceId: string, terms: Term[], entitySearch: TermSearch, most: number) {
  const claimSearch = new TermSearch('claim', terms);
  const best = (limit: number) => claimSearch.best(limit, workspaceId, isClaimLive(), IS_NO_MEMORY);
  const expanded = new Set<string>();

  // A claim is about its entities under each of their names, also where it says "they".
  for (const term of terms.filter(({ role }) => role !== 'light')) {
    const named = getDb().all<{ id: string }>(sql`
      SELECT id FROM knowledge_entities NOT INDEXED
      WHERE rowid IN ${listOf(entitySearch.titledWith(term))} AND workspace_id = ${workspaceId} AND ${isEntityLive(workspaceId)}
      LIMIT ${MAX_NAMESAKES + 1}`);
    if (named.length === 0 || named.length > MAX_NAMESAKES) continue;
    claimSearch.credit(term, claimRowsAbout(idsOf(named)), IN_TITLE);
    for (const { id } of named) expanded.add(id);
  }

  // "Our acrylic supplier's phone": one claim says who that is, another has the number.
  const first = best(most);
  let hasFollowed = false;
  for (const { id, rowid } of first.slice(0, FOLLOWED_CLAIMS)) {
    const held = claimSearch.termsIn(rowid);
    const isOpen = (term: Term) => term.role !== 'light' && !held.includes(term);
    const { subjectEntityId, objectEntityId } = getClaim(id) ?? {};
    const entityIds = [subjectEntityId, objectEntityId].filter((end) => typeof end === 'string');
    // Only what answers the rest of the question, not all that is known of the entity.
    const answering = claimRowsAbout(entityIds).filter((other) => claimSearch.termsIn(other).some(isOpen));
    if (answering.length === 0) continue;
    hasFollowed = true;
    for (const term of held) claimSearch.credit(term, answering, ONE_STEP_AWAY);
    for (const entityId of entityIds) expanded.add(entityId);
  }
  return { found: hasFollowed ? best(most) : first, expandedEntityIds: [...expanded] };
}

const claimRowsAbout = (entityIds: string[]): number[] =>
  getDb()
    .select({ rowid: sql<number>`rowid` })
    .from(knowledgeClaims)
    .where(
      or(
        inArray(knowledgeClaims.subjectEntityId, entityIds),
        inArray(knowledgeClaims.objectEntityId, entityIds),
      ),
    )
    .all()
    .map(({ rowid }) => rowid);

function claimItems(found: Found[], pinnedIds: readonly string[]): GraphItem[] {
  const { id, predicate, statement, confidence, authority, subjectEntityId } = knowledgeClaims;
  const { objectValue, objectEntityId } = knowledgeClaims;
  const rows = getDb()
    .select({
      id,
      predicate,
      objectValue,
      objectEntityId,
      statement,
      confidence,
      authority,
      subjectEntityId,
      subject: knowledgeEntities.canonicalName,
    })
    .from(knowledgeClaims)
    .leftJoin(knowledgeEntities, eq(knowledgeEntities.id, subjectEntityId))
    .where(inArray(id, idsOf(found)))
    .all();
  return withScores(found, rows).flatMap((claim): GraphItem[] => {
    const papers = papersOfClaim(claim.id);
    if (isOvertaken(claim, papers)) return [];
    const sureness = claim.authority && claim.authority !== 'observed' ? 1 : claim.confidence;
    const pinWeight = pinnedIds.includes(`entity:${claim.subjectEntityId}`) ? PINNED_ENTITY_WEIGHT : 1;
    const namesSubject =
      !claim.subject || claim.statement.toLowerCase().includes(claim.subject.toLowerCase());
    const told = namesSubject ? claim.statement : `${claim.statement} (about ${claim.subject})`;
    return [
      {
        id: `claim:${claim.id}`,
        kind: 'claim',
        title: claimTitle(claim),
        content: withPaper(told, papers),
        score: Math.min(1, claim.score * pinWeight * (1 - CONFIDENCE_SHARE * (1 - sureness))),
        ...(papers.length > 0 ? { paperIds: idsOf(papers) } : { origin: originOf(claim.id) }),
      },
    ];
  });
}

/** Of a topic document only the entries that fit. */
function topicItems(workspaceId: string, terms: Term[]): GraphItem[] {
  const items = new Map<string, GraphItem>();
  for (const { page, title, content, score } of findTopicEntries(workspaceId, terms, MAX_TOPIC_ENTRIES)) {
    const text = `${title}: ${passageOf(content, terms, PAGE_CHARS / MAX_TOPIC_ENTRIES)}`;
    const item = items.get(page.id);
    if (item) item.content += `\n${text}`;
    else
      items.set(page.id, {
        id: `projection:${page.id}`,
        kind: 'projection',
        title: page.title,
        content: text,
        origin: originOf(page.id),
        score,
      });
  }
  return [...items.values()];
}

/** An entity speaks through its page, else through its note, else not at all. */
function entityItems(workspaceId: string, terms: Term[], found: Found[]): GraphItem[] {
  if (found.length === 0) return [];
  const { id, canonicalName, summary } = knowledgeEntities;
  const entityIds = idsOf(found);
  const pages = getKnowledgeFlag(workspaceId, 'knowledge.projectionsEnabled')
    ? freshProjections(workspaceId, { entityIds })
    : [];
  const notes = getDb()
    .select({ id, canonicalName, summary })
    .from(knowledgeEntities)
    .where(and(inArray(id, entityIds), ne(summary, ''), isNoteSound()))
    .all();
  return found.flatMap((entity): GraphItem[] => {
    const score = entity.score * ENTITY_WEIGHT;
    const page = pages.find(({ key }) => key === entity.id);
    if (page) {
      const content = passageOf(page.body, terms, PAGE_CHARS);
      const origin = originOf(page.id);
      return [{ id: `projection:${page.id}`, kind: 'projection', title: page.title, content, origin, score }];
    }
    const note = notes.find((row) => row.id === entity.id);
    return note?.summary
      ? [
          {
            id: `entity:${note.id}`,
            kind: 'entity',
            title: note.canonicalName,
            content: note.summary,
            origin: originOf(note.id),
            score,
          },
        ]
      : [];
  });
}
