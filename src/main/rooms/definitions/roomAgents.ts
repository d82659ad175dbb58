import { and, eq, sql } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { keptUntilWrite } from '#main/lib/index.ts';
import {
  crewAgentNamesFor,
  type ProgramRoomTeamMember,
  type StoredProgramDefinition,
  operationalPlanOf,
} from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { listAddedCrewAgentIds } from '../workspace/extrasRecord.ts';
import { localProgramDefinition, localStoredProgram } from './programs.ts';
import { roomRow } from './roomBinding.ts';

const knownAgents = keptUntilWrite<readonly { id: string; name: string }[]>();

/** The oldest first, so that a second agent of a name never takes the place of the first. */
const activeAgents = (workspaceId: string) =>
  knownAgents([workspaceId], () =>
    getDb()
      .select({ id: agents.id, name: agents.name })
      .from(agents)
      .where(and(eq(agents.workspaceId, workspaceId), eq(agents.status, 'active')))
      .orderBy(sql`rowid`)
      .all(),
  );

/** The room's crew: its executor, whatever its status, then the program's active agents, then those the owner added. */
export function listProgramRoomAgentIds(workspaceId: string, programId: string): string[] {
  const active = activeAgents(workspaceId);
  const seated = Object.values(localStoredProgram(workspaceId, programId)?.roomTeamAgentIds ?? {});
  const names = crewAgentNamesFor(localProgramDefinition(workspaceId, programId) ?? { personas: [] });
  const team = active.filter(({ id, name }) =>
    seated.length > 0 ? seated.includes(id) : names.includes(name),
  );
  const added = listAddedCrewAgentIds(workspaceId, programId).filter((id) =>
    active.some((agent) => agent.id === id),
  );
  const executor = roomRow(workspaceId, programId)?.executorAgentId;
  return [...new Set([...(executor ? [executor] : []), ...team.map(({ id }) => id), ...added])];
}

export const programRoomIncludesAgent = (workspaceId: string, programId: string, agentId: string): boolean =>
  listProgramRoomAgentIds(workspaceId, programId).includes(agentId);

/** The order of the names decides. */
export function firstActiveAgentByTemplateName(
  workspaceId: string,
  names: readonly string[],
): string | undefined {
  const active = activeAgents(workspaceId);
  return names.flatMap((name) => active.find((agent) => agent.name === name)?.id ?? [])[0];
}

/** The agent in a seat of the plan's team. A seat whose agent has left stays empty. */
export function resolveTeamMemberAgentId(
  workspaceId: string,
  stored: Pick<StoredProgramDefinition, 'personas' | 'roomTeamAgentIds'>,
  member: Pick<ProgramRoomTeamMember, 'key' | 'name' | 'kind' | 'existingAgentId'>,
): string | undefined {
  const seated = new Map(Object.entries(stored.roomTeamAgentIds ?? {})).get(member.key);
  if (seated) return activeAgents(workspaceId).find(({ id }) => id === seated)?.id;
  if (member.kind === 'existing' && member.existingAgentId) return member.existingAgentId;
  const names = stored.personas.find(({ name }) => name === member.name)?.agentTemplateNames;
  return firstActiveAgentByTemplateName(workspaceId, names ?? [member.name]);
}

export function resolveRoomLeadAgentId(workspaceId: string, programId: string): string | undefined {
  const stored = localStoredProgram(workspaceId, programId);
  const lead = operationalPlanOf(stored)?.team.find(({ isLead }) => isLead);
  const names = localProgramDefinition(workspaceId, programId)?.personas[0]?.attribution.agentTemplateNames;
  const present = roomRow(workspaceId, programId)?.executorAgentId;
  return (
    (stored && lead && resolveTeamMemberAgentId(workspaceId, stored, lead)) ??
    // Two rooms may each have a teammate of the same name.
    activeAgents(workspaceId).find(({ id }) => id === stored?.personas[0]?.agentId)?.id ??
    firstActiveAgentByTemplateName(workspaceId, names ?? []) ??
    // A ready-made room would lose a lead whom the owner has renamed.
    activeAgents(workspaceId).find(({ id }) => id === present && !isSystemAgentId(id))?.id
  );
}
