import { and, eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { programRooms } from '#main/contracts/rooms.ts';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { type KnowledgeReadRequest, readKnowledgeDoc } from '#main/knowledge/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import type { ToolDefinition, ToolInput } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { entityDetails, type EntityDetails } from './entityDetails.ts';
import { readForEditing } from './readForEditing.ts';
import { searchableTypes, type SearchableTypeName } from './searchableTypes.ts';

/** What can be read by its id. */
export const GET_ENTITY_TYPES = Object.keys(searchableTypes) as SearchableTypeName[];

export const getEntity: ToolDefinition = {
  name: 'get_entity',
  description:
    'Read one thing of this workspace in full, by its type and id from search_workspace or list_entities. A long guideline or context file comes with an outline: read on with a section id, with a query, or with offset and limit in characters.',
  inputSchema: {
    type: 'object',
    properties: {
      entityType: { type: 'string', enum: GET_ENTITY_TYPES },
      id: { type: 'string' },
      section: { type: 'string', description: 'A section of a guideline or context file, such as "s2"' },
      query: { type: 'string', description: 'Only its sections that mention these words' },
      offset: { type: 'number' },
      limit: { type: 'number' },
      forEditing: {
        type: 'boolean',
        description: 'An artifact with the ids and row numbers that edit needs',
      },
    },
    required: ['entityType', 'id'],
  },
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  preserveFullResult: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  mockResponse: {
    entityType: 'artifact',
    id: 'art-mock-1',
    name: 'Sample Artifact',
    content: 'Sample content',
  },
  async execute(input, { workspaceId, task }) {
    const entityType = GET_ENTITY_TYPES.find((type) => type === input.entityType);
    if (!entityType) return { error: `entityType must be one of: ${GET_ENTITY_TYPES.join(', ')}` };
    const id = trimmedText(input.id);
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    const isReadable = !access || programRooms.programRoomCanReadEntity(access, entityType, id);
    const details = isReadable ? readEntity(entityType, task, workspaceId, id, input) : undefined;
    if (!details) return { error: `${entityType} "${id}" not found. Use list_entities or search_workspace.` };
    return { entityType, id, ...details };
  },
};

function readEntity(
  entityType: SearchableTypeName,
  task: AgentTask,
  workspaceId: string,
  id: string,
  input: ToolInput,
): EntityDetails | undefined {
  if (entityType === 'artifact' && input.forEditing === true) return readForEditing(task, workspaceId, id);
  if (entityType !== 'guideline' && entityType !== 'context_file') {
    return entityDetails[entityType](workspaceId, id, task);
  }
  const doc = getDb()
    .select()
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.id, id), eq(knowledgeDocs.workspaceId, workspaceId)))
    .get();
  if (!doc || isGuideline(doc) !== (entityType === 'guideline')) return undefined;
  return { name: doc.title, ...readKnowledgeDoc(doc, { entityType, ...partOf(input) }) };
}

function partOf({ section, query, offset, limit }: ToolInput): Omit<KnowledgeReadRequest, 'entityType'> {
  return {
    ...(typeof section === 'string' && section && { section }),
    ...(typeof query === 'string' && query && { query }),
    ...(typeof offset === 'number' && { offset }),
    ...(typeof limit === 'number' && { limit }),
  };
}
