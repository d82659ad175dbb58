/*
 * Defines what a valid plan of a room looks like: a team and the standing jobs its members answer
 * for. The small schemas trim and bound each field, and the types are inferred from them, so a
 * changed rule changes its type too. Jobs point to members by key, which no single field can
 * verify, so a last check over the whole plan ties the two lists together and reports each problem
 * at its path.
 */
import { z } from 'zod';

export const MAX_PLAN_RESPONSIBILITIES = 10;
/** The goal of a plan is also the goal of the room's charter. */
export const CHARTER_GOAL_MAX = 2000;
export const CHARTER_GUARDRAILS_MAX = 2000;

/**
 * Trimming comes first, so outer spaces do not count towards the limit. Blank text passes here as
 * "", while `filled` refuses it: "   " becomes "" and falls short of one character.
 */
const text = (max: number) => z.string().trim().max(max);
const filled = (max: number) => text(max).min(1);
const key = filled(100);

export const programRoomTeamMemberSchema = z.object({
  key,
  kind: z.enum(['new', 'existing']),
  existingAgentId: z.string().nullable(),
  // Roomy: an existing agent joins with the name and the role that it has.
  name: filled(200),
  role: filled(400),
  goal: filled(400),
  rationale: text(400),
  isLead: z.boolean(),
});
export type ProgramRoomTeamMember = z.infer<typeof programRoomTeamMemberSchema>;

export const programRoomCadenceSchema = z.object({
  mode: z.enum(['interval', 'event', 'manual']),
  description: text(200),
  /** Five-field cron. An interval without one gets it from the description when the job is activated. */
  schedule: filled(100).optional(),
  timezone: filled(100).optional(),
});
export type ProgramRoomCadence = z.infer<typeof programRoomCadenceSchema>;

/**
 * Bare fields, spread into the two schemas below, which each add their own `kind`. `integrationId`
 * may be null but not left out or blank.
 */
const requirement = {
  key,
  label: filled(200),
  integrationId: filled(200).nullable(),
  required: z.boolean(),
  rationale: text(300),
};

export const programRoomCapabilitySchema = z.object({
  ...requirement,
  kind: z.enum(['integration', 'builtin', 'unsupported']),
  access: z.enum(['read', 'write']),
});
export type ProgramRoomCapability = z.infer<typeof programRoomCapabilitySchema>;

export const programRoomSourceSchema = z.object({
  ...requirement,
  kind: z.enum(['integration', 'public_web', 'room_material', 'unsupported']),
});
export type ProgramRoomSource = z.infer<typeof programRoomSourceSchema>;

export const programRoomResponsibilitySchema = z.object({
  key,
  /** `stewardship` is the room's health check, which never gets a service or the web. */
  kind: z.enum(['operational', 'stewardship']),
  title: filled(100),
  purpose: filled(600),
  accountableAgentKey: key,
  firstTask: filled(600),
  cadence: programRoomCadenceSchema,
  requiredCapabilities: z.array(programRoomCapabilitySchema).max(30),
  sourceRequirements: z.array(programRoomSourceSchema).max(30),
  successEvidence: z.array(filled(240)).min(1).max(6),
});
export type ProgramRoomResponsibility = z.infer<typeof programRoomResponsibilitySchema>;

/** A room's team and its standing jobs. */
export const programRoomOperationalPlanSchema = z
  .object({
    goalText: filled(CHARTER_GOAL_MAX),
    team: z.array(programRoomTeamMemberSchema).max(12),
    responsibilities: z.array(programRoomResponsibilitySchema).max(MAX_PLAN_RESPONSIBILITIES),
  })
  .superRefine(({ team, responsibilities }, context) => {
    // The rest arguments become the issue's path, so a form can show the message at the exact
    // field.
    const report = (message: string, ...path: (string | number)[]) =>
      context.addIssue({ code: 'custom', message, path });
    // A set drops repeats, so a smaller size betrays them: the keys a, b, a give 2 against 3
    // members.
    const teamKeys = new Set(team.map((member) => member.key));
    if (teamKeys.size !== team.length) report('Team keys must be unique', 'team');
    // None and two are both refused. An empty team therefore fails here, although the array itself
    // sets no minimum.
    if (team.filter(({ isLead }) => isLead).length !== 1) {
      report('An operational plan needs exactly one lead', 'team');
    }
    const seen = new Set<string>();
    for (const [index, entry] of responsibilities.entries()) {
      // The match is exact, letter case included, on keys that are already trimmed.
      if (!teamKeys.has(entry.accountableAgentKey)) {
        report(
          'The accountable teammate is not in this plan',
          'responsibilities',
          index,
          'accountableAgentKey',
        );
      }
      // Reported at the repeat, not at the first use: for the keys a, b, a the issue points to
      // index 2. The key is added only after the test, or each job would count as its own
      // duplicate.
      if (seen.has(entry.key)) report('Responsibility keys must be unique', 'responsibilities', index, 'key');
      seen.add(entry.key);
    }
  });
export type ProgramRoomOperationalPlan = z.infer<typeof programRoomOperationalPlanSchema>;
