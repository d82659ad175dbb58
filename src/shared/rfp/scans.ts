/*
 * Defines the shape of a scan from start to finish as Zod schemas, with the types inferred from
 * them so that checks and types can't drift apart. A profile says what to look for, receipts
 * record what the sources did, and the report joins the summary with tasks, counts and examples.
 * State names live in constant lists that feed both the schemas and the predicates, so a change to
 * a list reaches both. Schemas are built from earlier ones, so their order in the file matters.
 */
import { z } from 'zod';
import { KEYLESS_RFP_SOURCES } from '../rfpSources.ts';

/**
 * `as const` keeps the literal names, without which the enums below would infer plain strings. A
 * state added here becomes valid for scans and tasks alike, and counts as active.
 */
export const ACTIVE_RFP_SCAN_STATES = ['queued', 'running', 'waiting'] as const;
/**
 * A scan can't be 'interrupted', 'reserved' or 'preparing'; those belong to tasks alone.
 */
export const RfpScanLifecycleSchema = z.enum([...ACTIVE_RFP_SCAN_STATES, 'completed', 'failed', 'cancelled']);
export type RfpScanLifecycle = z.infer<typeof RfpScanLifecycleSchema>;

/** Of a scan, and of a task whose run is under way. */
export const isActiveRfpState = (state: string): boolean =>
  ACTIVE_RFP_SCAN_STATES.some((active) => active === state);

/** Discovery does not wait for such a task. */
export const TERMINAL_RFP_TASK_STATES = ['completed', 'failed', 'cancelled', 'interrupted'] as const;
/**
 * 'reserved' and 'preparing' are neither active nor terminal, so both predicates return false for
 * them. Don't treat one predicate as the opposite of the other.
 */
export const RfpScanTaskStatusSchema = z.enum([
  'reserved',
  'preparing',
  ...ACTIVE_RFP_SCAN_STATES,
  ...TERMINAL_RFP_TASK_STATES,
]);
export type RfpScanTaskStatus = z.infer<typeof RfpScanTaskStatusSchema>;

/**
 * Takes any string, and an unknown status counts as not terminal.
 */
export const isTerminalRfpTask = ({ status }: { status: string }): boolean =>
  TERMINAL_RFP_TASK_STATES.some((terminal) => terminal === status);

export const RfpScanPhaseSchema = z.enum(['discovering', 'selecting', 'publishing', 'settled']);
export type RfpScanPhase = z.infer<typeof RfpScanPhaseSchema>;

/**
 * Also compared with a notice's `sourceId` in `provisionalRfpMatch`, where this source must not
 * lack evidence. It is written with a hyphen, while the role 'public_web' has an underscore.
 */
export const PUBLIC_WEB_SOURCE = 'public-web';

/**
 * A role added here won't compile until `RFP_ROLE_SOURCE` names its source.
 */
export const RfpSourceRoleSchema = z.enum(['federal', 'state_local', 'public_web']);
export type RfpSourceRole = z.infer<typeof RfpSourceRoleSchema>;

/** What each collector of a scan searches. */
export const RFP_ROLE_SOURCE = {
  federal: 'govcon.api',
  state_local: 'highergov.api',
  public_web: PUBLIC_WEB_SOURCE,
} as const satisfies Record<RfpSourceRole, string>;

/**
 * A keyless source is federal whatever its id, and this is checked first. Any other id must equal
 * a role's source exactly, so 'public-web' gives 'public_web' and an unlisted id gives undefined.
 */
export const rfpSourceRole = (sourceId: string): RfpSourceRole | undefined =>
  KEYLESS_RFP_SOURCES.includes(sourceId)
    ? 'federal'
    : RfpSourceRoleSchema.options.find((role) => RFP_ROLE_SOURCE[role] === sourceId);

/** Collectors side by side, a deadline for them, and one reducer that assesses and publishes. */
export const RFP_REDUCER_ORCHESTRATION = 'parallel-discovery-reducer-v1';
/**
 * Any other version fails to parse, but a profile may leave the version out.
 */
export const RfpOrchestrationVersionSchema = z.literal(RFP_REDUCER_ORCHESTRATION);

/**
 * Shared by the preferences and by `provisionalRfpMatch`, so both use the same score when none is
 * given.
 */
export const DEFAULT_RFP_THRESHOLD = 70;
export const MAX_RFP_PRODUCTS_CHARS = 2000;

/**
 * An empty object parses to 0 days and a threshold of 70. A profile without preferences keeps them
 * undefined, however, because the defaults apply only inside an object that is present.
 */
export const RfpScanPreferencesSchema = z.object({
  minimumResponseDays: z.int().min(0).max(365).default(0),
  /** The score that a match must reach to be published. */
  threshold: z.number().min(0).max(100).default(DEFAULT_RFP_THRESHOLD),
});
export type RfpScanPreferences = z.infer<typeof RfpScanPreferencesSchema>;

/**
 * Unknown keys are refused, not dropped, and at least one deliverable is required. `researchedAt`
 * needs a zone: "2026-03-05T14:00:00Z" passes, and the same time without the Z fails.
 */
export const RfpSearchContextSchema = z.strictObject({
  version: z.literal('product-understanding-v1'),
  companyName: z.string().nullable(),
  deliverables: z.array(z.string()).min(1).max(8),
  adjacent: z.array(z.string()).max(8),
  unknowns: z.array(z.string()).max(8),
  sources: z
    .array(
      z.strictObject({
        kind: z.enum(['owner', 'workspace', 'web', 'model_prior']),
        label: z.string(),
        url: z.url().optional(),
      }),
    )
    .max(40),
  researchedAt: z.iso.datetime({ offset: true }),
});
export type RfpSearchContext = z.infer<typeof RfpSearchContextSchema>;

/**
 * Trimming comes before the length checks, so blank text fails and surrounding spaces don't count
 * towards the limit.
 */
const products = z.string().trim().min(1).max(MAX_RFP_PRODUCTS_CHARS);

/** What a scan looks for, and the rules that it runs under. Read versions here, never from today's flags. */
export const RfpScanProfileSchema = z
  .strictObject({
    products,
    /** The owner's own words, where `products` was researched. */
    originalProducts: products.optional(),
    searchContext: RfpSearchContextSchema.optional(),
    preferences: RfpScanPreferencesSchema.optional(),
    /** Who started it unattended. */
    scheduledBy: z.string().min(1).optional(),
    origin: z.literal('room_action').optional(),
    confirmedFacts: z
      .array(
        z.strictObject({
          id: z.string(),
          type: z.enum(['capability', 'certification', 'bid_policy']),
          text: z.string(),
          confirmedAt: z.string().nullable(),
        }),
      )
      .optional(),
    policyVersion: z.enum(['legacy-worker-policies', 'shared-qualification-v1']),
    identityPolicyVersion: z.literal('source-alias-v1').optional(),
    orchestrationVersion: RfpOrchestrationVersionSchema.optional(),
    assessmentFormatVersion: z.literal('span-citations-v1').optional(),
  })
  .refine(
    (profile) => profile.policyVersion !== 'shared-qualification-v1' || profile.identityPolicyVersion,
    'Shared assessment requires protected source identity',
  );
/**
 * The refinement works only at parse time. The type still shows `identityPolicyVersion` as
 * optional, even under 'shared-qualification-v1', where a parsed profile is sure to have it.
 */
export type RfpScanProfile = z.infer<typeof RfpScanProfileSchema>;

/**
 * A whole number from 0 up, so a negative or fractional tally fails the parse.
 */
const count = z.int().min(0);

/** What one source did for one unit of work. Of a unit's receipts the highest attempt counts. */
export const RfpSourceReceiptSchema = z.object({
  sourceId: z.string(),
  workUnitId: z.string(),
  attempt: z.int().min(1),
  recordedAt: z.string(),
  status: z.enum(['succeeded', 'limited', 'failed', 'blocked', 'cancelled']),
  reasonCode: z.string().optional(),
  message: z.string().optional(),
  nextCursor: z.string().nullish(),
  returnedCount: count.optional(),
  screening: z.object({ selectedCount: count, deferredCount: count, auditSelectedCount: count }).optional(),
});
/**
 * `nextCursor` may be null or absent, so readers must handle both.
 */
export type RfpSourceReceipt = z.infer<typeof RfpSourceReceiptSchema>;

/**
 * These keys double as the dispositions below: renaming one changes the values that a candidate's
 * disposition may take.
 */
export const RfpScanCountsSchema = z.object({
  published_new: count,
  published_updated: count,
  existing: count,
  needs_review: count,
  rejected: count,
  unprocessed: count,
  publication_failed: count,
  uniqueCandidates: count,
});
export type RfpScanCounts = z.infer<typeof RfpScanCountsSchema>;

/**
 * The number of unique candidates is a total and not an outcome, so it is left out. A further
 * total added to the counts must be excluded here too, or it becomes a valid disposition.
 */
export const RfpDispositionSchema = RfpScanCountsSchema.keyof().exclude(['uniqueCandidates']);
export type RfpDisposition = z.infer<typeof RfpDispositionSchema>;

/**
 * `coverage` has no value for a full search; 'partial' is the most that can be claimed. Each
 * figure of `searchDepth` is required, so one with nothing to count must be given as 0.
 */
export const RfpScanSummarySchema = z.object({
  coverage: z.enum(['partial', 'unknown', 'none']),
  coverageNote: z.string().optional(),
  outcome: z.enum([
    'pending',
    'incomplete',
    'matches',
    'existing_only',
    'review_needed',
    'unavailable',
    'no_matches',
    'no_candidates',
  ]),
  headline: z.string(),
  accountingComplete: z.boolean(),
  searchDepth: z.object({
    completedQueries: count,
    sourceRecordsReviewed: count,
    deepCandidatesSelected: count,
    deferredCandidates: count,
    auditCandidatesSelected: count,
    cappedQueries: count,
  }),
});
export type RfpScanSummary = z.infer<typeof RfpScanSummarySchema>;

/** A candidate that was not published, with the reason. */
export const RfpScanExampleSchema = z.object({
  title: z.string(),
  agency: z.string().nullable(),
  url: z.string().nullable(),
  score: z.number().nullable(),
  disposition: RfpDispositionSchema,
  sourceRole: RfpSourceRoleSchema,
  rationale: z.string(),
});
export type RfpScanExample = z.infer<typeof RfpScanExampleSchema>;

/**
 * The summary's fields lie at the top level of the report, not in an object of their own. A task's
 * `sourceRole` is free text or null, while the breakdown accepts only known roles. In the budget,
 * a `costMicros` of 1500000 is 1.50 dollars.
 */
export const RfpScanReportSchema = RfpScanSummarySchema.extend({
  scanId: z.string(),
  createdAt: z.string(),
  finishedAt: z.string().nullish(),
  lifecycle: RfpScanLifecycleSchema,
  phase: RfpScanPhaseSchema.optional(),
  discoveryDeadlineAt: z.string().optional(),
  tasks: z.array(
    z.object({
      channel: z.enum(['federal', 'sled']),
      expectedSources: z.array(z.string()),
      sourceRole: z.string().nullable(),
      status: RfpScanTaskStatusSchema,
      runId: z.string().nullable(),
      error: z.string().nullable(),
    }),
  ),
  counts: RfpScanCountsSchema,
  sourceBreakdown: z.array(z.object({ sourceRole: RfpSourceRoleSchema, occurrences: count })),
  /** The run that assesses and publishes, and why it failed. */
  reducer: z.object({ runId: z.string().nullable(), error: z.string().nullable() }).optional(),
  /** Once the scan has ended. */
  examples: z.array(RfpScanExampleSchema).default([]),
  /** Spent or set aside so far; the cost in millionths of a US dollar. */
  budget: z.object({ costMicros: count, calls: count, maxCostMicros: count, maxCalls: count }).optional(),
});
/**
 * Inferred from the parsed output, so `examples` is always an array here, though the input may
 * omit it.
 */
export type RfpScanReport = z.infer<typeof RfpScanReportSchema>;
