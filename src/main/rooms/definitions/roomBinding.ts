/*
 * Ties a program to its room row, its chat and the agent that does the work. Callers start from a
 * program, a chat or an agent; the paths that hand out a bound room go through `validateIdentity`,
 * which demands that the chat's agent is the room's executor. Code that changes one of the two
 * must therefore change the other in the same transaction. `resolveProgramRoom` can also adopt an
 * older chat by way of `bindProgramRoom`, so looking up a room may write.
 */
import { and, eq, notExists, or, sql } from 'drizzle-orm';
import {
  agents,
  chatSessions,
  getDb,
  perConnection,
  programRoomBudgets,
  programRoomInstances,
  timestamp,
} from '#main/db/index.ts';
import { keptUntilWrite, ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramDefinition, ProgramRoomIdentity } from '#shared/rooms/index.ts';
import { ROOM_SESSION_TITLE_PREFIX } from '#shared/schemas/chatSessionTitles.ts';
import { ROOM_COORDINATOR_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { DEFAULT_PROGRAM_ROOM_MONTHLY_BUDGET_CREDITS } from '../jobs/budget/roomBudget.ts';
import { listAllPrograms, localProgramDefinition, programNotFound } from './programs.ts';

export type RoomRow = typeof programRoomInstances.$inferSelect;
type ChatSession = typeof chatSessions.$inferSelect;

export interface ResolvedRoom {
  identity: ProgramRoomIdentity;
  session: ChatSession;
}

/** An older room chat whose agent is gone. */
interface UnboundSession {
  /**
   * Always undefined, so a caller that checks `identity` can tell this case from a bound room.
   */
  identity: undefined;
  session: ChatSession;
}

/** The agent that does a room's work when none of its crew can. */
export const legacyRoomExecutorId = (workspaceId: string, programId: string): string =>
  `${ROOM_COORDINATOR_ID_PREFIX}${programId}-${workspaceId}`;

export const roomSessionTitle = ({ roomHandle }: Pick<ProgramDefinition, 'roomHandle'>): string =>
  ROOM_SESSION_TITLE_PREFIX + roomHandle;

const inWorkspace = (workspaceId: string) => eq(programRoomInstances.workspaceId, workspaceId);

/**
 * Takes a plain id or a placeholder, so the prepared query and the search for older chats share
 * one rule. A chat that is incognito counts as absent for both.
 */
const visibleSessions = (workspaceId: string | ReturnType<typeof sql.placeholder>) =>
  and(eq(chatSessions.workspaceId, workspaceId), eq(chatSessions.incognito, false));

/**
 * Prepared statements belong to one connection, hence `perConnection`. The placeholders are filled
 * by name at each `get`.
 */
const find = perConnection((db) => {
  const isOfWorkspace = eq(programRoomInstances.workspaceId, sql.placeholder('workspaceId'));
  const isOfProgram = eq(programRoomInstances.programId, sql.placeholder('programId'));
  const isSession = eq(chatSessions.id, sql.placeholder('sessionId'));
  return {
    room: db.select().from(programRoomInstances).where(and(isOfWorkspace, isOfProgram)).prepare(),
    session: db
      .select()
      .from(chatSessions)
      .where(and(visibleSessions(sql.placeholder('workspaceId')), isSession))
      .prepare(),
  };
});

const roomRows = keptUntilWrite<RoomRow | undefined>();

/** The row as it stands; `resolveProgramRoom` checks it too. Shared: never change it. */
export const roomRow = (workspaceId: string, programId: string): RoomRow | undefined =>
  roomRows([workspaceId, programId], () => find().room.get({ workspaceId, programId }));

/**
 * Queries on every call, unlike `roomRow`. The workspace is part of the condition, so the id of
 * another workspace's room gives undefined.
 */
export const roomRowById = (workspaceId: string, roomId: string): RoomRow | undefined =>
  getDb()
    .select()
    .from(programRoomInstances)
    .where(and(inWorkspace(workspaceId), eq(programRoomInstances.id, roomId)))
    .get();

export const listRoomRows = (workspaceId: string): RoomRow[] =>
  getDb().select().from(programRoomInstances).where(inWorkspace(workspaceId)).all();

/**
 * The agent's status is not looked at: an inactive agent still counts as existing.
 */
export const agentExists = (workspaceId: string, agentId: string): boolean =>
  getDb()
    .select({ id: agents.id })
    .from(agents)
    .where(and(eq(agents.workspaceId, workspaceId), eq(agents.id, agentId)))
    .get() !== undefined;

const knownSessions = keptUntilWrite<ChatSession | undefined>();

const visibleSession = (workspaceId: string, sessionId: string) =>
  knownSessions([workspaceId, sessionId], () => find().session.get({ workspaceId, sessionId }));

/** A binding that has drifted stops the caller: it is never repaired in silence. */
export function validateIdentity(room: ProgramRoomIdentity): ResolvedRoom {
  // The fields are picked one by one because `room` may be a full stored row, whose other columns
  // do not belong in the identity.
  const { id, workspaceId, programId, sessionId, executorAgentId, provenance, createdAt } = room;
  const session = visibleSession(workspaceId, sessionId);
  // A chat that is missing, incognito or in another workspace gives undefined here and fails just
  // like one with a different agent.
  if (session?.agentId !== executorAgentId) {
    throw new ServiceError(
      'CONFLICT',
      'Room session association changed. Restore its saved session and executor before continuing.',
    );
  }
  return {
    identity: { id, workspaceId, programId, sessionId, executorAgentId, provenance, createdAt },
    session,
  };
}

/** Binding the same pair again changes nothing. */
export function bindProgramRoom(input: Omit<ProgramRoomIdentity, 'id' | 'createdAt'>): ResolvedRoom {
  const { workspaceId, programId, sessionId, executorAgentId } = input;
  return getDb().transaction((db) => {
    if (!localProgramDefinition(workspaceId, programId)) throw programNotFound();
    const existing = roomRow(workspaceId, programId);
    if (existing) {
      // Only the chat and the executor are compared. Another `provenance` is neither a conflict
      // nor stored.
      if (existing.sessionId === sessionId && existing.executorAgentId === executorAgentId) {
        return validateIdentity(existing);
      }
      throw new ServiceError('CONFLICT', 'This program already has a different room association');
    }
    // Validated before the inserts, so the chat has to exist and carry the executor's id already;
    // a mismatch leaves nothing written.
    const room = validateIdentity({ ...input, id: generateId(), createdAt: timestamp() });
    if (!agentExists(workspaceId, executorAgentId)) {
      throw new ServiceError('NOT_FOUND', 'Room executor not found in this workspace');
    }
    db.insert(programRoomInstances).values(room.identity).run();
    // Written in the same transaction as the room, so a newly bound room starts with its monthly
    // limit in place.
    db.insert(programRoomBudgets)
      .values({
        roomId: room.identity.id,
        workspaceId,
        monthlyLimitCredits: DEFAULT_PROGRAM_ROOM_MONTHLY_BUDGET_CREDITS,
        updatedAt: room.identity.createdAt,
        updatedByKind: 'local_owner',
      })
      .run();
    return room;
  });
}

/** Moves the room and its chat to another agent together. */
export function reassignProgramRoomExecutor(input: {
  workspaceId: string;
  programId: string;
  newExecutorAgentId: string;
}): ResolvedRoom {
  const { workspaceId, programId, newExecutorAgentId: executorAgentId } = input;
  return getDb().transaction((db) => {
    const room = roomRow(workspaceId, programId);
    if (!room) throw new ServiceError('NOT_FOUND', 'Room has no association to reassign');
    // Nothing is written for the same agent, but the pair is still checked, so a drifted chat
    // raises the conflict here.
    if (room.executorAgentId === executorAgentId) return validateIdentity(room);
    if (!agentExists(workspaceId, executorAgentId)) {
      throw new ServiceError('NOT_FOUND', 'New room executor not found in this workspace');
    }
    // The chat and the room row change within one transaction. If only one were changed, the next
    // `validateIdentity` would refuse the room.
    db.update(chatSessions)
      .set({ agentId: executorAgentId })
      .where(eq(chatSessions.id, room.sessionId))
      .run();
    db.update(programRoomInstances)
      .set({ executorAgentId })
      .where(eq(programRoomInstances.id, room.id))
      .run();
    // A copy is passed because the row from `roomRow` is shared and still names the old agent. The
    // check needs the chat as just written; its former agent would raise the conflict.
    return validateIdentity({ ...room, executorAgentId });
  });
}

/** Chats that look like the program's room. One that a room holds already is that room's, whatever its title. */
function legacySessions(workspaceId: string, program: ProgramDefinition): ChatSession[] {
  const db = getDb();
  // Refers to the chat of the outer query, so it is evaluated for each candidate and drops those a
  // room already holds.
  const itsRoom = db
    .select({ id: programRoomInstances.id })
    .from(programRoomInstances)
    .where(eq(programRoomInstances.sessionId, chatSessions.id));
  const looksLikeTheRoom = or(
    eq(chatSessions.title, roomSessionTitle(program)),
    eq(chatSessions.agentId, legacyRoomExecutorId(workspaceId, program.id)),
  );
  return db
    .select()
    .from(chatSessions)
    .where(and(visibleSessions(workspaceId), looksLikeTheRoom, notExists(itsRoom)))
    .all();
}

/** The program's room. An older room chat that is found on the way is adopted, so this may write. */
export function resolveProgramRoom(
  workspaceId: string,
  programId: string,
): ResolvedRoom | UnboundSession | undefined {
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) throw programNotFound();
  const room = roomRow(workspaceId, programId);
  if (room) return validateIdentity(room);

  // Two matches are enough to stop: choosing one could tie the room to the wrong conversation.
  const [session, another] = legacySessions(workspaceId, program);
  if (another) {
    throw new ServiceError(
      'CONFLICT',
      'Multiple legacy room sessions match this program. Resolve the association before continuing.',
    );
  }
  if (!session) return undefined;
  // Binding needs an existing agent, so such a chat is returned without an identity and nothing is
  // written.
  if (!session.agentId || !agentExists(workspaceId, session.agentId)) return { identity: undefined, session };
  return bindProgramRoom({
    workspaceId,
    programId,
    sessionId: session.id,
    executorAgentId: session.agentId,
    provenance: 'legacy_adopted',
  });
}

/**
 * Validation comes first, so a drifted room throws even if its program could be found.
 */
const programOfRoom = (room: RoomRow) =>
  localProgramDefinition(room.workspaceId, validateIdentity(room).identity.programId);

/** The program whose room holds its conversation in this chat. */
export function programForRoomSession(workspaceId: string, sessionId: string): ProgramDefinition | undefined {
  const session = visibleSession(workspaceId, sessionId);
  if (!session) return undefined;
  // The query does not name the workspace because `visibleSession` has already placed this chat in
  // it.
  const room = getDb()
    .select()
    .from(programRoomInstances)
    .where(eq(programRoomInstances.sessionId, sessionId))
    .get();
  if (room) return programOfRoom(room);

  // Every turn of an ordinary chat comes here, and need not read the programs.
  const { title, agentId } = session;
  if (!title.startsWith(ROOM_SESSION_TITLE_PREFIX) && !agentId?.startsWith(ROOM_COORDINATOR_ID_PREFIX))
    return undefined;
  const [program, another] = listAllPrograms(workspaceId).filter(
    (candidate) =>
      roomSessionTitle(candidate) === title || legacyRoomExecutorId(workspaceId, candidate.id) === agentId,
  );
  // No match and several matches both give undefined here, whereas `resolveProgramRoom` throws
  // when several chats match one program.
  if (!program || another) return undefined;
  // The title or agent alone does not settle it: the program may already have a room with another
  // chat. It counts only if resolving, which may adopt this chat, ends at the same id.
  return resolveProgramRoom(workspaceId, program.id)?.session.id === sessionId ? program : undefined;
}

/** The program whose room this agent executes. */
export function programForRoomAgent(workspaceId: string, agentId: string): ProgramDefinition | undefined {
  const [room, another] = listRoomRows(workspaceId).filter(
    ({ executorAgentId }) => executorAgentId === agentId,
  );
  // An agent may execute several rooms, and its id alone cannot tell which one is meant, so the
  // caller has to go by the chat.
  if (another) {
    throw new ServiceError(
      'CONFLICT',
      'Room session scope is required for an agent assigned to multiple rooms',
    );
  }
  if (room) return programOfRoom(room);
  // Undoes `legacyRoomExecutorId`: for 'orders' in workspace 'default' the suffix is '-default',
  // and cutting it and the prefix leaves 'orders'. The lookup below then gives undefined if no
  // such program exists.
  const suffix = `-${workspaceId}`;
  if (!agentId.startsWith(ROOM_COORDINATOR_ID_PREFIX) || !agentId.endsWith(suffix)) return undefined;
  return localProgramDefinition(
    workspaceId,
    agentId.slice(ROOM_COORDINATOR_ID_PREFIX.length, -suffix.length),
  );
}
