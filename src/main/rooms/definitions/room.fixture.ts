/*
 * Fills a test database with agents, chats, programs and opened rooms. `addRoom` builds on the
 * other helpers: it makes sure of a project, an agent and a program, adds a chat, and joins them
 * through `bindProgramRoom`, so test rooms meet the same checks as real ones.
 */
import { agents, chatSessions, getDb, programs, projects, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { StoredProgramDefinition } from '#shared/rooms/index.ts';
import { PROGRAMS } from './builtInPrograms.ts';
import { programRow, requireProgram } from './programs.ts';
import { bindProgramRoom, roomSessionTitle } from './roomBinding.ts';

export const WORKSPACE = 'default';

/**
 * The name follows from the id: 'penny' becomes 'Penny', the name that the persona in `addProgram`
 * asks for. If the id is already taken, the first row stays and `more` has no effect.
 */
export function addAgent(id: string, more: Partial<typeof agents.$inferInsert> = {}): string {
  const name = id.charAt(0).toUpperCase() + id.slice(1);
  const row = { id, name, workspaceId: WORKSPACE, createdAt: timestamp(), ...more };
  getDb().insert(agents).values(row).onConflictDoNothing().run();
  return id;
}

export function addChat(more: Partial<typeof chatSessions.$inferInsert> = {}): string {
  const now = timestamp();
  const row = { id: generateId(), workspaceId: WORKSPACE, createdAt: now, updatedAt: now, ...more };
  getDb().insert(chatSessions).values(row).run();
  return row.id;
}

/** A custom program whose lead is played by the agent named Penny. */
export function addProgram(
  id: string,
  more: Partial<StoredProgramDefinition> = {},
  workspaceId = WORKSPACE,
): string {
  const definitionJson: StoredProgramDefinition = {
    id,
    name: id.charAt(0).toUpperCase() + id.slice(1),
    roomHandle: `#${id}`,
    description: `Looks after the ${id}.`,
    usesCompanyState: false,
    personas: [
      { name: 'Penny', role: 'Clerk', iconKey: 'user', colorKey: 'teal', agentTemplateNames: ['Penny'] },
    ],
    ...more,
  };
  // Taken from the finished definition, so a name or handle given in `more` reaches the columns as
  // well as the JSON.
  const { name, roomHandle } = definitionJson;
  const now = timestamp();
  getDb()
    .insert(programs)
    .values({ id, workspaceId, name, roomHandle, definitionJson, createdAt: now, updatedAt: now })
    .run();
  return id;
}

interface RoomOptions {
  workspaceId?: string;
  programId?: string;
  agentId?: string;
  definition?: Partial<StoredProgramDefinition>;
}

/** An opened room with its project, agent and chat. A program that is not built in is stored first. */
export function addRoom({
  workspaceId = WORKSPACE,
  programId = 'orders',
  agentId = 'penny',
  definition,
}: RoomOptions = {}) {
  const now = timestamp();
  const project = {
    id: workspaceId,
    workspaceId,
    name: 'Bakery',
    createdAt: now,
    updatedAt: now,
    lastModified: now,
  };
  // The project's id is the workspace's, so a second room in the same workspace shares the
  // project.
  getDb().insert(projects).values(project).onConflictDoNothing().run();
  addAgent(agentId, { workspaceId });
  // A program that exists already keeps its definition, and the `definition` option is then
  // ignored.
  if (!PROGRAMS.some(({ id }) => id === programId) && !programRow(workspaceId, programId)) {
    addProgram(programId, definition, workspaceId);
  }
  // The chat must carry the same agent as the room, or binding fails with a conflict. As each call
  // makes a new chat, opening the same program's room twice fails too.
  const sessionId = addChat({
    workspaceId,
    agentId,
    title: roomSessionTitle(requireProgram(workspaceId, programId)),
  });
  const room = bindProgramRoom({
    workspaceId,
    programId,
    sessionId,
    executorAgentId: agentId,
    provenance: 'created',
  });
  return { workspaceId, programId, roomId: room.identity.id, sessionId, agentId };
}
