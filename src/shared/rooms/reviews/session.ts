import { z } from 'zod';
import { MAX_BATCH_ITEMS, MAX_SESSION_ITEMS, programWorkClassificationSchema } from './classification.ts';
import {
  programWorkAggregateProposalSchema,
  programWorkDeliverableSchema,
  providerActionSchema,
} from './deliverable.ts';

export const MAX_BATCH_KEY = 160;
export const MAX_CURSOR = 2000;
export const MAX_SYNTHESIS_REPAIRS = 20;

const count = z.number().int().min(0);
const ids = z.array(z.string());
const nullableText = z.string().nullable().default(null);
const flag = z.boolean().default(false);

const statusSchema = z.enum(['processing', 'partial', 'interrupted', 'source_error', 'ready', 'completed']);
export type ProgramWorkSessionStatus = z.infer<typeof statusSchema>;

/** The review reached the end of its source, and takes no further batch. */
export const isFinalized = (status: ProgramWorkSessionStatus): boolean =>
  status === 'ready' || status === 'completed';

export const scanModeSchema = z.enum(['bounded', 'incremental', 'full']);

export const programWorkBatchReceiptSchema = z.object({
  key: z.string().trim().min(1).max(MAX_BATCH_KEY),
  itemCount: count.max(MAX_BATCH_ITEMS),
  fingerprint: z.string().max(128).default(''),
  committedAt: z.string(),
  nextCursor: z.string().max(MAX_CURSOR).nullable().default(null),
});

const coverageSchema = z.object({
  reviewed: count,
  needsUser: count,
  draftReady: count.default(0),
  needsInput: count.default(0),
  cleared: count,
  handled: count.default(0),
  remaining: count.default(0),
  clearedByReason: z.record(z.string(), count).default({}),
});
export type ProgramWorkCoverage = z.infer<typeof coverageSchema>;

const readCoverageSchema = z.object({ read: count, total: count, unreadItemIds: ids });
export type ReadCoverage = z.infer<typeof readCoverageSchema>;

const unreadableEmailSchema = z.object({
  sourceItemId: z.string(),
  threadId: z.string(),
  actor: z.string(),
  title: z.string(),
  occurredAt: z.string(),
  reason: z.string(),
});
export type UnreadableEmail = z.infer<typeof unreadableEmailSchema>;

const sourceScanSchema = z.object({
  candidates: z.array(z.object({ id: z.string(), threadId: z.string() })),
  unreadable: z.array(unreadableEmailSchema),
  lastPage: z.object({ nextCursor: nullableText, sourceExhausted: z.boolean() }).nullable(),
  /** False once any scan of the session covered less than everything since the last review. */
  advancesLastReview: z.boolean(),
});
export type SourceScan = z.infer<typeof sourceScanSchema>;

export const correctionKindSchema = z.enum([
  'should_be_action',
  'should_not_be_action',
  'priority_wrong',
  'keep_unread',
  'sender_treatment',
]);
export type CorrectionKind = z.infer<typeof correctionKindSchema>;

const providerActionReceiptSchema = z.object({
  idempotencyKey: z.string(),
  action: providerActionSchema,
  itemReceipts: z.array(
    z.object({ sourceMessageId: z.string(), status: z.enum(['processing', 'completed', 'failed']) }),
  ),
});
export type ProviderActionReceipt = z.infer<typeof providerActionReceiptSchema>;

const progressSchema = z.object({
  total: count.default(0),
  handled: count.default(0),
  remaining: count.default(0),
});
export type DeliverableProgress = z.infer<typeof progressSchema>;

/** One bounded review of a room's source by its agent. */
export const programWorkSessionSchema = z.object({
  programId: z.string(),
  roomSessionId: z.string(),
  /** The run that may write to it; without a run, the turn. */
  runId: nullableText,
  turnId: nullableText,
  sourceKey: z.string(),
  sourceLabel: z.string(),
  title: z.string(),
  scanMode: scanModeSchema.default('bounded'),
  unattended: flag,
  /** Begun in the background: stays off Home when it finds nothing for the owner. */
  quietRoutine: flag,
  status: statusSchema,
  startedAt: z.string(),
  /** Empty until the first write; `startedAt` holds then. */
  lastActivityAt: z.string().default(''),
  completedAt: nullableText,
  summary: z.string(),
  classifications: z.array(programWorkClassificationSchema).max(MAX_SESSION_ITEMS),
  /** The room cards of the items that need the owner. */
  itemIds: ids,
  batches: z.array(programWorkBatchReceiptSchema).default([]),
  checkpoint: z
    .object({
      nextCursor: nullableText,
      sourceExhausted: flag,
      limitReached: flag,
      sourceTotalEstimate: count.nullable().default(null),
    })
    .prefault({}),
  coverage: coverageSchema,
  readCoverage: readCoverageSchema.nullable().default(null),
  sourceScan: sourceScanSchema.nullable().default(null),
  rankingProvisional: flag,
  rankedItemIds: ids.default([]),
  /** The agent's digests as they were accepted, kept so that its words outlive every rebuild. */
  aggregateProposals: z.array(programWorkAggregateProposalSchema).default([]),
  deliverables: z.array(programWorkDeliverableSchema).default([]),
  deliverableCoverage: progressSchema.prefault({}),
  corrections: z
    .array(
      z.object({ sourceItemId: z.string(), kind: correctionKindSchema, note: nullableText, at: z.string() }),
    )
    .default([]),
  ruleProposals: z
    .array(
      z.object({
        id: z.string(),
        sourceItemId: z.string(),
        text: z.string(),
        status: z.enum(['proposed', 'accepted', 'dismissed']),
        createdAt: z.string(),
        resolvedAt: nullableText,
        standingRuleId: nullableText,
      }),
    )
    .default([]),
  providerActionReceipts: z.array(providerActionReceiptSchema).default([]),
  senderSummaries: z
    .array(z.object({ senderKey: z.string(), sender: z.string().max(320), summary: z.string() }))
    .default([]),
  /** What was dropped or repaired in the agent's summaries. */
  synthesisRepairs: z.array(z.string()).max(MAX_SYNTHESIS_REPAIRS).default([]),
  homeVisibility: z.enum(['visible', 'quiet']).default('visible'),
  /** The earlier review with the same outcome, or "empty" when nothing was classified. */
  unchangedFromSessionId: nullableText,
});
export type ProgramWorkSession = z.infer<typeof programWorkSessionSchema>;

/** A session and the id of its row. */
export interface StoredWorkSession {
  id: string;
  session: ProgramWorkSession;
}
