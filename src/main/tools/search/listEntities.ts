import { desc, eq } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { programRooms } from '#main/contracts/rooms.ts';
import {
  agents,
  artifacts,
  connections,
  customTools,
  datasets,
  feedItems,
  getDb,
  knowledgeClaims,
  knowledgeDocs,
  knowledgeEntities,
  memoryItems,
  playbooks,
  skills,
  todos,
} from '#main/db/index.ts';
import type { ToolDefinition, ToolExecutionContext } from '../registry/toolDefinition.ts';
import { GET_ENTITY_TYPES } from './getEntity.ts';
import { searchableTypes, type SearchableType, type SearchableTypeName } from './searchableTypes.ts';

type EntityTable = SQLiteTable & { id: SQLiteColumn; workspaceId: SQLiteColumn; createdAt: SQLiteColumn };

const entityTables: Record<SearchableTypeName, EntityTable> = {
  playbook: playbooks,
  agent: agents,
  artifact: artifacts,
  guideline: knowledgeDocs,
  context_file: knowledgeDocs,
  memory: memoryItems,
  connection: connections,
  custom_tool: customTools,
  todo: todos,
  skill: skills,
  knowledge_claim: knowledgeClaims,
  knowledge_entity: knowledgeEntities,
  dataset: datasets,
  record: feedItems,
};

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;

export const listEntities: ToolDefinition = {
  name: 'list_entities',
  description:
    'List what there is of one type in this workspace, newest first, with names and ids. To find something by what it says, use search_workspace.',
  inputSchema: {
    type: 'object',
    properties: {
      entityType: { type: 'string', enum: GET_ENTITY_TYPES },
      limit: { type: 'number', description: `Default: ${DEFAULT_LIMIT}, at most ${MAX_LIMIT}` },
    },
    required: ['entityType'],
  },
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  mockResponse: { entities: [{ id: 'art-mock-1', name: 'Sample Artifact' }], count: 1, more: false },
  async execute(input, context) {
    const { workspaceId, task } = context;
    const entityType = GET_ENTITY_TYPES.find((type) => type === input.entityType);
    if (!entityType) return { error: `entityType must be one of: ${GET_ENTITY_TYPES.join(', ')}` };
    const limit =
      typeof input.limit === 'number' ? Math.min(Math.max(1, input.limit), MAX_LIMIT) : DEFAULT_LIMIT;
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    const isReadable = (id: string) =>
      !access || programRooms.programRoomCanReadEntity(access, entityType, id);
    const found = listNewest(entityType, context, isReadable, limit + 1);
    return {
      entities: found.slice(0, limit),
      count: Math.min(found.length, limit),
      more: found.length > limit,
    };
  },
};

function listNewest(
  entityType: SearchableTypeName,
  { workspaceId, task }: ToolExecutionContext,
  isReadable: (id: string) => boolean,
  limit: number,
) {
  const table = entityTables[entityType];
  const type: SearchableType = searchableTypes[entityType];
  const ids = getDb()
    .select({ id: table.id })
    .from(table)
    .where(type.everyWorkspace ? undefined : eq(table.workspaceId, workspaceId))
    .orderBy(desc(table.createdAt))
    .all()
    .map((row) => String(row.id))
    .filter(isReadable);

  const found: { id: string; name: string; description?: string }[] = [];
  // Some of them are archived or switched off, so it takes as many as it takes.
  for (let start = 0; start < ids.length && found.length < limit; start += limit) {
    const batch = ids.slice(start, start + limit);
    const things = new Map(type.read(batch, task).map((thing) => [thing.id, thing]));
    for (const id of batch) {
      const thing = things.get(id);
      if (thing)
        found.push({ id, name: thing.name, ...(thing.description && { description: thing.description }) });
    }
  }
  return found.slice(0, limit);
}
