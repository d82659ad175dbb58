import { z } from 'zod';

export const RfpStageSchema = z.enum([
  'discovered',
  'evaluating',
  'qualified',
  'pursuing',
  'drafting',
  'review',
  'submitted',
  'won',
  'lost',
  'rejected',
]);
export type RfpStage = z.infer<typeof RfpStageSchema>;
type Stages = readonly RfpStage[];

export type RfpBidDecision = 'undecided' | 'bid' | 'no_bid';

export interface RfpStageMove {
  from: string;
  to: string;
  at: string;
  origin?: string;
  reason?: string;
}

/** A bid may be written elsewhere, so it can be submitted without a draft or a review. */
export const RFP_STAGE_TRANSITIONS: Record<RfpStage, Stages> = {
  discovered: ['evaluating', 'rejected'],
  evaluating: ['qualified', 'rejected'],
  qualified: ['pursuing', 'rejected'],
  pursuing: ['drafting', 'submitted', 'rejected'],
  drafting: ['review', 'submitted', 'rejected'],
  review: ['drafting', 'submitted', 'rejected'],
  submitted: ['won', 'lost'],
  won: [],
  lost: [],
  rejected: [],
};

export const RFP_REOPENABLE_STAGES: Stages = ['evaluating', 'qualified', 'pursuing'];
/** Passing is one click, so the owner can take it back. */
export const canGoBackToNew = (stage: RfpStage): boolean =>
  stage === 'rejected' || RFP_REOPENABLE_STAGES.includes(stage);

export const TERMINAL_STAGES: Stages = ['won', 'lost', 'rejected'];
/** More time may change the mind of an owner who has passed, so `rejected` is not among them. */
export const AMENDMENT_SILENT_STAGES: Stages = ['won', 'lost'];

export const RfpBucketIdSchema = z.enum(['new', 'inprogress', 'submitted']);
export type RfpBucketId = z.infer<typeof RfpBucketIdSchema>;

export const RFP_BUCKETS: readonly { id: RfpBucketId; stages: Stages; pageTitle: string }[] = [
  { id: 'new', stages: ['discovered', 'evaluating'], pageTitle: 'New opportunities' },
  {
    id: 'inprogress',
    stages: ['qualified', 'pursuing', 'drafting', 'review'],
    pageTitle: 'Bids in progress',
  },
  { id: 'submitted', stages: ['submitted'], pageTitle: 'Submitted bids' },
];

/** A closed opportunity has none. */
export const rfpBucketOf = (stage: RfpStage): RfpBucketId | undefined =>
  RFP_BUCKETS.find(({ stages }) => stages.includes(stage))?.id;

/** What the owner is still to be told about a deadline that has moved. */
export function unseenAmendment(payload: Record<string, unknown> | null): string | undefined {
  const { __amendedAt: at, __amendmentNote: note, __amendmentSeenAt: seenAt } = payload ?? {};
  if (typeof at !== 'string' || typeof note !== 'string') return undefined;
  return typeof seenAt === 'string' && seenAt >= at ? undefined : note;
}
