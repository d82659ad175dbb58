import { and, eq, inArray, ne, or, sql, type SQL } from 'drizzle-orm';
import type { RoomScope } from '#main/contracts/agents.ts';
import {
  agents,
  artifacts,
  feedItems,
  getDb,
  knowledgeApplicability,
  knowledgeDocs,
  playbooks,
  programRoomRequests,
  programs,
  programSourceBindings,
  readInstalledMap,
  workflowRuns,
} from '#main/db/index.ts';
import { ServiceError, parseContextRefs } from '#main/lib/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { roomAddsVendorsOnApproval } from '../cards/answers/vendorRule.ts';
import { cardField } from '../cards/store/records.ts';
import { readExtras } from '../workspace/extrasRecord.ts';
import { localProgramDefinition, localStoredProgram } from './programs.ts';
import { listProgramRoomAgentIds } from './roomAgents.ts';
import { roomRowById, type RoomRow } from './roomBinding.ts';

/** What a room's runs may reach. */
export interface RoomToolAccess {
  /** The connections bound to the room as its sources. */
  connectionIds: ReadonlySet<string>;
  /** The accounting program gets the vendor when the owner approves an expense. */
  addsVendorsOnApproval?: boolean;
}

export interface ProgramRoomAccessSet extends RoomToolAccess {
  /** From an entity type, such as "artifact", to the ids that the room may read. */
  entityIds: Readonly<Record<string, ReadonlySet<string>>>;
  /** Knowledge that belongs to another room. A link of an agent who works in both does not bring it here. */
  foreignIds?: ReadonlySet<string>;
}

/**
 * A room reads what it made, what the owner gave to it, to all rooms or to its crew, and what the owner attached to
 * the request at hand. It works on strangers' texts, so the rest of the workspace is closed to it.
 */

export function boundConnectionIds(workspaceId: string, programId: string): string[] {
  const rows = getDb()
    .selectDistinct({ id: programSourceBindings.connectionId })
    .from(programSourceBindings)
    .where(
      and(eq(programSourceBindings.workspaceId, workspaceId), eq(programSourceBindings.programId, programId)),
    )
    .all();
  return idsOf(rows);
}

export function getProgramRoomAccessSet(workspaceId: string, scope: RoomScope): ProgramRoomAccessSet {
  const room = roomRowById(workspaceId, scope.roomId);
  if (room?.programId !== scope.programId)
    throw new ServiceError('NOT_FOUND', 'Room not found in this workspace');
  const connectionIds = new Set(boundConnectionIds(workspaceId, room.programId));
  let entityIds: ProgramRoomAccessSet['entityIds'] | undefined;
  let knowledge: ScopedKnowledge | undefined;
  const scoped = () => (knowledge ??= scopedKnowledge(room));
  return {
    connectionIds,
    addsVendorsOnApproval: roomAddsVendorsOnApproval(workspaceId, room.programId),
    // Every tool call asks for the connections; few need this.
    get entityIds() {
      entityIds ??= { ...readableEntities(room, scoped(), scope.requestId), connection: connectionIds };
      return entityIds;
    },
    get foreignIds() {
      return scoped().elsewhere;
    },
  };
}

export const programRoomCanReadEntity = (
  access: ProgramRoomAccessSet,
  entityType: string,
  id: string,
): boolean => Object.hasOwn(access.entityIds, entityType) && access.entityIds[entityType]?.has(id) === true;

const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);

function idsWhere(
  table: typeof artifacts | typeof feedItems | typeof playbooks,
  workspaceId: string,
  where: SQL | undefined,
) {
  return idsOf(
    getDb()
      .select({ id: table.id })
      .from(table)
      .where(and(eq(table.workspaceId, workspaceId), where))
      .all(),
  );
}

/** What the owner attached to their own message. */
function attachedTo(room: RoomRow, requestId = '') {
  const { id, roomId, requesterKind, runId } = programRoomRequests;
  const run = getDb()
    .select({ inputs: workflowRuns.inputs })
    .from(programRoomRequests)
    .innerJoin(workflowRuns, eq(workflowRuns.id, runId))
    .where(and(eq(id, requestId), eq(roomId, room.id), eq(requesterKind, 'local_user')))
    .get();
  return parseContextRefs(run?.inputs);
}

function playbooksOf({ workspaceId, programId }: Pick<RoomRow, 'workspaceId' | 'programId'>): string[] {
  const installed = readInstalledMap(workspaceId);
  const packIds = localProgramDefinition(workspaceId, programId)?.contributingPackIds ?? [];
  return [
    ...idsWhere(playbooks, workspaceId, eq(playbooks.programId, programId)),
    ...packIds.flatMap((packId) => installed[packId]?.createdEntityIds.playbookIds ?? []),
  ];
}

/** What was written in its chat, for its requests or by its workflows. */
export function isRoomDocument(room: Pick<RoomRow, 'id' | 'workspaceId' | 'programId' | 'sessionId'>): SQL {
  const playbookIds = playbooksOf(room);
  return sql`(${eq(artifacts.createdBySessionId, room.sessionId)} OR ${artifacts.createdByRunId} IN
    (SELECT id FROM ${workflowRuns} WHERE ${eq(workflowRuns.roomId, room.id)}
    UNION ALL SELECT id FROM ${workflowRuns} WHERE ${inArray(workflowRuns.playbookId, playbookIds)}))`;
}

interface ScopedKnowledge {
  here: (typeof knowledgeApplicability.$inferSelect)[];
  elsewhere: Set<string>;
}

/** What was given to this room or to all, and what is another room's: also the criteria that it was made with. */
function scopedKnowledge({ workspaceId, programId }: RoomRow): ScopedKnowledge {
  const db = getDb();
  const scopes = db
    .select()
    .from(knowledgeApplicability)
    .where(eq(knowledgeApplicability.workspaceId, workspaceId))
    .all();
  const here = scopes.filter(({ scopeKey }) => scopeKey === '*' || scopeKey === `program:${programId}`);
  const criteria = db
    .select({ id: sql<string | null>`${programs.definitionJson} ->> '$.guidelineDocId'` })
    .from(programs)
    .where(
      and(
        eq(programs.workspaceId, workspaceId),
        ne(programs.id, programId),
        sql`json_valid(${programs.definitionJson})`,
      ),
    )
    .all();
  const elsewhere = new Set([
    ...scopes.map(({ targetId }) => targetId),
    ...criteria.flatMap(({ id }) => id ?? []),
  ]);
  for (const { targetId } of here) elsewhere.delete(targetId);
  return { here, elsewhere };
}

function readableEntities(
  room: RoomRow,
  { here, elsewhere }: ScopedKnowledge,
  requestId: string | undefined,
): Record<string, Set<string>> {
  const { workspaceId, programId } = room;
  const db = getDb();
  const crew = db
    .select()
    .from(agents)
    .where(inArray(agents.id, listProgramRoomAgentIds(workspaceId, programId)))
    .all();
  const given = (targetType: string, linked: readonly string[]) => [
    ...here.filter((scope) => scope.targetType === targetType).map(({ targetId }) => targetId),
    // An agent that works in two rooms is linked to the rules of both.
    ...linked.filter((id) => !elsewhere.has(id)),
  ];
  const pinned = (prefix: string) =>
    crew.flatMap(({ linkedKnowledgeIds }) =>
      linkedKnowledgeIds.flatMap((id) => (id.startsWith(prefix) ? id.slice(prefix.length) : [])),
    );

  const docs = db
    .select({
      id: knowledgeDocs.id,
      folder: knowledgeDocs.folder,
      activationMode: knowledgeDocs.activationMode,
    })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(knowledgeDocs.active, true)))
    .all();
  const docIds = new Set(
    given('knowledge_doc', [
      localStoredProgram(workspaceId, programId)?.guidelineDocId ?? '',
      ...idsOf(docs.filter(({ activationMode }) => activationMode === 'always')),
      ...crew.flatMap((agent) => [
        ...agent.linkedGuidelines,
        ...agent.linkedContextFiles,
        ...agent.linkedKnowledgeDocIds,
      ]),
    ]),
  );
  const readableDocs = docs.filter(({ id }) => docIds.has(id));

  const playbookIds = playbooksOf(room);
  const claims = given('knowledge_claim', pinned('claim:'));
  const entities = given('knowledge_entity', pinned('entity:'));
  const readable: Record<string, string[]> = {
    artifact: [
      ...readExtras(workspaceId, programId).materials.map(({ artifactId }) => artifactId),
      ...idsWhere(artifacts, workspaceId, isRoomDocument(room)),
    ],
    record: idsWhere(
      feedItems,
      workspaceId,
      or(eq(cardField('programId'), programId), inArray(feedItems.playbookId, playbookIds)),
    ),
    guideline: idsOf(readableDocs.filter(isGuideline)),
    context_file: idsOf(readableDocs.filter((doc) => !isGuideline(doc))),
    memory: given(
      'memory_item',
      crew.flatMap(({ linkedMemoryItems }) => linkedMemoryItems),
    ),
    knowledge_claim: claims,
    knowledge_entity: entities,
    knowledge_projection: pinned('projection:'),
    // As the graph's search names them.
    knowledge: [...claims.map((id) => `claim:${id}`), ...entities.map((id) => `entity:${id}`)],
    playbook: playbookIds,
    agent: idsOf(crew),
    todo: [],
    dataset: [],
    skill: crew.flatMap(({ linkedSkills }) => linkedSkills),
  };
  for (const { type, id } of attachedTo(room, requestId)) {
    if (Object.hasOwn(readable, type)) readable[type]?.push(id);
  }
  return Object.fromEntries(Object.entries(readable).map(([type, ids]) => [type, new Set(ids)]));
}
