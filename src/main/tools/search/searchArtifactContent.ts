/*
 * Finds a literal text in the documents of a workspace and returns each match with the lines
 * around it. An id that belongs to no artifact here is looked up among the knowledge documents,
 * which answer in sections instead of lines. Otherwise searchDocuments lists the ids, newest
 * change first, loads them in batches, lets the database rule out what it can and runs findInText
 * on the readable text. It stops as soon as enough matches are collected.
 */
import { setImmediate } from 'node:timers/promises';
import { and, desc, eq, inArray, like, ne, or } from 'drizzle-orm';
import { z } from 'zod';
import { artifacts, getDb, knowledgeDocs } from '#main/db/index.ts';
import { readKnowledgeDoc } from '#main/knowledge/index.ts';
import { programRooms, type ProgramRoomAccessSet } from '#main/rooms/directory/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { isInWorkspace } from '../support/isInWorkspace.ts';
import { number, requiredText, textOrEmpty } from '../support/parseInput.ts';
import { artifactText } from './artifactText.ts';

/** On each side of a match: some documents are one long line. */
const MOST_CHARS_AROUND = 1000;

interface ContentQuery {
  query: string;
  contextLines: number;
  maxResults: number;
}

interface DocumentMatch extends TextMatch {
  artifactId: string;
  artifactName: string;
}

/**
 * Rounds down and lifts negatives to zero: 2.7 becomes 2 and -3 becomes 0. When left out it stays
 * undefined, so the defaults in run apply.
 */
const count = number.transform((value) => Math.max(Math.floor(value), 0)).optional();

export const searchArtifactContent = defineTool({
  name: 'search_artifact_content',
  description:
    'Find an exact word or phrase inside the documents of this workspace, with the lines around it. To find documents by what they are about, use search_workspace.',
  input: z.object({
    query: requiredText,
    artifactId: textOrEmpty.describe('Only in this document, guideline or context file'),
    contextLines: count.describe('On either side (default 2)'),
    maxResults: count.describe('Default 5'),
  }),
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  cacheableTtlSeconds: 60,
  mockResponse: { results: [], totalMatches: 0, synthetic: true },
  async run({ artifactId, query, contextLines = 2, maxResults = 5 }, context) {
    const search: ContentQuery = { query, contextLines, maxResults };
    const { workspaceId, task } = context;
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    // A document that is in the workspace but closed to the room does not take this path;
    // searchDocuments filters it out and finds nothing.
    if (artifactId && !isInWorkspace(artifacts, workspaceId, artifactId)) {
      return searchKnowledgeDoc(context, access, artifactId, search);
    }
    const results = await searchDocuments(workspaceId, access, artifactId, search);
    // Counts the matches returned, so it does not go above maxResults even if the documents hold
    // more.
    return { results, totalMatches: results.length };
  },
});

/**
 * Lets the database pass over the documents that lack a word of the query, so that they are never read. The
 * price is a word whose letters differ in style: only a search in its own document finds it. Spreadsheets show their numbers in another form than they store them.
 */
function mayHold(query: string) {
  // Only runs of two or more ASCII letters or digits are used: "über (x)" leaves just "ber". The
  // filter may let too much through, as findInText has the last word, but a stricter one would
  // lose matches.
  const words = query.match(/[a-z0-9]{2,}/gi);
  // A query such as "(" has no such run, so nothing is filtered and each document is searched.
  if (!words) return undefined;
  // LIKE in SQLite ignores the case of ASCII letters, which fits the search that follows.
  const holdsAll = and(...words.map((word) => like(artifacts.content, `%${word}%`)));
  return or(eq(artifacts.type, 'spreadsheet'), holdsAll);
}

/** Read at once. Between them other work gets its turn. */
const DOCUMENTS_IN_A_BATCH = 50;

async function searchDocuments(
  workspaceId: string,
  access: ProgramRoomAccessSet | undefined,
  artifactId: string,
  { query, contextLines, maxResults }: ContentQuery,
): Promise<DocumentMatch[]> {
  // The limit is checked after a match is added, so without this line a wish for 0 would return
  // one match.
  if (maxResults === 0) return [];
  const { id, name, type, content, contentFormat, lastModified } = artifacts;
  const isInWorkspace = and(eq(artifacts.workspaceId, workspaceId), ne(type, 'folder'));
  // Ids come first without their contents, so that the room check and the batches work on a short
  // list and large texts are loaded only when their turn comes.
  const ids = getDb()
    .select({ id })
    .from(artifacts)
    .where(artifactId ? and(isInWorkspace, eq(id, artifactId)) : isInWorkspace)
    .orderBy(desc(lastModified))
    .all()
    .map((document) => document.id)
    .filter((documentId) => !access || access.entityIds.artifact?.has(documentId));

  const results: DocumentMatch[] = [];
  for (let start = 0; start < ids.length; start += DOCUMENTS_IN_A_BATCH) {
    // The order has to be given again, because a list of ids in the condition does not set the
    // order of the rows. A document asked for by id skips the word filter, so that words split by
    // styling are found in it.
    const batch = getDb()
      .select({ id, name, type, content, contentFormat, workspaceId: artifacts.workspaceId })
      .from(artifacts)
      .where(
        and(
          inArray(id, ids.slice(start, start + DOCUMENTS_IN_A_BATCH)),
          artifactId ? undefined : mayHold(query),
        ),
      )
      .orderBy(desc(lastModified))
      .all();
    for (const document of batch) {
      // The generator yields one match at a time, so returning below also spares the rest of this
      // document.
      for (const match of findInText(artifactText(document), query, contextLines)) {
        results.push({ artifactId: document.id, artifactName: document.name, ...match });
        if (results.length >= maxResults) return results;
      }
    }
    // The database calls and the matching are synchronous, so without this pause a large workspace
    // would block the event loop until the search ends.
    await setImmediate();
  }
  return results;
}

/**
 * The offset counts characters in the text made by artifactText, not in the stored content.
 */
interface TextMatch {
  matchOffset: number;
  excerpt: string;
}

/**
 * At offset 0 the search would start at -1, which lastIndexOf treats as 0. In a text that begins
 * with a line break it would then return 1, a start behind the offset.
 */
const lineStart = (text: string, offset: number): number =>
  offset === 0 ? 0 : text.lastIndexOf('\n', offset - 1) + 1;

/**
 * The end is the position of the line break itself, so the break is not part of the line; the last
 * line ends with the text.
 */
function lineEnd(text: string, offset: number): number {
  const end = text.indexOf('\n', offset);
  return end === -1 ? text.length : end;
}

/** Where a text stands in another, whatever its case, each time with the lines around it. */
function* findInText(text: string, query: string, contextLines: number): Generator<TextMatch> {
  // The query is escaped so that its signs stand for themselves, and matches do not overlap: aa is
  // found once in aaa.
  for (const { index, 0: match } of text.matchAll(new RegExp(RegExp.escape(query), 'gi'))) {
    let start = lineStart(text, index);
    let end = lineEnd(text, index);
    // start - 1 is the break that ends the line before, so each step goes back one line. From a
    // line that starts at 18 after one that starts at 8, it looks from 17 and gets 8.
    for (let line = 0; line < contextLines && start > 0; line++) start = lineStart(text, start - 1);
    for (let line = 0; line < contextLines && end < text.length; line++) end = lineEnd(text, end + 1);
    // Lines can be very long, so the excerpt is cut by characters as well: a match of 5 characters
    // at 5000 in a single long line gives 4000 to 6005.
    start = Math.max(start, index - MOST_CHARS_AROUND);
    end = Math.min(end, index + match.length + MOST_CHARS_AROUND);
    yield { matchOffset: index, excerpt: text.slice(start, end) };
  }
}

function searchKnowledgeDoc(
  { workspaceId }: ToolExecutionContext,
  access: ProgramRoomAccessSet | undefined,
  id: string,
  search: ContentQuery,
) {
  const nothing = { results: [], totalMatches: 0 };
  const doc = getDb()
    .select()
    .from(knowledgeDocs)
    .where(
      and(
        eq(knowledgeDocs.id, id),
        eq(knowledgeDocs.workspaceId, workspaceId),
        eq(knowledgeDocs.active, true),
      ),
    )
    .get();
  // Inactive documents are left out by the condition above and end here too, with the same empty
  // answer as an unknown id.
  if (!doc) return nothing;
  const entityType = isGuideline(doc) ? 'guideline' : 'context_file';
  // The kind has to be known before the room can be asked, since access is kept by type.
  if (access && !programRooms.programRoomCanReadEntity(access, entityType, id)) return nothing;

  const named = { artifactId: id, artifactName: doc.title };
  const knowledgeDocument = { id, name: doc.title, entityType };
  // Only the query is handed on: the reader returns whole matching parts, so these results carry a
  // section and no offset.
  const read = readKnowledgeDoc(doc, { entityType, query: search.query });
  const results = (read.matches ?? []).map(({ section, content }) => ({
    ...named,
    section,
    excerpt: content,
  }));
  return {
    knowledgeDocument,
    results,
    totalMatches: results.length,
    ...(read.otherMatchingSections && { otherMatchingSections: read.otherMatchingSections }),
    howToRead: read.howToRead,
  };
}
