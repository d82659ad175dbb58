import { z } from 'zod';
import { gmailSnapshotSchema } from '../email/gmailSnapshot.ts';
import { mayBePosted } from '../expenses/expenseActions.ts';
import { expenseCandidateSchema } from '../expenses/expenseCandidate.ts';
import {
  cardQuestionSchema,
  proposedActionSchema,
  roomResolutionBlockerSchema,
  workCardVerdictSchema,
} from './cardParts.ts';
import { draftIssues, unansweredQuestions } from './draftIssues.ts';
import { programWorkActionSchema } from './workContract.ts';

export const MAX_CARD_TITLE = 200;
export const MAX_CARD_FINDING = 2000;
export const MAX_CARD_SOURCE_LABEL = 200;
export const MAX_CARD_DRAFT = 50_000;
export const MAX_CARD_ANSWER = 4000;

export const roomResultStatusSchema = z.enum([
  'needs_input',
  'needs_review',
  'ready',
  'sending',
  'unconfirmed',
  'completed',
  'deferred',
]);
export type RoomResultStatus = z.infer<typeof roomResultStatusSchema>;
export type OpenCardStatus = Extract<RoomResultStatus, 'needs_input' | 'needs_review' | 'ready'>;

export const roomWorkTypeSchema = z.enum(['draft', 'decision', 'action', 'expense_candidate']);
export type RoomWorkType = z.infer<typeof roomWorkTypeSchema>;

export const cardSourceSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('gmail'), messageId: z.string().min(1) }),
  z.object({
    kind: z.literal('provided'),
    reference: z.string().min(1),
    label: z.string().max(MAX_CARD_SOURCE_LABEL),
    excerpt: z.string(),
  }),
]);
export type CardSource = z.infer<typeof cardSourceSchema>;

export const actionReceiptSchema = z.object({
  action: z.enum(['send_source_reply', 'mark_source_read', 'review_output', 'proposed_action']),
  status: z.enum(['completed', 'unconfirmed']),
  at: z.string(),
  /** The provider's id, or a summary. */
  receipt: z.string().optional(),
  error: z.string().optional(),
  confirmedBy: z.literal('owner').optional(),
  /** Of the proposed action. */
  key: z.string().optional(),
  via: z.enum(['fast_path', 'run']).optional(),
});
export type ActionReceipt = z.infer<typeof actionReceiptSchema>;

/** Shows that a run about the card has published it again, or has left it as it was on purpose. */
export const resolutionReceiptSchema = z.object({
  runId: z.string(),
  requestId: z.string(),
  acceptedRevision: z.int(),
  publishedRevision: z.int(),
  at: z.string(),
});
export type ResolutionReceipt = z.infer<typeof resolutionReceiptSchema>;

/** From question key to answer. */
export const cardAnswersSchema = z.record(z.string(), z.string().max(MAX_CARD_ANSWER));

/** A room's card: one piece of work for the owner. The payload of a feed item of the type `room_result`. */
export const roomResultSchema = z.object({
  programId: z.string().min(1),
  sessionId: z.string().min(1),
  revision: z.int().min(1),
  status: roomResultStatusSchema,
  workType: roomWorkTypeSchema.default('draft'),
  priority: z.enum(['normal', 'high']).default('normal'),
  title: z.string().max(MAX_CARD_TITLE),
  finding: z.string().max(MAX_CARD_FINDING),
  cautions: z.array(z.string()).default([]),
  missing: z.array(cardQuestionSchema).default([]),
  values: z.record(z.string(), z.string()).default({}),
  draft: z.string().default(''),
  reviewed: z.boolean().default(false),
  error: z.string().optional(),
  /** The id of the sent message, or of the posted purchase. */
  receipt: z.string().optional(),

  source: cardSourceSchema,
  sourceItemId: z.string().optional(),
  /** A fingerprint of the content that the card was written from. */
  sourceRevision: z.string().optional(),
  sourceDisposition: z.string().default('needs_user'),
  sourceClosed: z.object({ reason: z.string(), at: z.string() }).optional(),
  gmail: gmailSnapshotSchema.optional(),
  connectionId: z.string().optional(),
  /** The Gmail message that the draft answers. */
  draftFor: z.string().optional(),
  /** When the draft was written, whatever the owner has changed in it since. */
  draftedAt: z.string().optional(),
  /** Of the draft as the room wrote it: another one means that the owner has edited it. */
  roomDraftHash: z.string().optional(),
  /** The text that the owner wants to use as it is, whatever the checks of a draft find in it. */
  acceptedDraft: z.string().optional(),

  availableActions: z.array(programWorkActionSchema).default([]),
  proposedActions: z.array(proposedActionSchema).default([]),
  /** Only ever appended to. */
  actionReceipts: z.array(actionReceiptSchema).default([]),

  /** The teammate who leads the card. */
  ownerAgentId: z.string().optional(),
  workSessionId: z.string().optional(),
  lastSeenWorkSessionId: z.string().optional(),
  reasonKey: z.string().optional(),

  expenseCandidate: expenseCandidateSchema.optional(),
  vendorCreationRequested: z.boolean().optional(),
  vendorAddedOnApproval: z.boolean().optional(),

  resolutionBlocker: roomResolutionBlockerSchema.optional(),
  lastResolution: resolutionReceiptSchema.optional(),
  workCardVerdict: workCardVerdictSchema.optional(),
});
export type RoomResult = z.infer<typeof roomResultSchema>;
/** A card as a writer gives it: what has a default may be left out. */
export type RoomResultInput = z.input<typeof roomResultSchema>;

export const cardIsClosed = (status: RoomResultStatus): boolean =>
  status === 'completed' || status === 'deferred';

/** Set aside, or closed without anything that has left: the owner may think better of it. */
export const cardCanReopen = (card: Pick<RoomResult, 'status' | 'receipt' | 'expenseCandidate'>): boolean =>
  !card.receipt && (card.status === 'deferred' || (card.status === 'completed' && !mayBePosted(card)));

/** Whether the status admits no action of the owner. */
export const programCardIsLocked = (status: RoomResultStatus): boolean =>
  status === 'sending' || status === 'unconfirmed' || cardIsClosed(status);

/** It holds for that very text: one more letter, and the draft is checked again. */
export const isAcceptedDraft = ({
  workType,
  draft,
  acceptedDraft,
}: Pick<RoomResult, 'workType' | 'draft' | 'acceptedDraft'>): boolean =>
  workType === 'draft' && draft.trim() !== '' && draft === acceptedDraft;

/** The open status that a card's content calls for. A reply with a draft issue is never ready to be sent. */
export function resultStatus(
  card: Pick<RoomResult, 'workType' | 'missing' | 'values' | 'draft' | 'reviewed' | 'acceptedDraft'>,
): OpenCardStatus {
  if (isAcceptedDraft(card)) return card.reviewed ? 'ready' : 'needs_review';
  if (unansweredQuestions(card).length > 0) return 'needs_input';
  if (card.workType === 'draft' && draftIssues(card).length > 0) return 'needs_input';
  return card.reviewed ? 'ready' : 'needs_review';
}

/** The keys of the proposed actions whose outcome nobody knows. */
export const unconfirmedActionKeys = (card: Pick<RoomResult, 'proposedActions'>): string[] =>
  card.proposedActions.filter(({ status }) => status === 'unconfirmed').map(({ key }) => key);

/** Whether the write in doubt is the card's Gmail reply, and neither an import nor a proposed action. */
export function awaitsReplyOutcome(card: RoomResult): boolean {
  if (card.status !== 'unconfirmed' || card.source.kind !== 'gmail' || !card.gmail) return false;
  if (card.workType === 'expense_candidate' || card.expenseCandidate?.action) return false;
  return unconfirmedActionKeys(card).length === 0;
}

/** Whether the write in doubt is a proposed action. Only the owner can say what became of it. */
export const awaitsActionOutcome = (card: RoomResult): boolean =>
  card.status === 'unconfirmed' &&
  card.expenseCandidate?.action?.state !== 'outcome_unknown' &&
  unconfirmedActionKeys(card).length > 0;
