/*
 * Picks the main step and the side actions that a room card offers. The planner hands the card to
 * `primaryAction`, whose checks run from top to bottom with the first match winning, and narrows
 * the side actions to those the card lists as available. Nothing is stored, so the same card gives
 * the same plan each time.
 */
import { z } from 'zod';

/**
 * The order here is the order in every plan, whatever order the card lists them in.
 */
const SECONDARY_ACTIONS = ['defer', 'mark_source_read', 'save_knowledge'] as const;

export const programWorkActionPlanSchema = z.object({
  policyVersion: z.literal(1),
  /** `provider` acts on the source itself; `local` stays inside Tavrin. */
  primary: z.object({ key: z.string(), label: z.string(), effect: z.enum(['local', 'provider']) }),
  secondary: z.array(z.enum(SECONDARY_ACTIONS)),
});
export type ProgramWorkActionPlan = z.infer<typeof programWorkActionPlanSchema>;

/** What the plan reads of a room card. */
export interface PlannedCard {
  status: string;
  workType: string;
  source: { kind: string };
  availableActions: readonly string[];
  expenseCandidate?: { action?: unknown } | null | undefined;
}

/** The next step on a room card, for every place that shows the card as one line. */
export const planProgramWorkAction = (card: PlannedCard): ProgramWorkActionPlan => ({
  policyVersion: 1,
  primary: primaryAction(card),
  secondary: SECONDARY_ACTIONS.filter((action) => card.availableActions.includes(action)),
});

const local = (key: string, label: string) => ({ key, label, effect: 'local' }) as const;

function primaryAction(card: PlannedCard): ProgramWorkActionPlan['primary'] {
  const { status, workType } = card;
  const offers = (action: string) => card.availableActions.includes(action);
  // A candidate left on a card of another work type is ignored, so it can neither close that card
  // nor offer an import.
  const expense = workType === 'expense_candidate' ? card.expenseCandidate : null;

  if (expense?.action || ['completed', 'deferred', 'unconfirmed'].includes(status))
    return local('view_result', 'View');
  if (status === 'needs_input' && offers('provide_input')) {
    return local('provide_input', expense ? 'Answer & send' : 'Add information');
  }
  if (status === 'needs_review' && offers('review_output')) {
    return workType === 'draft'
      ? local('review_reply', 'Review reply')
      : local('review_action', 'Review action');
  }
  // A ready draft that cannot be sent falls through: with `review_output` it gets "Mark handled",
  // without it "Open".
  if (status === 'ready') {
    if (workType === 'draft' && card.source.kind === 'gmail' && offers('send_source_reply')) {
      return { key: 'send_source_reply', label: 'Send email', effect: 'provider' };
    }
    if (expense) return local('prepare_import', 'Import to QuickBooks');
    if (offers('review_output')) {
      return workType === 'action'
        ? local('finish_action', 'Finish action')
        : local('finish_review', 'Mark handled');
    }
  }
  // Also reached by `needs_input` or `needs_review` when the card does not offer the matching
  // action.
  return local('view_result', 'Open');
}
