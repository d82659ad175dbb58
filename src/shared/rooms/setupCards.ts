/** The cards that a room's lead posts while it interviews the owner. */
import { z } from 'zod';
import { scheduleInWords } from '../workflowSchedule.ts';
import { cronForRoomBackgroundInterval } from './backgroundInterval.ts';
import { roomSetupCompanySchema } from './companyRecord.ts';
import { CHARTER_GOAL_MAX, CHARTER_GUARDRAILS_MAX, programRoomCadenceSchema } from './operationalPlan.ts';
import { roomBackgroundDailyAtSchema } from './roomBackground.ts';
import { STANDING_RULE_MAX } from './wallTabs.ts';

export const MAX_SETUP_PROFILE_CHARS = 600;
export const MINUTES_PER_DAY = 1440;

/**
 * Trimming comes first, so a text of only spaces fails the minimum and the maximum counts what is
 * left after trimming.
 */
const filled = (max: number) => z.string().trim().min(1).max(max);

/**
 * `mode` picks the branch. For an interval, the text "30" is first turned into the number 30 and
 * then compared with the allowed values, so "45" still fails.
 */
export const roomSetupChecksSchema = z.discriminatedUnion('mode', [
  z.object({ mode: z.literal('off') }),
  z.object({
    mode: z.literal('interval'),
    // Some models write numbers as text.
    intervalMinutes: z.coerce.number<number>().pipe(z.literal([15, 30, 60, 240])),
  }),
  z.object({ mode: z.literal('daily'), dailyAt: roomBackgroundDailyAtSchema }),
]);
export type RoomSetupChecks = z.infer<typeof roomSetupChecksSchema>;

/**
 * After parsing, `options` is an array even if the input left it out. A fifth option fails the
 * whole question; it is not cut off.
 */
export const setupQuestionSchema = z.object({
  question: filled(300),
  /** None: the owner answers in the message box. */
  options: z.array(filled(80)).max(4).default([]),
  multiple: z.boolean().optional(),
});

export const setupConnectionSchema = z.object({
  integrationId: z.string().min(1),
  label: z.string().min(1),
  mode: z.enum(['email', 'rfp_sources', 'setup']),
  reason: z.string().trim().max(300),
});

const setupFactsSchema = z.object({
  profile: filled(MAX_SETUP_PROFILE_CHARS).optional(),
  readingDocs: z.array(z.string().max(200)),
});

/**
 * Only `purpose` is required. A goal or guardrail that is left out passes, but a blank one is
 * rejected, so callers must omit the key rather than send an empty text.
 */
export const setupSettingsSchema = z.object({
  purpose: z.enum(['initial', 'change']),
  goal: filled(CHARTER_GOAL_MAX).optional(),
  guardrails: filled(CHARTER_GUARDRAILS_MAX).optional(),
  rules: z.array(filled(STANDING_RULE_MAX)).max(5).optional(),
  checks: roomSetupChecksSchema.optional(),
  crewAdd: z.array(z.object({ agentId: z.string(), name: z.string() })).optional(),
  firstPass: z.boolean().optional(),
  /** The plan's work. Of a job that is to run at other times, `change` says which, and `before` when it ran. */
  responsibilities: z
    .array(
      z.object({
        title: z.string(),
        cadence: z.string(),
        before: z.string().optional(),
        change: z.object({ key: z.string(), cadence: programRoomCadenceSchema }).optional(),
      }),
    )
    .optional(),
  company: roomSetupCompanySchema.optional(),
  dailyScan: z.boolean().optional(),
  /** What a change replaces. */
  previous: z.object({ goal: z.string().optional(), checks: roomSetupChecksSchema.optional() }).optional(),
});
export type RoomSetupSettings = z.infer<typeof setupSettingsSchema>;

/**
 * The fields that the four kinds share. Each kind below extends it with its own `kind` and
 * payload.
 */
const card = z.object({
  id: z.string(),
  runId: z.string(),
  state: z.enum(['open', 'answered', 'applied', 'dismissed', 'superseded']),
});

/**
 * `kind` decides which payload schema applies, so a question's payload under the kind "settings"
 * is checked as settings and fails for want of a `purpose`.
 */
export const roomSetupItemSchema = z.discriminatedUnion('kind', [
  card.extend({ kind: z.literal('question'), payload: setupQuestionSchema }),
  card.extend({ kind: z.literal('connection'), payload: setupConnectionSchema }),
  card.extend({ kind: z.literal('facts'), payload: setupFactsSchema }),
  card.extend({ kind: z.literal('settings'), payload: setupSettingsSchema }),
]);
export type RoomSetupItem = z.infer<typeof roomSetupItemSchema>;
/**
 * For example, `RoomSetupItemOf<'question'>` is the one member whose payload has `question` and
 * `options`.
 */
export type RoomSetupItemOf<Kind extends RoomSetupItem['kind']> = Extract<RoomSetupItem, { kind: Kind }>;

/**
 * Accepts more than the schema does: the interval may be any number, and no checks at all read the
 * same as "off".
 */
export function describeRoomSetupChecks(
  checks?:
    | { mode: 'off' }
    | { mode: 'daily'; dailyAt: string }
    | { mode: 'interval'; intervalMinutes: number },
): string {
  if (!checks || checks.mode === 'off') return 'Off';
  if (checks.mode === 'daily')
    return scheduleInWords(cronForRoomBackgroundInterval(MINUTES_PER_DAY, checks.dailyAt));
  const minutes = checks.intervalMinutes;
  // Must come before the division into hours, which would turn 1440 into "Every 24 hours".
  if (minutes === MINUTES_PER_DAY) return 'Every day';
  // 240 gives "Every 4 hours", 60 gives "Every 1 hour" and 30 gives "Every 30 minutes".
  return minutes >= 60
    ? `Every ${minutes / 60} hour${minutes === 60 ? '' : 's'}`
    : `Every ${minutes} minutes`;
}

/** An answer that cannot hold together with another. */
const isExclusiveRoomSetupChoice = (option: string): boolean =>
  /^(?:none|neither|nothing|not sure|nationwide|no (?:registrations|preference))(?: (?:of|yet|at all)\b.*)?\.?$/i.test(
    option.trim(),
  );

/** The picks after a click, in the order of the options. */
export function toggleRoomSetupChoice(
  selected: readonly string[],
  option: string,
  options: readonly string[],
): string[] {
  // A second click takes the option away. Picks that are not among `options` are lost here too,
  // since the result is built from `options`.
  if (selected.includes(option)) return options.filter((one) => one !== option && selected.includes(one));
  // An exclusive option clears all earlier picks, and an ordinary one clears only the exclusive
  // ones: with "None of these" picked, a click on "WOSB" keeps nothing and leaves just "WOSB".
  const kept = isExclusiveRoomSetupChoice(option)
    ? []
    : selected.filter((one) => !isExclusiveRoomSetupChoice(one));
  // Filtering `options` instead of appending keeps their order: "8(a)" clicked after "WOSB" still
  // comes first.
  return options.filter((one) => one === option || kept.includes(one));
}
