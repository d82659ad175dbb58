/** The owner's changes to the team and the jobs of a draft. Each gives a new plan, or the same when it does not apply. */
import {
  MAX_PLAN_RESPONSIBILITIES,
  type ProgramRoomCadence,
  type ProgramRoomOperationalPlan as Plan,
  type ProgramRoomResponsibility as Responsibility,
  type ProgramRoomTeamMember as Member,
} from '#shared/rooms/index.ts';

/**
 * Limits the key made from an agent's id. `existing-` takes 9 of the 60, which leaves 51 for the
 * id.
 */
const MAX_KEY = 60;
const MAX_TITLE = 100;
const MAX_MEMBER_TEXT = 400;
/**
 * Also what an interval without a schedule counts as, see `cadenceValue`.
 */
const WEEKDAYS = '0 9 * * 1-5';

/**
 * Keyed by what `cadenceValue` returns: a mode, or the cron expression of an interval.
 * `updateCadence` stores the label as the description.
 */
export const CADENCES: Readonly<Record<string, string>> = {
  manual: 'Run when asked',
  event: 'When relevant room work changes',
  '*/15 * * * *': 'Every 15 minutes',
  '0 * * * *': 'Every hour',
  [WEEKDAYS]: 'Weekdays at 9:00 AM',
  '0 9 * * 1': 'Mondays at 9:00 AM',
};

/**
 * `_Ada 7` becomes `-ada-7`, then `ada-7`. A dash at the end stays, and text without a Latin
 * letter or digit gives an empty string, so callers bring a fallback.
 */
const dashed = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '');

/**
 * Tries `base`, then `base-2`, `base-3` and so on. Keys tie jobs to members and edits to their
 * target, so two entries must not share one.
 */
function freeKey(base: string, taken: readonly { key: string }[]): string {
  let key = base;
  for (let n = 2; taken.some((entry) => entry.key === key); n++) key = `${base}-${n}`;
  return key;
}

export const newColleaguesOf = ({ team }: Plan) =>
  team.filter(({ kind }) => kind === 'new').map(({ name, role }) => ({ name, role }));

/**
 * New members have null here, which `flatMap` drops as an empty list.
 */
export const existingAgentIdsOf = ({ team }: Plan): string[] =>
  team.flatMap(({ existingAgentId }) => existingAgentId ?? []);

/**
 * Does not go through `withTeam`: a patch of `key` would leave the member's jobs under the old
 * one.
 */
export const updateTeamMember = (plan: Plan, key: string, patch: Partial<Member>): Plan => ({
  ...plan,
  team: plan.team.map((member) => (member.key === key ? { ...member, ...patch } : member)),
});

/**
 * Sets the flag on every member, so the old lead loses it in the same step.
 */
export const chooseLead = (plan: Plan, key: string): Plan => ({
  ...plan,
  team: plan.team.map((member) => ({ ...member, isLead: member.key === key })),
});

/** A team has a lead, who takes the jobs that nobody in it answers for. */
function withTeam(plan: Plan, team: Member[]): Plan {
  const lead = team.find(({ isLead }) => isLead) ?? team[0];
  // In an empty team the jobs keep the key of whoever left. The next member added becomes the lead
  // and takes them.
  if (!lead) return { ...plan, team };
  const responsibilities = plan.responsibilities.map((job) =>
    team.some(({ key }) => key === job.accountableAgentKey) ? job : { ...job, accountableAgentKey: lead.key },
  );
  return chooseLead({ ...plan, team, responsibilities }, lead.key);
}

export const removeTeamMember = (plan: Plan, key: string): Plan =>
  withTeam(
    plan,
    plan.team.filter((member) => member.key !== key),
  );

/**
 * Joins without the lead; `withTeam` gives it to them if nobody else has it.
 */
const withMember = (plan: Plan, member: Omit<Member, 'isLead'>): Plan =>
  withTeam(plan, [...plan.team, { ...member, key: freeKey(member.key, plan.team), isLead: false }]);

export function addExistingTeammate(
  plan: Plan,
  agent: { id: string; name: string; role: string | null; description: string | null },
): Plan {
  // An agent can be in the team once, whatever key it has there.
  if (existingAgentIdsOf(plan).includes(agent.id)) return plan;
  const role = agent.role?.trim().slice(0, MAX_MEMBER_TEXT);
  const description = agent.description?.trim();
  // `||` rather than `??`, so that a blank description or role also falls back.
  const goal = description || `Apply ${role || 'relevant expertise'} to this room goal.`;
  return withMember(plan, {
    key: `existing-${dashed(agent.id) || 'agent'}`.slice(0, MAX_KEY),
    kind: 'existing',
    existingAgentId: agent.id,
    name: agent.name,
    role: role || 'contributes to this room',
    goal: goal.slice(0, MAX_MEMBER_TEXT),
    rationale: description
      ? `Reuse this workspace teammate: ${description.slice(0, 320)}`
      : 'Reuse an active workspace teammate whose role fits this goal.',
  });
}

export function addNewTeammate(plan: Plan, goalText: string): Plan {
  // The count can repeat. After "1" and "2", removing "1" gives 2 again, and `withMember` makes
  // the key `new-teammate-2-2`.
  const n = newColleaguesOf(plan).length + 1;
  return withMember(plan, {
    key: `new-teammate-${n}`,
    kind: 'new',
    existingAgentId: null,
    name: `New Teammate ${n}`,
    role: 'helps with this program',
    goal: goalText.slice(0, MAX_MEMBER_TEXT),
    rationale: 'Added by the owner for this room goal.',
  });
}

export const updateResponsibility = (plan: Plan, key: string, patch: Partial<Responsibility>): Plan => ({
  ...plan,
  responsibilities: plan.responsibilities.map((job) => (job.key === key ? { ...job, ...patch } : job)),
});

export const removeResponsibility = (plan: Plan, key: string): Plan => ({
  ...plan,
  responsibilities: plan.responsibilities.filter((job) => job.key !== key),
});

export const cadenceValue = ({ mode, schedule = WEEKDAYS }: ProgramRoomCadence): string =>
  mode === 'interval' ? schedule : mode;

/**
 * `value` is a mode or a cron expression, as `cadenceValue` returns it. An expression without a
 * label describes itself.
 */
export function updateCadence(plan: Plan, key: string, value: string): Plan {
  const description = CADENCES[value] ?? value;
  // A cron expression names a clock time, so the zone of this machine is stored with it.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return updateResponsibility(plan, key, {
    cadence:
      value === 'manual' || value === 'event'
        ? { mode: value, description }
        : { mode: 'interval', description, schedule: value, timezone },
  });
}

/** The new job runs when and with what its teammate's first one does. */
export function addResponsibility(plan: Plan, memberKey: string, text: string): Plan {
  const purpose = text.trim();
  // `groupBy` leaves out a kind that has no jobs, hence the empty defaults.
  const { operational = [], stewardship = [] } = Object.groupBy(plan.responsibilities, ({ kind }) => kind);
  // A teammate without a job borrows from the first operational one. With none at all there is
  // nothing to copy, and the plan stays as it is.
  const template = operational.find((job) => job.accountableAgentKey === memberKey) ?? operational[0];
  if (!purpose || !template || plan.responsibilities.length >= MAX_PLAN_RESPONSIBILITIES) return plan;
  // A purpose without Latin letters or digits leaves nothing to cut, so the key becomes
  // `work-responsibility`.
  const slug = dashed(purpose).replace(/-$/, '').slice(0, 48) || 'responsibility';
  const added: Responsibility = {
    ...template,
    key: freeKey(`work-${slug}`, plan.responsibilities),
    title: purpose.length <= MAX_TITLE ? purpose : `${purpose.slice(0, MAX_TITLE - 3).trimEnd()}…`,
    purpose,
    firstTask: purpose,
    accountableAgentKey: memberKey,
  };
  // The new job follows the other operational ones, and stewardship stays last.
  return { ...plan, responsibilities: [...operational, added, ...stewardship] };
}

/** `itemKey` is that of a readiness item. */
export function removeUnsupportedRequirement(plan: Plan, itemKey: string): Plan {
  // The two lists may share a key, so the prefix tells which is meant: `unsupported-source:fax:1`
  // drops a source, `unsupported:fax:1` a capability. Other kinds stay, whatever their key.
  const without = <Need extends { kind: string; key: string }>(prefix: string, needs: Need[]) =>
    needs.filter(({ kind, key }) => kind !== 'unsupported' || `${prefix}:${key}` !== itemKey);
  return {
    ...plan,
    responsibilities: plan.responsibilities.map((job) => ({
      ...job,
      requiredCapabilities: without('unsupported', job.requiredCapabilities),
      sourceRequirements: without('unsupported-source', job.sourceRequirements),
    })),
  };
}
