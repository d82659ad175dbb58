/** Agents join and leave the crews of rooms. */
import { and, eq } from 'drizzle-orm';
import { emailChannels, getDb, programRoomResponsibilities, programs, timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { deleteAgent, getAgent } from '#main/runtime/index.ts';
import { operationalPlanOf, type StoredProgramDefinition } from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { PROGRAMS } from '../../definitions/builtInPrograms.ts';
import { localProgramDefinition, parseStoredDefinition, programRow } from '../../definitions/programs.ts';
import { listProgramRoomAgentIds, resolveTeamMemberAgentId } from '../../definitions/roomAgents.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { keepingAcceptedScope } from '../../jobs/background/scope.ts';
import { listAddedCrewAgentIds, setAddedCrewAgentIds } from '../extrasRecord.ts';
import { colleaguesOf, faceColorAt } from './crewDirectory.ts';

/** The seat of an agent that has none in the plan's team. */
export const memberSeat = (agentId: string): string => `member-${agentId}`;

/** Who sits in a room is not what the owner accepted for its background checks, so those go on. */
function writeDefinition(workspaceId: string, definition: StoredProgramDefinition): void {
  // Both joining and leaving write the definition through here, so the accepted scope is kept in
  // one place; a new kind of crew change should do the same.
  keepingAcceptedScope({ workspaceId, programId: definition.id }, () =>
    getDb()
      .update(programs)
      .set({ definitionJson: { ...definition }, updatedAt: timestamp() })
      .where(eq(programs.id, definition.id))
      .run(),
  );
}

/**
 * Adds an agent in two places: the stored definition, which gets a face and a seat, and the list
 * of added agents, which later decides who may be removed. A program without a stored row gets
 * only the second.
 */
export function addAgentToProgramCrew(
  workspaceId: string,
  programId: string,
  agentId: string,
): { added: boolean } {
  const row = programRow(workspaceId, programId);
  // Asked before availability, so that an archived program gets the refusal that tells the owner
  // what to do.
  if (row?.status === 'archived') throw refusal('Restore this program before changing its crew.');
  if (!localProgramDefinition(workspaceId, programId)) throw refusal('This program is not available.');
  const agent = colleaguesOf(workspaceId).get(agentId);
  if (!agent) throw refusal('That agent is not available to add.');
  const present = listProgramRoomAgentIds(workspaceId, programId);
  // An agent already present is left as it is and does not enter the added list, so a member who
  // came with the room does not become removable.
  if (present.includes(agentId)) return { added: false };

  // The definition and the added list change together or not at all; a seat without an entry in
  // the list could not be removed again.
  getDb().transaction(() => {
    if (row) {
      const stored = parseStoredDefinition(row);
      // With no seats and Penny present, adding `sam` writes `member-penny` and `member-sam`. The
      // next agent finds seats in place and adds only its own.
      const seats = stored.roomTeamAgentIds ?? {};
      // Once there are seats only they count, so whoever was there by name gets one.
      const unseated = Object.keys(seats).length > 0 ? [] : present.filter((id) => !isSystemAgentId(id));
      const { name, role } = agent;
      const colorKey = faceColorAt(stored.personas.length);
      // The face carries the agent's id, so removal can tell it from the face of a namesake.
      writeDefinition(workspaceId, {
        ...stored,
        personas: [
          ...stored.personas,
          { name, iconKey: 'users', colorKey, role, agentTemplateNames: [name], agentId },
        ],
        roomTeamAgentIds: {
          ...seats,
          ...Object.fromEntries([...unseated, agentId].map((id) => [memberSeat(id), id])),
        },
      });
    }
    setAddedCrewAgentIds(workspaceId, programId, [...listAddedCrewAgentIds(workspaceId, programId), agentId]);
  });
  return { added: true };
}

/**
 * Undoes what `addAgentToProgramCrew` wrote, unless the agent still has work in the room. Planned
 * jobs are not passed to `dutyOf` here, so only activated jobs and enabled mail intake hold it
 * back.
 */
export function removeAgentFromProgramCrew(
  workspaceId: string,
  programId: string,
  agentId: string,
): { removed: true } {
  const added = listAddedCrewAgentIds(workspaceId, programId);
  if (!added.includes(agentId)) throw refusal('Only an agent you added to this room can be removed here.');
  const row = programRow(workspaceId, programId);
  const agent = colleaguesOf(workspaceId).get(agentId);
  // An agent that is no longer among the colleagues has no duty to check and can be taken off
  // directly.
  const duty = agent && dutyOf(workspaceId, programId, agentId);
  if (duty) {
    const room = row?.name ?? localProgramDefinition(workspaceId, programId)?.name ?? programId;
    throw refusal(`${agent.name} ${duty(room)}.`);
  }
  getDb().transaction(() => {
    if (row) {
      const stored = parseStoredDefinition(row);
      const name = getAgent(agentId, workspaceId)?.name;
      // A face with an agent id is matched by that id alone. One without an id is matched by
      // template name, and stays if the agent's name can't be found. The agent's seats go whatever
      // their keys are.
      writeDefinition(workspaceId, {
        ...stored,
        personas: stored.personas.filter((persona) =>
          persona.agentId
            ? persona.agentId !== agentId
            : !(name && persona.agentTemplateNames?.includes(name)),
        ),
        roomTeamAgentIds: Object.fromEntries(
          Object.entries(stored.roomTeamAgentIds ?? {}).filter(([, seated]) => seated !== agentId),
        ),
      });
    }
    setAddedCrewAgentIds(
      workspaceId,
      programId,
      added.filter((id) => id !== agentId),
    );
  });
  return { removed: true };
}

/** Deletes an agent that no room depends on; it leaves the crews that the owner added it to. */
export function deleteAgentUnlessRoomsNeedIt(agentId: string): void {
  // Leaving comes before deletion, because leaving still reads the agent's name to find its faces.
  // One transaction holds both, so a refusal from any room or from `deleteAgent` gives back the
  // places already given up.
  getDb().transaction(() => {
    // A system agent or an unknown id skips the rooms; `deleteAgent` alone decides what happens to
    // it.
    const agent = isSystemAgentId(agentId) ? null : getAgent(agentId);
    if (agent) leaveRooms(agent);
    deleteAgent(agentId);
  });
}

function leaveRooms({ id, name, workspaceId }: { id: string; name: string; workspaceId: string }): void {
  // Archived rooms too: they may be restored.
  const stored = getDb()
    .select()
    .from(programs)
    .where(eq(programs.workspaceId, workspaceId))
    .all()
    .map(parseStoredDefinition);
  // Built-in programs are visited along with the stored ones, because a room may exist for a
  // program that has no stored definition.
  for (const room of [...PROGRAMS, ...stored]) {
    // The search by identity hands over the definition for a stored room and undefined for a
    // built-in one.
    const need = needOf(
      workspaceId,
      room.id,
      id,
      stored.find((one) => one === room),
    );
    if (need) throw refusal(`${name} ${need(room.name)}, or make ${name} inactive.`);
    // Only places the owner gave are taken back, and `removeAgentFromProgramCrew` would refuse any
    // other.
    if (listAddedCrewAgentIds(workspaceId, room.id).includes(id))
      removeAgentFromProgramCrew(workspaceId, room.id, id);
  }
}

/** What the room needs the agent for, and what the owner can do about it. */
function needOf(
  workspaceId: string,
  programId: string,
  agentId: string,
  stored: StoredProgramDefinition | undefined,
) {
  // Without a stored definition no seats are found, and the answer rests on the room's executor,
  // its mail and its activated jobs.
  const plan = operationalPlanOf(stored);
  const seats =
    plan?.team.filter(
      (member) => stored && resolveTeamMemberAgentId(workspaceId, stored, member) === agentId,
    ) ?? [];
  // Leading is checked first, since it takes deleting the room to end it, while the other duties
  // can be handed over or switched off.
  if (roomRow(workspaceId, programId)?.executorAgentId === agentId || seats.some(({ isLead }) => isLead)) {
    return (room: string) => `leads the room "${room}". Delete that room first`;
  }
  // The plan names its accountable agents by seat key, so the agent's seats link it to a planned
  // job.
  const planned = plan?.responsibilities.find((one) =>
    seats.some(({ key }) => key === one.accountableAgentKey),
  );
  // The planned title is only a proposal here: `dutyOf` ignores it once the room has activated
  // jobs.
  return dutyOf(workspaceId, programId, agentId, planned?.title);
}

/** The agent's work in the room that would fail without it. `plannedJob` counts while no job is activated. */
function dutyOf(workspaceId: string, programId: string, agentId: string, plannedJob?: string) {
  const ofRoom = (table: typeof emailChannels | typeof programRoomResponsibilities) =>
    and(eq(table.workspaceId, workspaceId), eq(table.programId, programId));
  const channel = getDb().select().from(emailChannels).where(ofRoom(emailChannels)).get();
  // A channel that is switched off doesn't hold its agent.
  if (channel?.enabled && channel.agentId === agentId) {
    return (room: string) => `takes in the mail of the room "${room}". Turn its email intake off first`;
  }
  const { title, accountableAgentId } = programRoomResponsibilities;
  const activated = getDb()
    .select({ title, accountableAgentId })
    .from(programRoomResponsibilities)
    .where(ofRoom(programRoomResponsibilities))
    .all();
  // Activated jobs replace the plan as a whole. If the plan gives a report to `sam` but the
  // activated job names `penny`, then `sam` is free to go.
  const job =
    activated.length > 0 ? activated.find((one) => one.accountableAgentId === agentId)?.title : plannedJob;
  // Gives back a function, because only the callers know the room's name; each completes the
  // sentence with the agent's name in front.
  return job === undefined
    ? undefined
    : (room: string) => `answers for "${job}" in the room "${room}". Hand that job over first`;
}
