/** Who works in which room. */
import { eq, sql } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { personaForAgent, type ProgramDefinition } from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { localStoredProgram } from '../../definitions/programs.ts';
import { listProgramRoomAgentIds, resolveRoomLeadAgentId } from '../../definitions/roomAgents.ts';
import { listInstalledPrograms } from './installedPrograms.ts';

/** For the faces of a custom room. */
const CREW_COLORS = ['teal', 'amber', 'indigo', 'sky'] as const;
/** For those who play no face. */
const CREW_DEFAULT_COLORS = ['slate', 'sky', 'indigo', 'amber', 'teal'] as const;

export const faceColorAt = (place: number): string => CREW_COLORS[place % CREW_COLORS.length] ?? 'slate';
export const defaultColorAt = (place: number): string =>
  CREW_DEFAULT_COLORS[place % CREW_DEFAULT_COLORS.length] ?? 'slate';

export function workspaceAgents(workspaceId: string) {
  const { id, name, role, description, status, avatar, runtimeConfig } = agents;
  return getDb()
    .select({ id, name, role, description, status, avatar, runtimeConfig })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .orderBy(sql`rowid`)
    .all();
}

export type Colleague = ReturnType<typeof workspaceAgents>[number];

/** The agents that the owner can work with, by id: the active ones, without Tavrin's own. */
export const colleaguesOf = (workspaceId: string): Map<string, Colleague> =>
  new Map(
    workspaceAgents(workspaceId)
      .filter(({ id, status }) => status === 'active' && !isSystemAgentId(id))
      .map((agent) => [agent.id, agent]),
  );

const entryOf = ({ id, name, role, avatar, runtimeConfig }: Colleague) => ({
  agentId: id,
  name,
  role,
  avatar,
  available: !runtimeConfig || runtimeConfig.backend === 'tavrin',
});

/** Tells which face an agent plays. A face that is bound to the agent holds whatever the agent is called now. */
export function faceFinder(workspaceId: string, program: ProgramDefinition) {
  const stored = localStoredProgram(workspaceId, program.id)?.personas ?? [];
  return (agent: { id: string; name: string }) =>
    program.personas[stored.findIndex(({ agentId }) => agentId === agent.id)] ??
    personaForAgent(agent, program);
}

function crewsOf(workspaceId: string) {
  const colleagues = colleaguesOf(workspaceId);
  return listInstalledPrograms(workspaceId).map((program) => ({
    program,
    members: listProgramRoomAgentIds(workspaceId, program.id).flatMap((id) => colleagues.get(id) ?? []),
  }));
}

/** Rooms with nobody in them are left out. */
export const listCrewDirectory = (workspaceId: string) =>
  crewsOf(workspaceId)
    .filter(({ members }) => members.length > 0)
    .map(({ program, members }) => {
      const faceOf = faceFinder(workspaceId, program);
      const crew = members.map((agent, place) => {
        const face = faceOf(agent);
        return {
          ...entryOf(agent),
          /** The name under which the agent works in the room. */
          face: face?.name ?? null,
          iconKey: face?.iconKey ?? 'user',
          colorKey: face?.colorKey ?? defaultColorAt(place),
        };
      });
      return {
        programId: program.id,
        name: program.name,
        roomHandle: program.roomHandle,
        route: program.route,
        crew,
      };
    });

const roomOf = ({ id, name, roomHandle, route }: ProgramDefinition) => ({
  programId: id,
  name,
  roomHandle,
  route,
});

export const listProgramsForCrewAgent = (workspaceId: string, agentId: string) =>
  listInstalledPrograms(workspaceId)
    .filter(({ id }) => listProgramRoomAgentIds(workspaceId, id).includes(agentId))
    .map(roomOf);

/** The rooms whose crew holds the agent, and the first that it leads. */
export function directAgentMembership(workspaceId: string, agentId: string) {
  const programs = listProgramsForCrewAgent(workspaceId, agentId);
  const leads = programs.find(({ programId }) => resolveRoomLeadAgentId(workspaceId, programId) === agentId);
  return { programs, leads: leads ?? null };
}

/** The agents in no room, and the owner's own rooms, which they could join. */
export function listDirectAgentsOutsidePrograms(workspaceId: string) {
  const crews = crewsOf(workspaceId);
  const inRooms = new Set(crews.flatMap(({ members }) => members.map(({ id }) => id)));
  return {
    agents: [...colleaguesOf(workspaceId).values()].filter(({ id }) => !inRooms.has(id)).map(entryOf),
    customPrograms: crews
      .filter(({ program }) => localStoredProgram(workspaceId, program.id))
      .map(({ program }) => roomOf(program)),
  };
}
