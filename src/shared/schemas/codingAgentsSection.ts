/*
 * Checks a usage report in two passes. The strict object bounds each field and refuses unknown
 * keys; `validateSection` then compares the fields with one another. Models and agents store their
 * figures by offset from `windowStart`, while the day rows carry dates, so the second pass turns
 * offsets into dates, sums per day and tool, and requires the sums to equal the rows. The schema
 * does not measure the byte size; `codingAgentsSectionBytes` gives the figure to hold against the
 * limit.
 */
import { z } from 'zod';

/** What a member's own coding agents used on their computer, as it is reported to the organization. */

export const CODING_AGENTS_VERSION = 1;

/**
 * The window message in `validateSection` spells out 92, so it has to change together with
 * `windowDays`.
 */
export const CODING_AGENTS_LIMITS = {
  windowDays: 92,
  /** Of the section's JSON text alone. */
  bytes: 120 * 1024,
  models: 24,
  agents: 60,
  versions: 5,
  descriptionChars: 200,
} as const;

export const CODING_TOOLS = ['claude_code', 'codex'] as const;
export type CodingTool = (typeof CODING_TOOLS)[number];

/** Sub-agents that come with Claude Code. */
export const CLAUDE_CODE_BUILTIN_AGENTS = [
  'Explore',
  'general-purpose',
  'Plan',
  'claude-code-guide',
  'statusline-setup',
  'output-style-setup',
] as const;

/** Stands for every sub-agent that neither comes with the tool nor with a repository of the company. */
export const OTHER_AGENT = 'other';

const DAY_MS = 24 * 60 * 60_000;

/**
 * Throws on a time that is no valid date, so text that may be malformed goes through `isRealDay`
 * first.
 */
export const utcDay = (time: string | number | Date): string => new Date(time).toISOString().slice(0, 10);

export const addDays = (day: string, count: number): string =>
  utcDay(Date.parse(`${day}T00:00:00.000Z`) + count * DAY_MS);

/**
 * The distance, not the number of days covered: 1 March to 2 March gives 1, the same day gives 0,
 * and a reversed pair is negative.
 */
export const daysBetween = (from: string, to: string): number =>
  Math.round((Date.parse(`${to}T00:00:00.000Z`) - Date.parse(`${from}T00:00:00.000Z`)) / DAY_MS);

/** Whether a text names a day that the calendar has. */
export function isRealDay(day: string): boolean {
  const time = Date.parse(`${day}T00:00:00.000Z`);
  // A day such as 2026-02-30 either fails to parse or rolls over to 2 March; comparing the text
  // again catches the second case.
  return !Number.isNaN(time) && utcDay(time) === day;
}

/**
 * Allows no spaces or slashes, so identifiers can be joined with a space into a key without two
 * different ones colliding, and a file path does not fit.
 */
export const CODING_ID = /^[\w.:-]{1,160}$/;

const CountSchema = z.number().int().min(0).max(Number.MAX_SAFE_INTEGER);
/**
 * Checks the form only; whether the day exists is left to `isRealDay`.
 */
const DaySchema = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
const ToolSchema = z.enum(CODING_TOOLS);
const IdSchema = z.string().regex(CODING_ID);
/** Counted from the first day of the window. */
const OffsetSchema = z
  .number()
  .int()
  .min(0)
  .max(CODING_AGENTS_LIMITS.windowDays - 1);

export const codingAgentsSectionSchema = z
  .strictObject({
    version: z.literal(CODING_AGENTS_VERSION),
    windowStart: DaySchema,
    /** Both days are part of the window. */
    windowEnd: DaySchema,
    /** Not counted as work for the company. */
    excludedSessions: CountSchema,
    tools: z
      .array(
        z.strictObject({
          tool: ToolSchema,
          versions: z.array(z.string().regex(/^[A-Za-z0-9.+-]{1,40}$/)).max(CODING_AGENTS_LIMITS.versions),
          filesRead: CountSchema,
          filesUnrecognized: CountSchema,
        }),
      )
      .max(CODING_TOOLS.length),
    days: z
      .array(
        z.strictObject({
          day: DaySchema,
          tool: ToolSchema,
          sessions: CountSchema,
          costUsdMicros: CountSchema,
          unpricedTokens: CountSchema,
          agentRuns: CountSchema,
        }),
      )
      .max(CODING_AGENTS_LIMITS.windowDays * CODING_TOOLS.length),
    models: z
      .array(
        z.strictObject({
          tool: ToolSchema,
          model: IdSchema,
          priced: z.boolean(),
          /** Day, micro-dollars, tokens. */
          days: z
            .array(z.tuple([OffsetSchema, CountSchema, CountSchema]))
            .max(CODING_AGENTS_LIMITS.windowDays),
        }),
      )
      .max(CODING_AGENTS_LIMITS.models),
    agents: z
      .array(
        z.strictObject({
          name: IdSchema,
          source: z.enum(['builtin', 'repository', 'other']),
          description: z
            .string()
            .min(1)
            .max(CODING_AGENTS_LIMITS.descriptionChars)
            .regex(/^\P{Cc}*$/u)
            .nullable(),
          /** Day, runs. */
          days: z.array(z.tuple([OffsetSchema, CountSchema])).max(CODING_AGENTS_LIMITS.windowDays),
        }),
      )
      .max(CODING_AGENTS_LIMITS.agents),
  })
  .superRefine(validateSection);
export type CodingAgentsSection = z.infer<typeof codingAgentsSectionSchema>;

/**
 * Counts UTF-8 bytes, which exceed the string's length as soon as a description holds a character
 * outside ASCII.
 */
export const codingAgentsSectionBytes = (section: CodingAgentsSection): number =>
  new TextEncoder().encode(JSON.stringify(section)).length;

interface DayTotals {
  costUsdMicros: number;
  unpricedTokens: number;
  agentRuns: number;
}

const keyOf = (day: string, tool: CodingTool): string => `${day} ${tool}`;
const isUnique = (values: readonly (string | number)[]): boolean => new Set(values).size === values.length;

/** The rules between the fields: every day must agree with its models and agents. */
function validateSection(
  section: CodingAgentsSection,
  context: { addIssue: (message: string) => void },
): void {
  const { windowStart, windowEnd, tools, days, models, agents } = section;
  // Records the problem and carries on, so one parse can report several broken rules.
  const must = (holds: boolean, message: string) => {
    if (!holds) context.addIssue(message);
  };
  if (!isRealDay(windowStart) || !isRealDay(windowEnd)) {
    context.addIssue('Invalid coding-agent window');
    // Stops here because the date arithmetic below needs a real first day.
    return;
  }
  const span = daysBetween(windowStart, windowEnd) + 1;
  if (span < 1 || span > CODING_AGENTS_LIMITS.windowDays) {
    context.addIssue('Coding-agent window must cover 1 to 92 days');
    return;
  }
  must(isUnique(tools.map(({ tool }) => tool)), 'Duplicate coding tool');
  must(isUnique(days.map(({ day, tool }) => keyOf(day, tool))), 'Duplicate coding-agent day');
  // `priced` is part of the key: the same model may appear once with a cost and once with unpriced
  // tokens.
  must(
    isUnique(models.map(({ tool, model, priced }) => `${tool} ${model} ${priced}`)),
    'Duplicate coding-agent model',
  );
  must(isUnique(agents.map(({ name }) => name)), 'Duplicate coding-agent agent');

  const expected = new Map<string, DayTotals>();
  // Stores the totals before returning them, so callers add to the object in the map directly.
  const totalsOn = (offset: number, tool: CodingTool): DayTotals => {
    const key = keyOf(addDays(windowStart, offset), tool);
    const totals = expected.get(key) ?? { costUsdMicros: 0, unpricedTokens: 0, agentRuns: 0 };
    expected.set(key, totals);
    return totals;
  };

  for (const { tool, priced, days: cells } of models) {
    must(isUnique(cells.map(([offset]) => offset)), 'Duplicate coding-agent model day');
    for (const [offset, micros, tokens] of cells) {
      // The schema lets offsets up to 91 through whatever the window; in a window of two days only
      // 0 and 1 are valid.
      must(offset < span, 'Coding-agent model day is outside the window');
      const totals = totalsOn(offset, tool);
      // Tokens of a priced model are not added up, because the day rows have no field to compare
      // them with.
      if (priced) totals.costUsdMicros += micros;
      else totals.unpricedTokens += tokens;
      must(priced || micros === 0, 'Unpriced models carry tokens, not cost');
    }
  }
  for (const { name, source, description, days: cells } of agents) {
    const isBuiltin = (CLAUDE_CODE_BUILTIN_AGENTS as readonly string[]).includes(name);
    must(source !== 'builtin' || isBuiltin, 'Unknown built-in agent');
    must(source !== 'other' || name === OTHER_AGENT, 'Unlisted agents are reported as other');
    must(source === 'repository' || description === null, 'Only repository agents carry a description');
    must(isUnique(cells.map(([offset]) => offset)), 'Duplicate coding-agent agent day');
    for (const [offset, runs] of cells) {
      must(offset < span, 'Coding-agent agent day is outside the window');
      // Agents name no tool: their runs all count for Claude Code, which is why a Codex row must
      // show zero.
      totalsOn(offset, 'claude_code').agentRuns += runs;
    }
  }

  const rows = new Map(days.map((row) => [keyOf(row.day, row.tool), row]));
  for (const { day, tool, agentRuns } of days) {
    // Dates of this fixed width sort as text in calendar order, so plain comparison is enough.
    must(isRealDay(day) && windowStart <= day && day <= windowEnd, 'Coding-agent day is outside the window');
    must(tool !== 'codex' || agentRuns === 0, 'Codex has no named agents');
  }
  // Takes the keys of both sides, so a row without figures and figures without a row are both
  // compared, with zero for what is absent. Models with 500 micro-dollars on a day that has no row
  // therefore fail as 0 against 500.
  for (const key of new Set([...rows.keys(), ...expected.keys()])) {
    const agrees = (field: keyof DayTotals) =>
      (rows.get(key)?.[field] ?? 0) === (expected.get(key)?.[field] ?? 0);
    must(agrees('costUsdMicros'), 'Coding-agent cost does not reconcile with its models');
    must(agrees('unpricedTokens'), 'Coding-agent unpriced tokens do not reconcile with its models');
    must(agrees('agentRuns'), 'Coding-agent runs do not reconcile with its agents');
  }
}
