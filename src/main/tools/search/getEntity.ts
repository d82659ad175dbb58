/*
 * Answers a request for one thing, named by type and id, with its details or with an error that
 * points to the tools that find ids. The run first settles whether a room may read the thing and
 * then leaves the choice of reader to readEntity: the editing view, the reader of that type or the
 * knowledge reader. A context file that was found also goes through tellLaterPapers, so that newer
 * papers travel with the older text.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { dayOfDoc, moreLaterPapers, readKnowledgeDoc } from '#main/knowledge/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { number, oneOf, requiredText, textOrEmpty } from '../support/parseInput.ts';
import { entityDetails, type EntityDetails } from './entityDetails.ts';
import { readForEditing } from './readForEditing.ts';
import { searchableTypes, type SearchableTypeName } from './searchableTypes.ts';
import { tellLaterPapers } from './tellLaterPapers.ts';

/** What can be read by its id. */
export const GET_ENTITY_TYPES = Object.keys(searchableTypes) as SearchableTypeName[];

const CallSchema = z.object({
  entityType: oneOf(GET_ENTITY_TYPES),
  id: requiredText,
  section: textOrEmpty.describe('Such as "s2"'),
  query: textOrEmpty.describe('Only sections with these words'),
  offset: number.optional(),
  limit: number.optional(),
  forEditing: z.boolean().optional().describe('A document with what edit needs to know'),
});
type Call = z.infer<typeof CallSchema>;

export const getEntity = defineTool({
  name: 'get_entity',
  description:
    'Read one thing of this workspace in full. A long guideline or context file comes with an outline: read on by section, query or offset. Later papers, which may have changed what a paper says, come with it: the latest word holds.',
  input: CallSchema,
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  preserveFullResult: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  mockResponse: {
    entityType: 'artifact',
    id: 'art-mock-1',
    name: 'Sample Artifact',
    content: 'Sample content',
  },
  run(call, context) {
    const { workspaceId, task } = context;
    const { entityType, id } = call;
    // Without a room scope this is falsy, and then the room check below holds nothing back.
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    const isReadable = !access || programRooms.programRoomCanReadEntity(access, entityType, id);
    // What the room may not read gives undefined, just like an id that does not exist, so both end
    // in the same error and the answer does not tell them apart.
    const details = isReadable ? readEntity(call, context) : undefined;
    if (!details) return { error: `${entityType} "${id}" not found. Use list_entities or search_workspace.` };
    const answer = { entityType, id, ...details };
    if (entityType !== 'context_file') return answer;
    const { papers, more } = tellLaterPapers([id], context);
    if (papers.length === 0) return answer;
    return { ...answer, laterPapers: papers, ...(more > 0 && { howToFindMore: moreLaterPapers(more) }) };
  },
});

function readEntity(
  { entityType, id, forEditing, section, query, offset, limit }: Call,
  context: ToolExecutionContext,
): EntityDetails | undefined {
  const { task, workspaceId } = context;
  // Only artifacts have an editing view; for the other types forEditing changes nothing.
  if (entityType === 'artifact' && forEditing) return readForEditing(context, id);
  if (entityType !== 'guideline' && entityType !== 'context_file') {
    return entityDetails[entityType](workspaceId, id, task);
  }
  const doc = getDb()
    .select()
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.id, id), eq(knowledgeDocs.workspaceId, workspaceId)))
    .get();
  // Guidelines and context files share one table, so the id alone is not enough: a guideline's id
  // asked for as a context_file counts as not found.
  if (!doc || isGuideline(doc) !== (entityType === 'guideline')) return undefined;
  // An empty section or query is left out, but the numbers are compared with undefined, so that an
  // offset of 0 still reaches the reader.
  const part = {
    ...(section && { section }),
    ...(query && { query }),
    ...(offset !== undefined && { offset }),
    ...(limit !== undefined && { limit }),
  };
  return { name: doc.title, changedOn: dayOfDoc(doc), ...readKnowledgeDoc(doc, { entityType, ...part }) };
}
