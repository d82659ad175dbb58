/*
 * Turns a query into ranked lists of guidelines, documents, memories, skills and artifacts. Each
 * kind is searched by the query's terms for more than its limit, the hits are read into
 * candidates, and a model may then score the whole pool in one call. Only after that are the
 * limits applied and the passages cut. Candidates carry their text as a function, to be called
 * when it is needed. The scores are keyed by the candidate objects themselves, so nothing between
 * search and scoring may replace a candidate by a copy.
 */
import { and, eq, inArray, ne, not, type SQL } from 'drizzle-orm';
import { artifacts, getDb, knowledgeDocs, memoryItems, skills } from '#main/db/index.ts';
import { getKnowledgeFlag, isOfIncognitoChat } from '#main/lib/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { slidesText } from '#shared/slides/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { knowledgeDocText } from '../docs/docText.ts';
import { dayOfDoc } from '../docs/listPapers.ts';
import { parseSpreadsheetForEditing, spreadsheetToPlaintext } from '#shared/spreadsheets/index.ts';
import { originOf } from './originOf.ts';
import { seriesName, withNewerPapers } from './newerPapers.ts';
import { passageOf } from './passageOf.ts';
import { queryTerms, type Term } from './queryTerms.ts';
import { bestFirst, type Found, idsOf, withScores } from './ranking.ts';
import {
  MIN_RERANK_SIZE,
  rerankCandidates,
  RERANK_TASK_CHARS,
  type RerankOptions,
} from './rerankCandidates.ts';
import { isDocOn, isMemoryOn } from './switchedOn.ts';
import { type SearchedKind, TermSearch } from './TermSearch.ts';

const DEFAULT_LIMITS = { knowledgeDocs: 5, memories: 5, skills: 3, artifacts: 3 };
/** The model chooses from so many times the limits. */
const CANDIDATE_FACTOR = 2;
/** Of memories more are looked at: standing work leaves the same sentence again and again. */
const MEMORY_COPIES = 3;
/**
 * Three cuts of text: what goes into the result, what the model sees of a candidate, and what it
 * sees of the query.
 */
const PASSAGE_CHARS = 2000;
const PREVIEW_CHARS = 240;
const RERANK_QUERY_CHARS = 1500;

export type ContextLimits = Partial<typeof DEFAULT_LIMITS>;

export interface RelevantText extends Found {
  name: string;
  /** Plain text: a short one whole, of a long one the passage that fits the query. */
  content: string;
}

/** Each list has the best first. */
export interface RelevantContext {
  guidelines: RelevantText[];
  /** The knowledge documents that are no guidelines. */
  contextFiles: RelevantText[];
  memories: (RelevantText & { day: string | undefined; origin: string })[];
  skills: (Found & { name: string; description: string })[];
  artifacts: (Found & { name: string; type: string })[];
}

export const emptyContext = (): RelevantContext => ({
  guidelines: [],
  contextFiles: [],
  memories: [],
  skills: [],
  artifacts: [],
});

/** What the asker may not read or is told in any case takes no place. */
export type IsWanted = (kind: SearchedKind, id: string) => boolean;

/** The documents, memories and skills of a workspace that fit a query. All lists are empty when nothing does. */
export async function retrieveRelevantContext(
  query: string,
  workspaceId: string,
  rerankOptions: RerankOptions = { abstainOnNoRelevant: true },
  limits: ContextLimits = {},
  isWanted: IsWanted = () => true,
): Promise<RelevantContext> {
  const terms = queryTerms(query);
  // Without terms there is nothing to search by, so neither the flag nor the database is read.
  if (terms.length === 0) return emptyContext();
  // A limit of 0 is kept and not replaced by the default, which is how a caller leaves out a whole
  // kind.
  const limitOf = (kind: keyof ContextLimits) => limits[kind] ?? DEFAULT_LIMITS[kind];
  const broaden = getKnowledgeFlag(workspaceId, 'knowledge.broadenPush');
  const most = (kind: keyof ContextLimits) => limitOf(kind) * CANDIDATE_FACTOR;
  const find = (kind: SearchedKind, limit: number, condition: SQL | undefined): Found[] => {
    if (limit <= 0) return [];
    const search = new TermSearch(kind, terms, { broaden, isWanted: (id) => isWanted(kind, id) });
    return search.best(limit, workspaceId, condition);
  };

  // The keys must be those of DEFAULT_LIMITS, since `unasked` looks up its limits by them. By
  // default up to 30 memories are searched (5 × 2 × 3), copies are dropped, and at most 10 go on.
  // The other kinds ask for 10 documents, 6 skills and 6 artifacts, and lose their copies without
  // such a reserve.
  const found = {
    knowledgeDocs: withoutCopies(readDocs(find('knowledge_doc', most('knowledgeDocs'), isDocOn()))),
    memories: withoutCopies(
      readMemories(find('memory', most('memories') * MEMORY_COPIES, isMemoryOn(rerankOptions.isPrivate))),
    ).slice(0, most('memories')),
    skills: readSkills(
      find('skill', most('skills'), and(eq(skills.active, true), eq(skills.status, 'active'))),
    ),
    artifacts: withoutCopies(
      readArtifacts(
        find(
          'artifact',
          most('artifacts'),
          and(ne(artifacts.type, 'folder'), not(isOfIncognitoChat(artifacts.createdBySessionId))),
        ),
      ),
    ),
  };
  const candidates = Object.values(found).flat();
  // These come where no model is asked.
  const unasked = Object.entries(found).flatMap(([kind, items]) =>
    items.slice(0, limitOf(kind as keyof ContextLimits)),
  );
  const scores = await rerank(query, terms, candidates, unasked, workspaceId, rerankOptions);
  // A candidate without an entry in `scores` was dropped by the model, while one with a score of 0
  // stays. The model's scores can differ from the search's, so the items are ranked again before
  // the limit cuts them.
  const kept = <Item extends Candidate>(items: Item[], kind: keyof ContextLimits): Item[] =>
    bestFirst(
      items.filter((item) => scores.has(item)).map((item) => ({ ...item, score: scores.get(item) ?? 0 })),
    ).slice(0, limitOf(kind));
  // Runs only for what is kept, so no passage of this length is cut for candidates that fall out.
  const withPassage = ({ id, name, score, text }: Candidate): RelevantText => ({
    id,
    name,
    score,
    content: passageOf(text(), terms, PASSAGE_CHARS),
  });

  // Guidelines and other documents share one limit up to here: of 5 kept documents, 2 guidelines
  // leave 3 places for the rest. They are told apart only below, by their type.
  const docs = withNewerPapers(kept(found.knowledgeDocs, 'knowledgeDocs'), query, workspaceId, readDocs);
  return {
    guidelines: docs.filter(({ type }) => type === 'guideline').map(withPassage),
    contextFiles: docs.filter(({ type }) => type !== 'guideline').map(withPassage),
    memories: kept(found.memories, 'memories').map((memory) => ({
      ...withPassage(memory),
      day: memory.day,
      origin: originOf(memory.id, memory.day),
    })),
    skills: kept(found.skills, 'skills').map(({ id, name, score, text }) => ({
      id,
      name,
      score,
      description: text(),
    })),
    artifacts: kept(found.artifacts, 'artifacts').map(({ id, name, score, type }) => ({
      id,
      name,
      score,
      type,
    })),
  };
}

/**
 * The common shape into which the four readers below bring their rows, so that copies, costs and
 * scores can be worked out without regard to the kind.
 */
interface Candidate extends Found {
  type: string;
  name: string;
  /** The day from which it is. */
  day?: string;
  /** Read only when it is needed. */
  text: () => string;
}

/**
 * Of those that say the very same the first, which fits best or is the newest. Contracts of two customers are two, and so
 * are two scans that nobody can read.
 */
function withoutCopies(items: readonly Candidate[]): Candidate[] {
  const known = new Set<string>();
  return items.filter(({ id, type, name, text }) => {
    // Calls text() on each item, so content is loaded here at the latest for all kinds that pass
    // through.
    const words = oneLine(text());
    // Memories are compared by their words alone, other items by the series name too. A text
    // without words is replaced by the id, which keeps such items apart.
    const key = JSON.stringify([type === 'memory' ? '' : seriesName(name), words || id]);
    // `add` returns the set, which is truthy, so one expression both tests the key and remembers
    // it.
    return !known.has(key) && known.add(key);
  });
}

/** What a text adds to a prompt. A skill comes with its instructions. */
const charsOf = ({ type, text }: Candidate): number =>
  type === 'skill' ? PASSAGE_CHARS : Math.min(text().length, PASSAGE_CHARS);

const sum = (numbers: readonly number[]): number => numbers.reduce((a, b) => a + b, 0);

/** The scores of the candidates that stay: the model's where it was asked and has answered. */
async function rerank(
  query: string,
  terms: readonly Term[],
  candidates: readonly Candidate[],
  unasked: readonly Candidate[],
  workspaceId: string,
  options: RerankOptions,
): Promise<Map<Candidate, number>> {
  // The answer for each case in which no model decides: all candidates with the scores of the
  // search.
  const unchanged = new Map(candidates.map((candidate) => [candidate, candidate.score]));
  // A small pool is not worth a call. With scoreSmallSets the bound is 0, so only an empty pool
  // ends here, and the comparison of costs below is skipped as well.
  if (candidates.length <= (options.scoreSmallSets ? 0 : MIN_RERANK_SIZE)) return unchanged;
  // The place in the list serves as the id, because ids of different kinds might coincide. The
  // answer is matched by the same place further down, so the order of `candidates` must not change
  // in between.
  const shown = candidates.map(({ type, name, day, text }, place) => ({
    id: `${place}`,
    type,
    name,
    preview: [day, passageOf(text(), terms, PREVIEW_CHARS)].filter(Boolean).join(': '),
  }));
  // The price of asking, in characters. 20 candidates with 250 characters of name and preview each
  // come to 5000 plus the task. If the unasked result held 3 texts of 1500, that is 4500, it would
  // be cheaper to pass them on, and no call is made.
  const asked = RERANK_TASK_CHARS + sum(shown.map(({ name, preview }) => name.length + preview.length));
  // The question would cost more than it can save.
  if (!options.scoreSmallSets && sum(unasked.map(charsOf)) <= asked) return unchanged;
  const result = await rerankCandidates(
    passageOf(query, terms, RERANK_QUERY_CHARS),
    shown,
    workspaceId,
    options,
  );
  // A skipped call is no verdict on the candidates, so all of them stay.
  if (result.kind === 'skipped') return unchanged;
  // Only kept places get an entry. A kept one without a score gets 0 and stays, and when nothing
  // was kept the map is empty and `kept` returns no items.
  return new Map(
    candidates.flatMap((candidate, place) =>
      result.keptIds.has(`${place}`) ? [[candidate, result.scores.get(`${place}`) ?? 0]] : [],
    ),
  );
}

/**
 * Also used by retrieveWritingContext for documents that no search has found, so it must rely on
 * nothing but id and score.
 */
export function readDocs(found: readonly Found[]): Candidate[] {
  const { id, title, folder, fileMtime, updatedAt } = knowledgeDocs;
  const rows = getDb()
    .select({ id, title, folder, fileMtime, updatedAt })
    .from(knowledgeDocs)
    .where(inArray(id, idsOf(found)))
    .all();
  // The query promises no order of its rows, so withScores has to bring them together with their
  // hits.
  return withScores(found, rows).map((doc) => ({
    id: doc.id,
    score: doc.score,
    type: isGuideline(doc) ? 'guideline' : 'context_file',
    name: doc.title,
    day: dayOfDoc(doc),
    // Runs when text() is called, not while the rows are read.
    text: () => knowledgeDocText(doc),
  }));
}

/**
 * The whole row is read, content included, so text() needs no second query. A memory without a
 * title gets an empty name.
 */
export function readMemories(found: readonly Found[]): Candidate[] {
  const rows = getDb()
    .select()
    .from(memoryItems)
    .where(inArray(memoryItems.id, idsOf(found)))
    .all();
  return withScores(found, rows).map(({ id, score, title, content, contentFormat, createdAt }) => ({
    id,
    score,
    type: 'memory',
    name: title ?? '',
    day: createdAt.slice(0, 10),
    text: () => plainTextOf(content, contentFormat),
  }));
}

function readSkills(found: readonly Found[]): Candidate[] {
  const { id, name, description } = skills;
  const rows = getDb()
    .select({ id, name, description })
    .from(skills)
    .where(inArray(id, idsOf(found)))
    .all();
  // The description is all the text a skill has here, though charsOf counts a full passage for it.
  return withScores(found, rows).map((skill) => ({ ...skill, type: 'skill', text: () => skill.description }));
}

function readArtifacts(found: readonly Found[]): Candidate[] {
  const { id, name, type, content, contentFormat, lastModified } = artifacts;
  // The list query below leaves out the content, and this fetches it for one artifact. A row that
  // has gone in the meantime gives an empty text.
  const textOf = (artifactId: string) => {
    const row = getDb().select({ content, contentFormat }).from(artifacts).where(eq(id, artifactId)).get();
    return row ? plainTextOf(row.content, row.contentFormat) : '';
  };
  /** The editors of sheets and decks store more than they show. */
  const shownText = (artifactId: string, kind: string) => {
    const text = textOf(artifactId);
    if (kind === 'slides') return slidesText(text);
    // Where the parser returns null, as for all other kinds of artifact, the plain text is used as
    // it is.
    const spreadsheet = kind === 'spreadsheet' ? parseSpreadsheetForEditing(text) : null;
    return spreadsheet ? spreadsheetToPlaintext(spreadsheet) : text;
  };
  const rows = getDb()
    .select({ id, name, type, lastModified })
    .from(artifacts)
    .where(inArray(id, idsOf(found)))
    .all();
  return withScores(found, rows).map((artifact) => {
    // Remembers the text per candidate, since removing copies, weighing costs and making previews
    // each call text(). An empty string is remembered too, because only undefined leads to a read.
    let text: string | undefined;
    return {
      ...artifact,
      day: artifact.lastModified.slice(0, 10),
      text: () => (text ??= shownText(artifact.id, artifact.type)),
    };
  });
}
