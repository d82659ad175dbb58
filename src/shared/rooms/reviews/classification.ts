import { z } from 'zod';
import { gmailFactsSchema } from '../../email/gmailSnapshot.ts';
import { programWorkRankingSignalsSchema } from './rankingSignals.ts';

export const MAX_BATCH_ITEMS = 100;
export const MAX_SESSION_ITEMS = 1000;
export const MAX_ACTION_ERROR = 500;

const text = (max: number) => z.string().trim().max(max);
const optionalText = (max: number) => text(max).nullable().default(null);

/** One suggested action on a cleared e-mail. `status`, `error` and the connection are never the agent's to say. */
export const programWorkLineActionSchema = z.object({
  key: text(40).min(1),
  label: text(40).min(1),
  objective: text(2000).min(1),
  summary: text(300).default(''),
  fastPath: z
    .object({
      tool: text(80).min(1),
      input: z.record(z.string(), z.unknown()),
      connectionId: z.string().optional(),
    })
    .optional(),
  status: z.enum(['available', 'executing', 'executed', 'unconfirmed']).default('available'),
  error: optionalText(MAX_ACTION_ERROR),
});
export type ProgramWorkLineAction = z.infer<typeof programWorkLineActionSchema>;

export const programWorkClassificationSchema = z.object({
  /** For Gmail, the thread. */
  sourceItemId: text(300).min(1),
  sourceTitle: optionalText(300),
  sourceActor: optionalText(200),
  sourceOccurredAt: optionalText(160),
  confidence: z.number().min(0).max(1).nullable().default(null),
  /** Taken from the run's own scan, never from the agent. */
  facts: gmailFactsSchema.nullable().default(null),
  gist: optionalText(2000),
  /** Another room owns the mail, or Tavrin sent it. Never from the agent. */
  claimed: z.enum(['other_room', 'tavrin']).nullable().default(null),
  /** A malformed suggestion does not cost the item its classification. */
  proposedAction: programWorkLineActionSchema.nullable().catch(null).default(null),
  rankingSignals: programWorkRankingSignalsSchema.prefault({}),
  /** The latest message of the thread. */
  sourceMessageId: text(300).min(1).nullable().default(null),
  disposition: z.enum(['needs_user', 'cleared']),
  reasonKey: text(80).min(1),
  workItemId: z.string().trim().nullable().default(null),
  workItemRevision: z.number().int().min(0).nullable().default(null),
});
export type ProgramWorkClassification = z.infer<typeof programWorkClassificationSchema>;
export type ProgramWorkClassificationInput = z.input<typeof programWorkClassificationSchema>;
