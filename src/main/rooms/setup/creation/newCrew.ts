/** The crew of a room that is being created. */
import { eq } from 'drizzle-orm';
import type { z } from 'zod';
import { agents, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getAgent } from '#main/runtime/index.ts';
import { randomAvatar } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import type { createCustomProgramInputSchema, ProgramRoomTeamMember } from '#shared/rooms/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import {
  buildAgentConfiguration,
  fallbackAgentConfiguration,
  type AgentConfiguration,
} from './buildAgentConfiguration.ts';

const log = createLogger('program-creation');

export type Creation = Omit<z.output<typeof createCustomProgramInputSchema>, 'persona'>;

export interface Teammate {
  agentId: string;
  name: string;
  role: string;
  /** Its seat in the plan's team. */
  member: ProgramRoomTeamMember | undefined;
  /** Only an agent that has yet to be stored has one. */
  design?: AgentConfiguration;
}

/**
 * A system agent is refused in the same way as an agent that is missing or not active, so it can
 * never be picked as a colleague.
 */
function requireColleague(workspaceId: string, agentId: string) {
  const agent = isSystemAgentId(agentId) ? null : getAgent(agentId, workspaceId);
  if (agent?.status === 'active') return agent;
  throw new ServiceError(
    'PRECONDITION_FAILED',
    'One of the chosen agents is no longer available. Take it off the team and try again.',
  );
}

/** The lead first. New teammates come designed, but nothing is stored. */
export async function gatherCrew(input: Creation): Promise<Teammate[]> {
  // Without a plan there are no seats: every member stays undefined, the check for empty seats
  // passes and nobody is sorted ahead as lead.
  const team = input.operationalPlan?.team ?? [];
  const newSeats = team.filter(({ kind }) => kind === 'new');
  const newcomers = input.newColleagues.map((colleague, place): Teammate => {
    // By name where the lists are in different orders.
    const isNamedAlike = input.newColleagues.every(
      ({ name }) => newSeats.filter((seat) => seat.name === name).length === 1,
    );
    // Names decide only if each newcomer's name belongs to exactly one new seat; otherwise all of
    // them are matched by position. Newcomers Ann and Bo with seats Bo and Ann are paired by name,
    // but if both seats are called Bo, Ann gets the first and Bo the second.
    const member = isNamedAlike ? newSeats.find(({ name }) => name === colleague.name) : newSeats[place];
    return { ...colleague, agentId: generateId(), member };
  });
  // The Set drops repeated ids, so an agent chosen twice joins once. The role in the plan takes
  // precedence over the agent's own.
  const existing = [...new Set(input.existingAgentIds)].map((agentId): Teammate => {
    const { name, role } = requireColleague(input.workspaceId, agentId);
    const member = team.find((seat) => seat.kind === 'existing' && seat.existingAgentId === agentId);
    return { agentId, name, role: member?.role ?? role, member };
  });
  // Seats are compared by identity, which works because each member is the very object taken from
  // the team. The check runs before the design step, so a mismatched team costs no model calls.
  // The reverse is allowed: a colleague without a seat simply has no member.
  const empty = team.find((seat) => ![...newcomers, ...existing].some(({ member }) => member === seat));
  if (empty) {
    throw new ServiceError(
      'BAD_REQUEST',
      `${empty.name} is in the plan but not among the room's colleagues. Review the team and try again.`,
    );
  }
  // The designs run at the same time. One failed model call does not reject the whole batch, since
  // design answers it with a fallback configuration.
  const designed = await Promise.all(
    newcomers.map(async (one) => ({ ...one, design: await design(input, one) })),
  );
  // The sort is stable, so behind the lead the newcomers keep their order and come before the
  // existing agents.
  const isLead = ({ member }: Teammate) => Number(member?.isLead ?? false);
  return [...designed, ...existing].toSorted((one, other) => isLead(other) - isLead(one));
}

/** A model that fails does not cost the owner his room: the teammate then starts out cautious. */
async function design(input: Creation, { name, role, member }: Teammate): Promise<AgentConfiguration> {
  const { workspaceId } = input;
  const jobs =
    input.operationalPlan?.responsibilities.filter((job) => job.accountableAgentKey === member?.key) ?? [];
  // Builds the text the model designs from, one line per fact; a missing goal leaves no blank
  // line. Mara with the role "finds grants" in the room Grant Watch gives: Mara works in the room
  // "Grant Watch" and finds grants.
  const intent = [
    `${name} works in the room "${input.name}"${role && ` and ${role}`}.`,
    member?.goal,
    `The room's goal: ${input.goalText}`,
    ...jobs.map(({ title, purpose, requiredCapabilities, sourceRequirements }) => {
      // A label that is both a capability and a source is named once.
      const needs = new Set([...requiredCapabilities, ...sourceRequirements].map(({ label }) => label));
      return `${title}: ${purpose}${needs.size > 0 ? ` Needs: ${[...needs].join(', ')}.` : ''}`;
    }),
  ]
    .filter(Boolean)
    .join('\n');
  try {
    // The await matters: returning the bare promise would let a rejection pass by the catch below.
    return await buildAgentConfiguration({ workspaceId, intent, allowFallback: true });
  } catch (err) {
    log.warn(
      { err, workspaceId },
      'A new teammate could not be designed; it gets the cautious configuration',
    );
    return fallbackAgentConfiguration(intent);
  }
}

/** Stores a new teammate, and has a new or an existing one read the room's criteria. */
export function storeTeammate(
  workspaceId: string,
  teammate: Teammate,
  guidelineDocId: string | undefined,
): void {
  const { agentId: id, name, role } = teammate;
  if (teammate.design) {
    const { profile, capabilities } = teammate.design;
    // The generated profile and capabilities are spread first, so that the id, name and role
    // settled in gatherCrew win over whatever the design contains. The insert has to come before
    // requireColleague, which reads the new agent back.
    getDb()
      .insert(agents)
      .values({
        ...profile,
        ...capabilities,
        id,
        workspaceId,
        name,
        role,
        avatar: randomAvatar(),
        createdAt: timestamp(),
      })
      .run();
  }
  // An existing agent may have been deleted while the others were designed.
  const { linkedGuidelines } = requireColleague(workspaceId, id);
  // This return comes after the colleague check on purpose of order: an agent that has gone raises
  // the error even when there is no guideline to link.
  if (!guidelineDocId) return;
  // Replaces the whole list, so it is built from the guidelines just read; the agent's earlier
  // ones stay in front.
  getDb()
    .update(agents)
    .set({ linkedGuidelines: [...linkedGuidelines, guidelineDocId] })
    .where(eq(agents.id, id))
    .run();
}
