/*
 * Describes the report as strict objects and then checks what no single field can show: agents
 * must add up to their group, groups to the totals, and days to the cost they split.
 * `orgArmUtcMonth` makes the reporting range, and the validation calls it again to compare. Broken
 * rules are collected, so one parse can return several messages. `canonicalOrgArmPayload` turns a
 * report into a text that does not depend on its digest.
 */
import { z } from 'zod';
import { stableJson } from '../canonicalJson.ts';
import { codingAgentsSectionSchema, isRealDay } from './codingAgentsSection.ts';

/** What a workspace reports to its organization: this month's costs and jobs, in UTC and micro-dollars. */

const DAY_MS = 24 * 60 * 60_000;

export const ORG_ARM_LIMITS = {
  /** Rows of agents over all groups. */
  metricAgents: 2000,
  inventoryAgents: 500,
  totalPayloadBytes: 1024 * 1024,
  dailyIntervalMs: DAY_MS,
  nameChars: 200,
} as const;

/**
 * Whole numbers keep the sums exact, so they can be compared with `===`; fractions of a dollar
 * would miss by rounding.
 */
const CountSchema = z.number().int().min(0);
const IdSchema = z.string().min(1).max(200);
const NameSchema = z.string().max(ORG_ARM_LIMITS.nameChars);
const TimeSchema = z.string().max(30);

const COUNTERS = [
  'jobsStarted',
  'jobsFinished',
  'jobsClean',
  'jobsFailed',
  'questionsRecorded',
  'questionsAnswered',
] as const;
/**
 * Built from `COUNTERS`, so a counter added there becomes required here and joins the sums below.
 * The cast restores the key names that `Object.fromEntries` loses.
 */
const CountsSchema = z.strictObject(
  Object.fromEntries(COUNTERS.map((name) => [name, CountSchema])) as Record<
    (typeof COUNTERS)[number],
    typeof CountSchema
  >,
);
export type OrgArmCounts = z.infer<typeof CountsSchema>;

/**
 * 31 entries cover the longest month. The length of `day` is all that is checked here;
 * `validateGroup` looks at the date itself.
 */
const MetricSchema = z.strictObject({
  counts: CountsSchema,
  costUsdMicros: CountSchema,
  daily: z.array(z.strictObject({ day: z.string().length(10), costUsdMicros: CountSchema })).max(31),
});
type Metric = z.infer<typeof MetricSchema>;

/** What the money of an agent went into. */
export const ORG_ARM_USAGE_CLASSES = ['work', 'checks', 'mail', 'knowledge', 'writing'] as const;
export type OrgArmUsageClass = (typeof ORG_ARM_USAGE_CLASSES)[number];

const AgentRowSchema = MetricSchema.extend({
  localAgentId: IdSchema,
  paidFor: z.array(z.strictObject({ usageClass: z.enum(ORG_ARM_USAGE_CLASSES), costUsdMicros: CountSchema })),
});

export const ORG_ARM_OUTCOME_KINDS = [
  'rfp_found',
  'rfp_qualified',
  'rfp_bid',
  'rfp_passed',
  'rfp_submitted',
  'rfp_won',
  'drafts_prepared',
  'replies_sent',
  'expenses_filed',
  'waiting_on_owner',
] as const;
export type OrgArmOutcomeKind = (typeof ORG_ARM_OUTCOME_KINDS)[number];

const GroupSchema = MetricSchema.extend({
  /** "room:" and the room's id, or "group:" and the kind. */
  id: IdSchema,
  kind: z.enum(['room', 'workflows', 'documents_chat', 'building', 'upkeep']),
  name: NameSchema,
  agents: z.array(AgentRowSchema),
  outcome: z
    .strictObject({
      used: CountSchema,
      lines: z.array(z.strictObject({ kind: z.enum(ORG_ARM_OUTCOME_KINDS), count: CountSchema })).max(20),
    })
    .nullable(),
});
type Group = z.infer<typeof GroupSchema>;

/** Where an agent came from that a member of the organization shared. */
export const OrgArmOriginSchema = z.strictObject({
  sharedId: IdSchema,
  sharedKind: z.enum(['agent', 'skill', 'workflow']),
  sharedAt: TimeSchema,
  /** The agent's key within the shared package. */
  packageAgentKey: IdSchema.nullable(),
  /** "root" when the agent is what was shared, "included" when it came along. */
  relation: z.enum(['root', 'included']),
});
export type OrgArmOrigin = z.infer<typeof OrgArmOriginSchema>;

export const OrgArmPayloadSchema = z
  .strictObject({
    periodStart: TimeSchema,
    periodEnd: TimeSchema,
    reportAsOf: TimeSchema,
    inventory: z
      .array(
        z.strictObject({ localAgentId: IdSchema, name: NameSchema, origin: OrgArmOriginSchema.nullable() }),
      )
      .max(ORG_ARM_LIMITS.inventoryAgents),
    groups: z.array(GroupSchema),
    totals: z.strictObject({ costUsdMicros: CountSchema, counts: CountsSchema }),
    /** Only of members who chose to include it. */
    codingAgents: codingAgentsSectionSchema.optional(),
    digest: z.string().max(100).optional(),
  })
  .superRefine(validatePayload);
export type OrgArmPayload = z.infer<typeof OrgArmPayloadSchema>;

/** The month in UTC that a report covers. */
export function orgArmUtcMonth(now = new Date()) {
  if (Number.isNaN(now.getTime())) throw new Error('Invalid reporting cutoff');
  // `Date.UTC` carries month 12 over into the next year, so a report in December 2026 ends at
  // 2027-01-01T00:00:00.000Z.
  const startOfMonth = (offset: number) =>
    new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + offset)).toISOString();
  return { periodStart: startOfMonth(0), periodEnd: startOfMonth(1), reportAsOf: now.toISOString() };
}

/** The one text that all payloads of the same content have, without their digest. */
export const canonicalOrgArmPayload = (snapshot: Readonly<Record<string, unknown>>): string =>
  stableJson({ ...snapshot, digest: undefined });

const sumOf = <Item>(items: readonly Item[], read: (item: Item) => number): number =>
  items.reduce((total, item) => total + read(item), 0);

const isUnique = (values: readonly string[]): boolean => new Set(values).size === values.length;

/**
 * A day without an entry costs 0, so an agent may leave out days on which it spent nothing.
 */
const costOn = ({ daily }: Metric, day: string): number =>
  sumOf(
    daily.filter((cell) => cell.day === day),
    ({ costUsdMicros }) => costUsdMicros,
  );

/** The rules between the fields: every sum must agree with its parts. */
function validatePayload(
  payload: Omit<OrgArmPayload, 'digest'>,
  context: { addIssue: (message: string) => void },
): void {
  const { periodStart, periodEnd, reportAsOf, groups, totals } = payload;
  if ([periodStart, periodEnd, reportAsOf].some((time) => Number.isNaN(Date.parse(time)))) return;
  // Records a broken rule and goes on, so the order of the calls is the order of the messages.
  const must = (holds: boolean, message: string) => {
    if (!holds) context.addIssue(message);
  };

  const month = orgArmUtcMonth(new Date(periodStart));
  // The start is compared as an instant but the end as text: 2026-04-01T00:00:00Z fails for want
  // of milliseconds. The cutoff may equal the start, never the end.
  must(
    Date.parse(month.periodStart) === Date.parse(periodStart) &&
      month.periodEnd === periodEnd &&
      periodStart <= reportAsOf &&
      reportAsOf < periodEnd,
    'Mixed reporting range: use the current UTC month and a cutoff within it',
  );
  must(
    isUnique(payload.inventory.map(({ localAgentId }) => localAgentId)) &&
      isUnique(groups.map(({ id }) => id)),
    'Duplicate inventory or group identity',
  );
  const days = { first: periodStart.slice(0, 10), last: reportAsOf.slice(0, 10) };
  for (const group of groups) validateGroup(group, days, must);
  // Counts rows, not different agents: one that appears in two groups counts twice.
  must(
    sumOf(groups, ({ agents }) => agents.length) <= ORG_ARM_LIMITS.metricAgents,
    'Too many historical agent metric rows',
  );
  must(
    !payload.codingAgents || payload.codingAgents.windowEnd <= days.last,
    'Coding-agent window ends after the report cutoff',
  );
  must(
    sumOf(groups, ({ costUsdMicros }) => costUsdMicros) === totals.costUsdMicros,
    'Total cost does not reconcile',
  );
  // Building costs money that belongs in the total, but its jobs are left out of the total counts.
  // Two groups of 500 with 2 jobs started each, one of them `building`, make a cost of 1000 and 2
  // jobs started.
  const working = groups.filter(({ kind }) => kind !== 'building');
  must(
    COUNTERS.every((name) => sumOf(working, ({ counts }) => counts[name]) === totals.counts[name]),
    'Total counts do not reconcile',
  );
}

/**
 * Checks one group by itself. Rooms and workflows break their figures down by agent; the other
 * kinds are shared buckets with figures of their own and no rows.
 */
function validateGroup(
  group: Group,
  days: { first: string; last: string },
  must: (holds: boolean, message: string) => void,
): void {
  const { kind, agents, counts } = group;
  const hasAgents = kind === 'room' || kind === 'workflows';
  must(isUnique(agents.map(({ localAgentId }) => localAgentId)), 'Duplicate agent within group');
  must(kind === 'room' || group.outcome === null, 'Outcomes belong to rooms');
  must(hasAgents || agents.length === 0, 'Shared cost buckets cannot contain agent rows');
  must(kind !== 'upkeep' || COUNTERS.every((name) => counts[name] === 0), 'Upkeep contains cost only');
  must(hasAgents || counts.questionsRecorded === 0, 'Shared buckets do not contain agent questions');
  // A shared bucket has no rows, so its agents would sum to 0 and any cost of its own would fail
  // here.
  if (hasAgents) {
    must(
      sumOf(agents, ({ costUsdMicros }) => costUsdMicros) === group.costUsdMicros,
      'Group and agent cost do not reconcile',
    );
    must(
      COUNTERS.every((name) => sumOf(agents, (agent) => agent.counts[name]) === counts[name]),
      'Group and agent counts do not reconcile',
    );
    // Days are gathered from both sides. Going by the group's days alone would miss a day that
    // only an agent reports.
    const named = new Set([group, ...agents].flatMap(({ daily }) => daily.map(({ day }) => day)));
    must(
      [...named].every((day) => sumOf(agents, (agent) => costOn(agent, day)) === costOn(group, day)),
      'Group and agent daily cost do not reconcile',
    );
  }
  // Days must be unique because `costOn` adds up repeated ones and would hide them. Every row is
  // checked by itself, so a fault in both group and agent gives two messages.
  for (const { daily, costUsdMicros } of [group, ...agents]) {
    must(
      isUnique(daily.map(({ day }) => day)) && sumOf(daily, (cell) => cell.costUsdMicros) === costUsdMicros,
      'Daily cost does not reconcile',
    );
    // Both ends are included: a cutoff on 2026-03-05 allows 2026-03-01 to 2026-03-05. Text of this
    // form sorts by date.
    must(
      daily.every(({ day }) => isRealDay(day) && days.first <= day && day <= days.last),
      'Daily bucket is outside the reporting range',
    );
  }
  // An empty `paidFor` sums to 0, so it passes for an agent that cost nothing and fails for one
  // that cost 500.
  for (const { paidFor, costUsdMicros } of agents) {
    must(
      isUnique(paidFor.map(({ usageClass }) => usageClass)) &&
        sumOf(paidFor, (cell) => cell.costUsdMicros) === costUsdMicros,
      'Usage-class cost does not reconcile',
    );
  }
}
