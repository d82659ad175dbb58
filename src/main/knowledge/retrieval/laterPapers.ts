import { and, eq, inArray } from 'drizzle-orm';
import {
  getDb,
  knowledgeClaims,
  knowledgeDocs,
  knowledgeEvidence,
  knowledgeSources,
} from '#main/db/index.ts';
import { listPapers, type Paper } from '../docs/listPapers.ts';
import { knowledgeDocText } from '../docs/docText.ts';
import { isClaimLive } from './liveKnowledge.ts';

/** So short a paper is told whole, and of a longer one what the graph has learnt from it. */
const WHOLE_CHARS = 1000;
/** All together cost less than the question with which an agent would open one of them. */
export const LATER_PAPERS_CHARS = 6000;
/** So many are looked at: the texts of a large library are not all read for one answer. */
const MAX_PAPERS = 40;

/** So many papers from the folder of a given one for each from another folder. */
const OWN_FOLDER_TURNS = 3;
/** What is found by a single word is not worth its successors. */
const CLOSE_TO_BEST = 0.6;

export interface LaterPaper extends Pick<Paper, 'id' | 'title' | 'changedOn'> {
  says: string;
}

export interface LaterPapers {
  papers: LaterPaper[];
  /** So many others there is no room for. */
  more: number;
}

/** Whoever can search finds these too, if he is told that the question's words are not enough. */
export const moreLaterPapers = (more: number): string =>
  `${more} more: search them in the words that they may have for the matter, before you rely on an older one.`;

type MayRead = (paper: Paper) => boolean;

/** What was written after those papers that a search has found to be closest, by themselves or by a fact from them. */
export function papersAfterFound(
  workspaceId: string,
  found: {
    contextFiles: readonly { id: string; score?: number }[];
    graph: readonly { paperIds?: string[]; score: number }[];
  },
  mayRead?: MayRead,
): LaterPapers {
  const hits = [
    ...found.contextFiles.map(({ id, score = 0 }) => ({ ids: [id], score })),
    ...found.graph.map(({ paperIds: ids = [], score }) => ({ ids, score })),
  ];
  const best = Math.max(...hits.map(({ score }) => score));
  const closest = hits.filter(({ score }) => score >= best * CLOSE_TO_BEST);
  return papersAfter(
    workspaceId,
    closest.flatMap(({ ids }) => ids),
    mayRead,
  );
}

/**
 * What was written after the oldest of these papers, the newest first. It may have changed what they say in words that
 * nobody searches for: the handbook has "days off", and the minutes "annual leave". No comparison of words shows that,
 * but whoever reads both sees it. Tables are no news.
 */
export function papersAfter(
  workspaceId: string,
  paperIds: readonly string[],
  mayRead: MayRead = () => true,
  maxChars = LATER_PAPERS_CHARS,
): LaterPapers {
  if (paperIds.length === 0) return { papers: [], more: 0 };
  const all = listPapers(workspaceId);
  const given = all.filter(({ id }) => paperIds.includes(id));
  const [oldest] = given.map(({ changedOn }) => changedOn).toSorted();
  if (!oldest) return { papers: [], more: 0 };
  const folders = new Set(given.map(({ folder }) => folder));
  const later = all
    .filter(
      (paper) =>
        paper.changedOn > oldest &&
        paper.columns === undefined &&
        !paperIds.includes(paper.id) &&
        mayRead(paper),
    )
    .toSorted((a, b) => b.changedOn.localeCompare(a.changedOn));
  // Folder by folder, or a diary would leave no room for anything else.
  const turns = new Map(
    [...Map.groupBy(later, ({ folder }) => folder)].flatMap(([folder, papers]) =>
      papers.map(({ id }, place) => [id, folders.has(folder) ? place / OWN_FOLDER_TURNS : place] as const),
    ),
  );
  const inTurn = later.toSorted((a, b) => (turns.get(a.id) ?? 0) - (turns.get(b.id) ?? 0));

  const texts = textsOf(inTurn.slice(0, MAX_PAPERS));
  let room = maxChars;
  const papers = inTurn
    .flatMap(({ id, title, changedOn }) => {
      const says = texts.get(id) ?? '';
      if (says === '' || says.length > room) return [];
      room -= says.length;
      return [{ id, title, changedOn, says }];
    })
    .toSorted((a, b) => b.changedOn.localeCompare(a.changedOn));
  return { papers, more: later.length - papers.length };
}

function textsOf(papers: readonly Paper[]): Map<string, string> {
  const ids = papers.map(({ id }) => id);
  const { id, updatedAt } = knowledgeDocs;
  const texts = new Map(
    getDb()
      .select({ id, updatedAt })
      .from(knowledgeDocs)
      .where(inArray(id, ids))
      .all()
      .map((doc) => [doc.id, knowledgeDocText(doc).trim()]),
  );
  const long = ids.filter((one) => (texts.get(one)?.length ?? 0) > WHOLE_CHARS);
  const facts = Map.groupBy(factsOf(long), ({ paperId }) => paperId);
  for (const one of long) {
    const statements = facts.get(one)?.map(({ statement }) => statement) ?? [];
    texts.set(one, [...new Set(statements)].join('\n'));
  }
  return texts;
}

const factsOf = (paperIds: string[]) =>
  getDb()
    .select({ paperId: knowledgeSources.refId, statement: knowledgeClaims.statement })
    .from(knowledgeClaims)
    .innerJoin(
      knowledgeEvidence,
      and(eq(knowledgeEvidence.targetType, 'claim'), eq(knowledgeEvidence.targetId, knowledgeClaims.id)),
    )
    .innerJoin(knowledgeSources, eq(knowledgeSources.id, knowledgeEvidence.sourceId))
    .where(
      and(
        eq(knowledgeSources.refTable, 'knowledge_docs'),
        inArray(knowledgeSources.refId, paperIds),
        isClaimLive(),
      ),
    )
    .all();
