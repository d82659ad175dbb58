/*
 * Gathers what a writer gets to read for a task, within one budget of characters. Part of it is
 * found by the query through retrieveKnowledge, part is standing knowledge that is given without
 * having been searched for. `whileRoom` admits the lists one after another, and all its calls draw
 * on the same counter. The order of those calls is therefore the order of priority: moving one
 * changes what is left out when room is short.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { datedFact, factsFor } from '../memory/lastingFacts.ts';
import { isProfileInvitation } from '../memory/userProfile.ts';
import { papersAfterFound } from './laterPapers.ts';
import { withOrigin } from './originOf.ts';
import { passageOf } from './passageOf.ts';
import { queryTerms } from './queryTerms.ts';
import { retrieveKnowledge } from './retrieveKnowledge.ts';
import { readDocs, type RelevantText } from './retrieveRelevantContext.ts';
import { isDocOn } from './switchedOn.ts';

/**
 * Counts the content only. Names, titles and the origins added at the end come on top.
 */
const MAX_TOTAL_CHARS = 16_000;
const STANDING_ITEM_CHARS = 2000;
const MAX_STANDING_DOCS = 3;
const MAX_TOLD = 8;

export interface WritingContext {
  guidelines: { id: string; name: string; content: string }[];
  memories: { id: string; content: string }[];
  contextFiles: { id: string; filename: string; content: string }[];
  /** Written after the papers that were found, which they may have changed. */
  laterPapers: { id: string; name: string; content: string }[];
  knowledge: { title?: string; statement: string; paperIds?: string[] }[];
  totalChars: number;
}

/** What a writer should know: how the owner always wants things written, and the facts that fit the task. */
export async function retrieveWritingContext({
  query,
  workspaceId,
}: {
  query: string;
  workspaceId: string;
}): Promise<WritingContext> {
  // Limits of 0 spare the search for skills and artifacts, and the workspace's flag decides about
  // the graph. The status is not looked at: after an error the lists may be empty, and the
  // standing knowledge still gets in.
  const found = await retrieveKnowledge({
    query,
    workspaceId,
    limits: { skills: 0, artifacts: 0, graph: 8 },
  });
  const standing = standingKnowledge(workspaceId, query);

  let totalChars = 0;
  // Of items with the same id the Map keeps the place of the first but the content of the last. A
  // guideline that is both standing and found thus stands among the standing ones with the passage
  // that was found.
  const whileRoom = <Item extends { id: string; content: string }>(...lists: Item[][]): Item[] =>
    [...new Map(lists.flat().map((item) => [item.id, item])).values()].filter(({ content }) => {
      // An item that does not fit is skipped and the next one is tried. With 15,000 characters
      // used, one of 1,500 is refused, but one of 900 after it still gets in.
      const fits = content !== '' && totalChars + content.length <= MAX_TOTAL_CHARS;
      if (fits) totalChars += content.length;
      return fits;
    });
  // In the order in which they get the room.
  const told = whileRoom(standing.told);
  const guidelines = whileRoom(standing.guidelines, found.guidelines);
  const graph = whileRoom(found.graph);
  // Facts already told are taken out before the room is given, since `whileRoom` knows no ids from
  // earlier calls and would count them twice.
  const memories: { id: string; content: string; origin?: string }[] = [
    ...told,
    ...whileRoom(found.memories.filter(({ id }) => !told.some((fact) => fact.id === id))),
  ];
  // Here the found documents come before the standing ones, the other way round than with the
  // guidelines.
  const contextFiles = whileRoom(
    found.contextFiles.filter(({ id }) => isOfBusiness(id)),
    standing.contextFiles,
  );
  // Comes last, so it gets only the room that is left. It starts from all that was found,
  // including what had no room.
  const later = whileRoom(
    papersAfterFound(workspaceId, found).papers.map(({ id, title, changedOn, says }) => ({
      id,
      name: `${changedOn}, ${title}`,
      content: says,
    })),
  );
  return {
    guidelines: guidelines.map(({ id, name, content }) => ({ id, name, content })),
    memories: memories.map((memory) => ({ id: memory.id, content: withOrigin(memory) })),
    contextFiles: contextFiles.map(({ id, name, content }) => ({ id, filename: name, content })),
    laterPapers: later,
    knowledge: graph.map((item) => ({
      ...(item.kind !== 'claim' && { title: item.title }),
      statement: withOrigin(item),
      ...(item.paperIds && { paperIds: item.paperIds }),
    })),
    totalChars,
  };
}

/** The product map tells of the application. */
const isOfBusiness = (docId: string): boolean => docId !== PRODUCT_MAP_DOC_ID;

/** Applies whatever the task: a house style shares no word with "a letter to the bank". */
export function standingKnowledge(workspaceId: string, query: string) {
  const terms = queryTerms(query);
  const always = getDb()
    .select({ id: knowledgeDocs.id, folder: knowledgeDocs.folder })
    .from(knowledgeDocs)
    .where(
      and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.activationMode, 'always'), isDocOn()),
    )
    .orderBy(knowledgeDocs.sortOrder, knowledgeDocs.title)
    .all()
    .filter(({ id }) => isOfBusiness(id) && !isProfileInvitation(id));
  // Guidelines and other documents have three places each, so neither can crowd out the other. The
  // cut follows the sort order, then the title.
  const docs = (wantsGuidelines: boolean): RelevantText[] => {
    const chosen = always
      .filter(({ folder }) => (folder === KNOWLEDGE_FOLDERS.guidelines) === wantsGuidelines)
      .slice(0, MAX_STANDING_DOCS);
    // Nothing was searched here, so all get the same score, only to fit the shape that readDocs
    // takes. The query's terms still choose the passage of a long text.
    return readDocs(chosen.map(({ id }) => ({ id, score: 1 }))).map(({ id, name, score, text }) => ({
      id,
      name,
      score,
      content: passageOf(text(), terms, STANDING_ITEM_CHARS),
    }));
  };
  const told = factsFor(workspaceId, { matter: query, most: MAX_TOLD });
  return {
    guidelines: docs(true),
    contextFiles: docs(false),
    told: told.map((fact) => ({ id: fact.id, content: datedFact(fact) })),
  };
}
