/*
 * Picks the knowledge documents of a turn and splits them into guidelines and context files. One
 * query fetches every candidate, choose gives each row its first fitting reason or drops it, and a
 * last filter removes what the request may not use. The rows carry no content, so whoever shows a
 * file has to read its text by id.
 */
import { and, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { isProfileInvitation, type RelevantKnowledge } from '#main/knowledge/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';

/** A knowledge document without its content, which is read when there is room for it. */
export type KnowledgeFile = Chosen<{
  id: string;
  title: string;
  sourceUrl: string | null;
  fileMtime: string | null;
  updatedAt: string;
}>;

export interface KnowledgeFiles {
  guidelines: KnowledgeFile[];
  contextFiles: KnowledgeFile[];
}

/** The knowledge documents of a turn. One that is switched off is never read, whoever links it. */
export function chooseKnowledgeFiles(
  request: PromptRequest,
  relevant: RelevantKnowledge,
  linkedFiles: readonly string[],
): KnowledgeFiles {
  const { agent, task, mayUse } = request;
  const linked = [
    ...(agent?.linkedContextFiles ?? []),
    ...(agent?.linkedGuidelines ?? []),
    ...(agent?.linkedKnowledgeDocIds ?? []),
    ...linkedFiles,
  ];
  const mentioned = [...idsOfType(request, 'context_file'), ...idsOfType(request, 'guideline')];
  const scores = scoresOf([...relevant.contextFiles, ...relevant.guidelines]);
  const { id, title, sourceUrl, fileMtime, updatedAt, folder } = knowledgeDocs;
  const { activationMode, appliesTo, workspaceId, active } = knowledgeDocs;
  // The query fetches more than the turn needs: any active document whose appliesTo is not empty
  // comes along, and isForAgent says whether this agent is in the list. One that lists only a1 is
  // still fetched for a2, but with isForAgent 0 and no other reason choose drops it.
  const rows = getDb()
    .select({
      id,
      title,
      sourceUrl,
      fileMtime,
      updatedAt,
      folder,
      activationMode,
      isForAgent: sql<number>`EXISTS (SELECT 1 FROM json_each(${appliesTo}) WHERE value = ${task.agentId})`,
    })
    .from(knowledgeDocs)
    .where(
      and(
        eq(workspaceId, task.workspaceId),
        eq(active, true),
        ne(activationMode, 'never'),
        or(
          eq(activationMode, 'always'),
          inArray(id, [...linked, ...mentioned, ...scores.keys()]),
          ne(appliesTo, sql`'[]'`),
        ),
      ),
    )
    .orderBy(knowledgeDocs.sortOrder, title)
    .all();

  // Being listed in appliesTo counts as a link. The sort in choose is stable, so documents with
  // the same reason and score keep the order of the query, by sortOrder and then title.
  const chosen = choose(rows, {
    isAlways: (row) => row.activationMode === 'always',
    linked: [...linked, ...rows.filter((row) => row.isForAgent).map((row) => row.id)],
    mentioned,
    relevant: scores,
  }).filter(
    (row) =>
      mayUse(isGuideline(row) ? 'guideline' : 'context_file', row) &&
      // Where things are in Tavrin is for whoever talks with the owner about it.
      (row.id !== PRODUCT_MAP_DOC_ID || (task.type === 'chat' && !task.roomScope)) &&
      !isProfileInvitation(row.id),
  );
  return {
    guidelines: chosen.filter(isGuideline),
    contextFiles: chosen.filter((row) => !isGuideline(row)),
  };
}
