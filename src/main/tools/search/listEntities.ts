/*
 * Lists the newest things of one type as ids and names, and says whether there are more. The run
 * clamps the wanted number and builds the room check, then listNewest takes the ids from the
 * type's table and lets the type's own read turn them into things, batch by batch. An id for which
 * read returns nothing is dropped, so the table alone does not decide what is listed.
 */
import { desc, eq } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { z } from 'zod';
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
import { programRooms } from '#main/rooms/directory/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { number, oneOf } from '../support/parseInput.ts';
import { GET_ENTITY_TYPES } from './getEntity.ts';
import { searchableTypes, type SearchableType, type SearchableTypeName } from './searchableTypes.ts';

type EntityTable = SQLiteTable & { id: SQLiteColumn; workspaceId: SQLiteColumn; createdAt: SQLiteColumn };

/**
 * Guideline and context_file point to the same table, so ids of both kinds come back for either;
 * the type's read has to leave out the wrong kind.
 */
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

export const listEntities = defineTool({
  name: 'list_entities',
  description:
    'List what there is of one type in this workspace, newest first, with names and ids. To find something by what it says, use search_workspace.',
  input: z.object({
    entityType: oneOf(GET_ENTITY_TYPES),
    limit: number.optional().describe(`Default ${DEFAULT_LIMIT}, at most ${MAX_LIMIT}`),
  }),
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  mockResponse: { entities: [{ id: 'art-mock-1', name: 'Sample Artifact' }], count: 1, more: false },
  run({ entityType, limit: wanted = DEFAULT_LIMIT }, context) {
    const { workspaceId, task } = context;
    // A wanted 0 or -5 becomes 1, and 500 becomes 100.
    const limit = Math.min(Math.max(1, wanted), MAX_LIMIT);
    const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
    const isReadable = (id: string) =>
      !access || programRooms.programRoomCanReadEntity(access, entityType, id);
    // One more than wanted is asked for, as the sign that there are more: with a limit of 20, a
    // 21st thing sets more to true and is cut off again below.
    const found = listNewest(entityType, context, isReadable, limit + 1);
    return {
      entities: found.slice(0, limit),
      count: Math.min(found.length, limit),
      more: found.length > limit,
    };
  },
});

function listNewest(
  entityType: SearchableTypeName,
  { workspaceId, task }: ToolExecutionContext,
  isReadable: (id: string) => boolean,
  limit: number,
) {
  const table = entityTables[entityType];
  const type: SearchableType = searchableTypes[entityType];
  // Ids alone are cheap to load in full, and the room check runs on them before anything is read.
  // Types marked everyWorkspace are not narrowed to this workspace.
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
    // The map lets the loop below follow the order of the ids, newest first, in whatever order
    // read returns its things.
    const things = new Map(type.read(batch, task).map((thing) => [thing.id, thing]));
    for (const id of batch) {
      const thing = things.get(id);
      if (thing)
        found.push({ id, name: thing.name, ...(thing.description && { description: thing.description }) });
    }
  }
  // The last batch can overshoot: with a limit of 21, 15 found in the first batch and 21 in the
  // second make 36.
  return found.slice(0, limit);
}
