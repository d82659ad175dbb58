/*
 * Turns a room proposal, in which jobs refer to teammates by name, into an operational plan in
 * which they refer to them by key. The team is settled first, then its lead, then the jobs,
 * because a job whose teammate cannot be found falls to the lead. A health check for the lead is
 * added last, and the result goes through the shared schema, whose parse throws on a plan it does
 * not accept. A second function takes a finished plan and puts one workspace agent in place of its
 * team.
 */
import {
  programRoomOperationalPlanSchema,
  type ProgramRoomCadence,
  type ProgramRoomOperationalPlan,
  type ProgramRoomProposal,
  type ProgramRoomResponsibility,
  type ProgramRoomTeamMember,
  type ProposedResponsibility,
} from '#shared/rooms/index.ts';
import { slugify } from '#shared/slugify.ts';
import {
  keyMaker,
  normalizeCapabilities,
  normalizeSources,
  withHandOffsAsRoomWork,
  withPublicWebForWebSearch,
} from './planRequirements.ts';

/** An agent of the workspace that a new room may take on. */
export interface RosterEntry {
  id: string;
  name: string;
  role: string;
  description: string;
}

const HEALTH_CHECK_KEY = 'room-health';
/**
 * Used when a proposed cadence has an empty description; the key is the cadence's mode.
 */
const CADENCE_WORDS = {
  manual: 'Run when asked',
  event: 'When relevant room work changes',
  interval: 'Weekdays at 9:00 AM',
};

/**
 * Case and outer spaces do not count, so " mara " matches "Mara". Spaces inside a name do.
 */
const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

export function buildOperationalPlan(
  proposal: ProgramRoomProposal,
  roster: readonly RosterEntry[],
): { plan: ProgramRoomOperationalPlan; suggestedExistingAgentIds: string[] } {
  const members = teamOf(proposal, roster);
  const memberNamed = (name: string) => members.find((member) => isSameName(member.name, name));
  // Whoever answers for the first job leads, and takes the jobs of names that are not on the team.
  const lead = proposal.responsibilities
    .map(({ accountableAgent }) => memberNamed(accountableAgent))
    .find(Boolean);
  // The lead comes from the first job whose name is on the team. If job one names an absent Ann
  // and job two names Mara, Mara leads and takes Ann's job too. When no job names a member, the
  // first member leads, which is a newcomer if there is one.
  const leadKey = (lead ?? members[0])?.key ?? '';
  // The lead counts as 1 and the others as 0, so the lead moves to the front; the sort is stable
  // and leaves the rest in team order.
  const team = members
    .map((member) => ({ ...member, isLead: member.key === leadKey }))
    .toSorted((one, other) => Number(other.isLead) - Number(one.isLead));

  // The health check's key is handed in before the jobs are keyed, so that a job titled "Room
  // health" does not end up with the same one.
  const uniqueKey = keyMaker([HEALTH_CHECK_KEY]);
  const jobs = proposal.responsibilities.map((proposed): ProgramRoomResponsibility => {
    // Has to come first: the capabilities and sources below are read from its result, not from the
    // job as proposed.
    const job = withHandOffsAsRoomWork(proposed, proposal.responsibilities);
    const requiredCapabilities = normalizeCapabilities(job.requiredCapabilities);
    return {
      key: uniqueKey(slugify(job.title, 'responsibility')),
      kind: 'operational',
      title: job.title,
      purpose: job.purpose,
      accountableAgentKey: memberNamed(job.accountableAgent)?.key ?? leadKey,
      firstTask: job.firstTask,
      cadence: cadenceOf(job),
      requiredCapabilities,
      sourceRequirements: withPublicWebForWebSearch(
        requiredCapabilities,
        normalizeSources(job.sourceRequirements),
      ),
      successEvidence: job.successEvidence,
    };
  });
  return {
    plan: programRoomOperationalPlanSchema.parse({
      goalText: proposal.goalText,
      team,
      responsibilities: [...jobs, healthCheck(leadKey)],
    }),
    suggestedExistingAgentIds: team.flatMap(({ existingAgentId }) => existingAgentId ?? []),
  };
}

/**
 * The lead is known only once the jobs have been matched to the team, so members are built without
 * that mark.
 */
type Member = Omit<ProgramRoomTeamMember, 'isLead'>;

/**
 * Names in existingAgents that the roster lacks drop out, and the Set removes an agent that was
 * named twice. With only Sam on the roster, "Sam", "sam " and "Zoe" give one Sam. A proposed
 * newcomer called Sam is then dropped in favour of the existing agent.
 */
function teamOf({ crew, existingAgents }: ProgramRoomProposal, roster: readonly RosterEntry[]): Member[] {
  // One key maker serves both groups, so two members whose names or ids give the same slug still
  // get different keys.
  const uniqueKey = keyMaker();
  const existing = [
    ...new Set(existingAgents.flatMap((name) => roster.find((agent) => isSameName(agent.name, name)) ?? [])),
  ];
  // Jobs name their teammate, so a name stands on the team once.
  const newcomers = crew.filter(
    ({ name }, index) =>
      ![...existing, ...crew.slice(0, index)].some((other) => isSameName(other.name, name)),
  );
  return [
    ...newcomers.map((member): Member => ({
      ...member,
      key: uniqueKey(`new-${slugify(member.name, 'teammate')}`),
      kind: 'new',
      existingAgentId: null,
    })),
    ...existing.map(({ id, name, role, description }): Member => {
      // A blank description makes the goal fall back to the role, and a blank role to a general
      // phrase, so neither text is ever empty.
      const about = description.trim();
      return {
        key: uniqueKey(`existing-${slugify(id, 'agent')}`),
        kind: 'existing',
        existingAgentId: id,
        name: name.trim().slice(0, 200),
        role: role.trim().slice(0, 80) || 'contributes to this room',
        goal: (about || `Apply ${role.trim() || 'relevant expertise'} to this room goal.`).slice(0, 400),
        rationale: about
          ? `Reuse this workspace teammate: ${about.slice(0, 320)}`
          : 'Reuse an active workspace teammate whose role fits this goal.',
      };
    }),
  ];
}

/** The words stay as they are: activation reads the schedule from them. */
const cadenceOf = ({ cadence: { mode, description } }: ProposedResponsibility): ProgramRoomCadence => ({
  mode,
  description: description || CADENCE_WORDS[mode],
});

/**
 * The schedule is the cron form of the description: minute 0, hour 9, weekday 1, which is Monday.
 * Change both together.
 */
const healthCheck = (leadKey: string): ProgramRoomResponsibility => ({
  key: HEALTH_CHECK_KEY,
  kind: 'stewardship',
  title: 'Room health check',
  purpose:
    'Watch for blocked, stalled or repeatedly corrected work in this room, and propose small improvements.',
  accountableAgentKey: leadKey,
  firstTask:
    'Compare the room’s recent work with its accepted setup. Report only what is blocked, failing or wasteful, each with one proposed remedy.',
  cadence: { mode: 'interval', description: 'Mondays at 9:00 AM', schedule: '0 9 * * 1' },
  requiredCapabilities: [],
  sourceRequirements: [],
  successEvidence: [
    'Each problem found is reported with its evidence and a remedy',
    'A healthy room gets no message',
  ],
});

/** The plan with one agent of the workspace as its whole team. */
export function withSingleExistingLead(
  plan: ProgramRoomOperationalPlan,
  agent: { id: string; name: string; role: string },
): ProgramRoomOperationalPlan {
  // Built as teamOf builds it, but without a key maker, since a team of one has no keys to clash.
  const key = `existing-${slugify(agent.id, 'agent')}`;
  // Replacing the team makes the old member keys meaningless, so every job, the health check
  // included, is moved to the new key before the plan is parsed again.
  return programRoomOperationalPlanSchema.parse({
    ...plan,
    team: [
      {
        key,
        kind: 'existing',
        existingAgentId: agent.id,
        name: agent.name.trim().slice(0, 40),
        role: agent.role.trim().slice(0, 80) || 'leads this room',
        goal: plan.goalText.slice(0, 400),
        rationale: "The owner added this agent to their Team; it is the room's one teammate.",
        isLead: true,
      },
    ],
    responsibilities: plan.responsibilities.map((job) => ({ ...job, accountableAgentKey: key })),
  });
}
