import { z } from 'zod';
import { programWorkActionPlanSchema } from './actionPlan.ts';
import { programWorkRankingSchema } from './rankingSignals.ts';

export const MAX_SECTIONS = 20;
export const MAX_SENDER_SUMMARIES = 60;
export const MAX_AGGREGATE_PROPOSALS = 4;
export const OTHER_SENDERS_LABEL = 'Other senders';
/** The longest texts of a digest. */
export const DIGEST_LIMITS = {
  key: 80,
  title: 200,
  summary: 1200,
  whyItMatters: 600,
  senderSummary: 400,
} as const;

/** What backs a cleared item, in the order in which the rows stand. */
export const evidenceClassSchema = z.enum(['conflict', 'judgment', 'fact_answered', 'fact_routine']);
export type EvidenceClass = z.infer<typeof evidenceClassSchema>;

/** Below the trust line: a fact backs the call, not only the agent's reading. */
export const isFactBacked = (evidence: EvidenceClass): boolean =>
  evidence === 'fact_answered' || evidence === 'fact_routine';

const ids = z.array(z.string());
const nullableText = z.string().nullable().default(null);
const aggregateKind = z.enum(['briefing', 'clearance']);

export const clearanceRowSchema = z.object({
  actor: z.string(),
  evidenceClass: evidenceClassSchema,
  sourceItemIds: ids,
});
export type ClearanceRow = z.infer<typeof clearanceRowSchema>;

const sourceRefSchema = z.object({
  sourceItemId: z.string(),
  sourceMessageId: nullableText,
  title: nullableText,
  actor: nullableText,
  occurredAt: nullableText,
  reasonKey: z.string(),
  confidence: z.number().nullable().default(null),
  treatment: z.enum(['default', 'keep_unread']).default('default'),
  evidence: z.object({ class: evidenceClassSchema, facts: z.array(z.string()) }),
  gist: nullableText,
});
export type ProgramWorkSourceRef = z.infer<typeof sourceRefSchema>;

export const programWorkDeliverableSectionSchema = z.object({
  key: z.string().min(1).max(DIGEST_LIMITS.key),
  title: z.string().min(1).max(DIGEST_LIMITS.title),
  summary: z.string().max(DIGEST_LIMITS.summary),
  whyItMatters: z.string().max(DIGEST_LIMITS.whyItMatters).nullable().default(null),
  memberSourceItemIds: ids,
});
export type ProgramWorkSection = z.infer<typeof programWorkDeliverableSectionSchema>;

const senderGroupSchema = z.object({
  actor: z.string(),
  count: z.number().int(),
  sourceItemIds: ids,
  summary: z.string(),
  reasons: z.record(z.string(), z.number()),
});
export type ProgramWorkSenderGroup = z.infer<typeof senderGroupSchema>;

export const providerActionSchema = z.enum(['mark_members_read', 'mark_members_unread']);
export type ProviderAction = z.infer<typeof providerActionSchema>;

/** One thing that a review hands the owner: a card that needs them, or a digest of what was set aside. */
export const programWorkDeliverableSchema = z.object({
  /** Stays the same when the session's deliverables are rebuilt. */
  id: z.string(),
  kind: z.enum(['action', ...aggregateKind.options]),
  /** Everything but `active` counts as handled. */
  status: z.enum(['active', 'completed', 'deferred']),
  revision: z.number().int(),
  title: z.string(),
  summary: z.string(),
  memberSourceItemIds: ids,
  actionWorkItemId: nullableText,
  priority: programWorkRankingSchema.nullable().default(null),
  presentation: programWorkActionPlanSchema.nullable().default(null),
  /** Of an action its card's; of a digest `promote_member` and the provider actions. */
  availableActions: z.array(z.string()).default([]),
  sourceRefs: z.array(sourceRefSchema).default([]),
  sections: z.array(programWorkDeliverableSectionSchema).default([]),
  senderGroups: z.array(senderGroupSchema).default([]),
  clearanceRows: z.array(clearanceRowSchema).default([]),
  factBackedSourceItemIds: ids.default([]),
  openedAt: nullableText,
  completedAt: nullableText,
  updatedAt: z.string(),
});
export type ProgramWorkDeliverable = z.infer<typeof programWorkDeliverableSchema>;

/** A digest as the agent offers it. Lenient, since what does not fit is repaired rather than refused. */
export const programWorkAggregateProposalInputSchema = z.object({
  kind: aggregateKind,
  title: z.string().default(''),
  summary: z.string().default(''),
  sections: z
    .array(
      z.object({
        key: z.string().default(''),
        title: z.string().default(''),
        summary: z.string().default(''),
        whyItMatters: nullableText,
        memberSourceItemIds: ids.max(2000).default([]),
      }),
    )
    .max(2 * MAX_SECTIONS)
    .default([]),
  senderSummaries: z
    .array(z.object({ actor: z.string().default(''), summary: z.string().default('') }))
    .max(MAX_SENDER_SUMMARIES)
    .default([]),
});
export type AggregateProposalInput = z.infer<typeof programWorkAggregateProposalInputSchema>;

/** It is the same after its repair. */
export const programWorkAggregateProposalSchema = z.object({
  kind: aggregateKind,
  title: z.string().min(1).max(DIGEST_LIMITS.title),
  summary: z.string().min(1).max(DIGEST_LIMITS.summary),
  sections: z.array(programWorkDeliverableSectionSchema).min(1).max(MAX_SECTIONS),
  senderSummaries: z
    .array(
      z.object({
        actor: z.string().min(1).max(200),
        summary: z.string().min(1).max(DIGEST_LIMITS.senderSummary),
      }),
    )
    .max(MAX_SENDER_SUMMARIES)
    .default([]),
});
export type AggregateProposal = z.infer<typeof programWorkAggregateProposalSchema>;

export const programWorkSenderSummaryInputSchema = z.object({ sender: z.string(), summary: z.string() });
export type SenderSummaryInput = z.infer<typeof programWorkSenderSummaryInputSchema>;
