/** Which knowledge documents name which entities. */
import { setImmediate as breathe } from 'node:timers/promises';
import { sql } from 'drizzle-orm';
import { getDb, knowledgeEdges, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { cachedFromDocText } from '../docs/docText.ts';
import { namesOf, type KnowledgeEntity } from './entities.ts';

const MENTION_SCAN_CHARS = 20_000;
const MAX_MENTION_EDGES_PER_DOC = 20;
const MAX_MENTION_EDGES_PER_ENTITY = 10;
const MIN_MENTION_TERM_LEN = 3;
/** Searches that are made before other work gets its turn. */
const SEARCHES_AT_ONCE = 1000;

const ENDS_IN_WORD = /[\p{L}\p{M}\p{N}_]$/u;
const BEGINS_WITH_WORD = /^[\p{L}\p{M}\p{N}_]/u;

export interface MentionEdge {
  entityId: string;
  docId: string;
  /** The name or alias that was found, in lower case. */
  term: string;
}

const scannedText = cachedFromDocText((text) => text.slice(0, MENTION_SCAN_CHARS).normalize().toLowerCase());

/** Where a term first stands in one version of a document, or -1. */
type Positions = Map<string, number>;

/** By workspace and document version. Each graph keeps only what it used, so nothing gone stays in it. */
const searched = new Map<string, Map<string, Positions>>();

const collectMentionTerms = (entity: KnowledgeEntity): string[] =>
  [...new Set(namesOf(entity).map((name) => name.trim().normalize().toLowerCase()))].filter(
    (term) => term.length >= MIN_MENTION_TERM_LEN,
  );

function positionAsWord(text: string, term: string): number {
  for (let start = text.indexOf(term); start !== -1; start = text.indexOf(term, start + 1)) {
    const end = start + term.length;
    // Two code units, for a letter outside the basic plane.
    const [before, after] = [text.slice(Math.max(0, start - 2), start), text.slice(end, end + 2)];
    if (!ENDS_IN_WORD.test(before) && !BEGINS_WITH_WORD.test(after)) return start;
  }
  return -1;
}

/** Earlier entities get a document's places first, and earlier documents an entity's. */
export async function computeMentionEdges(
  workspaceId: string,
  entities: readonly KnowledgeEntity[],
  docs: readonly { id: string; updatedAt: string }[],
): Promise<MentionEdge[]> {
  const seekers = entities.map((entity) => ({
    entityId: entity.id,
    terms: collectMentionTerms(entity),
    edges: [] as MentionEdge[],
  }));
  const earlier = searched.get(workspaceId);
  const kept = new Map<string, Positions>();
  let searches = 0;
  for (const doc of docs) {
    const version = `${doc.id} ${doc.updatedAt}`;
    const positions: Positions = earlier?.get(version) ?? new Map();
    kept.set(version, positions);
    let text: string | undefined;
    let places = MAX_MENTION_EDGES_PER_DOC;
    for (const { entityId, terms, edges } of seekers) {
      if (places === 0) break;
      if (edges.length === MAX_MENTION_EDGES_PER_ENTITY) continue;
      let first: { term: string; position: number } | undefined;
      for (const term of terms) {
        let position = positions.get(term);
        if (position === undefined) {
          searches += text === undefined ? SEARCHES_AT_ONCE / 10 : 1;
          text ??= scannedText(doc);
          position = positionAsWord(text, term);
          positions.set(term, position);
        }
        if (position !== -1 && (!first || position < first.position)) first = { term, position };
      }
      if (!first) continue;
      edges.push({ entityId, docId: doc.id, term: first.term });
      places--;
    }
    if (searches >= SEARCHES_AT_ONCE) {
      searches = 0;
      await breathe();
    }
  }
  searched.set(workspaceId, kept);
  return seekers.flatMap(({ edges }) => edges);
}

interface EdgeInput {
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
