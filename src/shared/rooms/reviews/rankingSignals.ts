import { z } from 'zod';

/** What a model may say about an item. It supplies signals only: the rank is worked out from them. */
export const programWorkRankingSignalsSchema = z.object({
  explicitRequest: z.boolean().default(false),
  deadlineState: z.enum(['none', 'upcoming', 'due_soon', 'overdue']).default('none'),
  commitmentState: z.enum(['none', 'waiting_on_other', 'user_promised']).default('none'),
  relationshipImportance: z.enum(['normal', 'known', 'priority']).default('normal'),
  consequence: z.enum(['low', 'medium', 'high']).default('low'),
  suspicious: z.boolean().default(false),
});
export type ProgramWorkRankingSignals = z.infer<typeof programWorkRankingSignalsSchema>;

/** The first comes first. */
export const PROGRAM_WORK_BAND_ORDER = ['urgent', 'commitment', 'request', 'relationship', 'other'] as const;

export const programWorkRankingSchema = z.object({
  policyVersion: z.literal(1),
  band: z.enum(PROGRAM_WORK_BAND_ORDER),
  score: z.number(),
  explanationKeys: z.array(z.string()),
  stableTieBreakKey: z.string(),
  /** The review that produced the item is still running. */
  provisional: z.boolean(),
});
export type ProgramWorkRanking = z.infer<typeof programWorkRankingSchema>;

/** The owner's own rank of a sender or a topic. */
export type OwnerRank = 'raise' | 'lower';
