/*
 * Opens the chat room of a program and returns its room, session, agent and title. Each opening
 * works out the leading agent anew, falling back to a coordinator agent that is created when
 * needed. A room with an identity is then reassigned or left as it is, while one without gets a
 * session and a binding. The default background work is ensured only after that transaction has
 * ended.
 */
import { eq } from 'drizzle-orm';
import { agents, chatSessions, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import { localStoredProgram, requireProgram } from './programs.ts';
import { resolveRoomLeadAgentId } from './roomAgents.ts';
import {
  bindProgramRoom,
  legacyRoomExecutorId,
  reassignProgramRoomExecutor,
  resolveProgramRoom,
  roomSessionTitle,
  type ResolvedRoom,
} from './roomBinding.ts';
import { ensureDefaultRoomBackground } from '../jobs/background/configure.ts';

/** The agent that stands in while none of the program's own can lead. */
function ensureCoordinator(workspaceId: string, program: ProgramDefinition): string {
  // The id is derived from workspace and program, so later calls find the same agent instead of
  // adding another.
  const id = legacyRoomExecutorId(workspaceId, program.id);
  const stored = localStoredProgram(workspaceId, program.id);
  // A stored program lends its first persona's name, or "Assistant" after its own name if it has
  // none; other programs get "Coordinator".
  const identity = {
    name: stored ? (program.personas[0]?.name ?? `${program.name} Assistant`) : `${program.name} Coordinator`,
    role: `${program.name} Coordinator for ${program.roomHandle} — fallback identity; no resolvable real teammate.`,
    ...(stored?.guidelineDocId && { linkedGuidelines: [stored.guidelineDocId] }),
  };
  const db = getDb();
  const existing = db.select().from(agents).where(eq(agents.id, id)).get();
  if (!existing) {
    const description = `System agent behind the ${program.roomHandle} room composer.`;
    db.insert(agents)
      .values({ id, workspaceId, ...identity, description, riskTolerance: 'low', createdAt: timestamp() })
      .run();
  } else if (existing.name !== identity.name || existing.role !== identity.role) {
    db.update(agents).set(identity).where(eq(agents.id, id)).run();
  }
  return id;
}

function bindToLead(workspaceId: string, program: ProgramDefinition): ResolvedRoom {
  const programId = program.id;
  const room = resolveProgramRoom(workspaceId, programId);
  // The coordinator is created or updated only when no lead is found.
  const agentId = resolveRoomLeadAgentId(workspaceId, programId) ?? ensureCoordinator(workspaceId, program);
  if (room?.identity) {
    // An adopted chat keeps the agent that it was held with.
    if (room.identity.provenance === 'legacy_adopted') return room;
    return reassignProgramRoomExecutor({ workspaceId, programId, newExecutorAgentId: agentId });
  }
  // An existing chat without an identity keeps its session id. The insert below then conflicts and
  // changes only the agent, leaving title and dates alone, and the room is bound as
  // legacy_adopted. On the next opening that provenance returns it unchanged, even if another
  // agent leads by then.
  const sessionId = room?.session.id ?? generateId();
  const now = timestamp();
  getDb()
    .insert(chatSessions)
    .values({
      id: sessionId,
      workspaceId,
      agentId,
      title: roomSessionTitle(program),
      createdAt: now,
      updatedAt: now,
    })
    .onConflictDoUpdate({ target: chatSessions.id, set: { agentId } })
    .run();
  const provenance = room ? 'legacy_adopted' : 'created';
  return bindProgramRoom({ workspaceId, programId, sessionId, executorAgentId: agentId, provenance });
}

/** Opens a program's room: makes it the first time, and hands it to whoever leads the program now. */
export function getRoomSession(workspaceId: string, programId: string) {
  const program = requireProgram(workspaceId, programId);
  // Agent, session and binding are written in one transaction, so an error on the way does not
  // leave a session without its room.
  const { identity } = getDb().transaction(() => bindToLead(workspaceId, program));
  ensureDefaultRoomBackground(workspaceId, programId);
  return {
    roomId: identity.id,
    sessionId: identity.sessionId,
    agentId: identity.executorAgentId,
    title: roomSessionTitle(program),
  };
}
