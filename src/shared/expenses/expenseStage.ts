/*
 * Reduces a card and the facts about its runs to the one stage that describes it now. The first
 * check that holds decides, so their order is the rule: a prepared import outranks everything,
 * then come a completed card, an unreviewed duplicate, open questions, the state of the runs, the
 * blocker, and last the readiness to import.
 */
import { unansweredQuestions } from '../rooms/draftIssues.ts';
import type { RoomResult } from '../rooms/roomResult.ts';
import type { ExpenseActionState } from './expenseCandidate.ts';
import { expenseResultImportable, isUnreviewedDuplicate } from './importability.ts';

/** What the runs of a card say about it. */
export interface ExpenseFacts {
  attemptOpen: boolean;
  interruptedRunId?: string | undefined;
  failedAttempts: number;
  queueEnabled: boolean;
}

/**
 * The satisfies clause makes a new import state fail to compile until it has a stage here.
 */
const STAGE_OF_IMPORT = {
  confirmed: 'posted',
  submitting: 'posting',
  outcome_unknown: 'unknown',
  failed_before_submission: 'not_posted',
  pending_approval: 'awaiting_approval',
} as const satisfies Record<ExpenseActionState, string>;

export type ExpenseStage =
  | (typeof STAGE_OF_IMPORT)[ExpenseActionState]
  | 'skipped'
  | 'duplicate'
  | 'needs_answer'
  | 'working'
  | 'interrupted'
  | 'needs_connection'
  | 'stuck'
  | 'failed_attempt'
  | 'reading'
  | 'paused'
  | 'stalled'
  | 'ready';

/** The next action of the blocker on a case whose lead has left the room. */
export const REASSIGN = 'Reassign this card to an active room teammate.';

const STUCK_AFTER_ATTEMPTS = 2;

export function expenseStage(card: RoomResult, facts: ExpenseFacts): ExpenseStage {
  const { expenseCandidate: candidate, resolutionBlocker: blocker } = card;
  // Comes before the completed check, or a posted expense on a completed card would read as
  // skipped.
  if (candidate?.action) return STAGE_OF_IMPORT[candidate.action.state];
  if (card.status === 'completed') return 'skipped';
  if (isUnreviewedDuplicate(candidate)) return 'duplicate';
  if (unansweredQuestions(card).length > 0) return 'needs_answer';
  if (facts.attemptOpen) return 'working';
  if (facts.interruptedRunId) return 'interrupted';
  if (blocker) {
    // Every question has its answer, which the room has yet to take up.
    if (blocker.kind === 'owner_input' && card.missing.length > 0) return 'working';
    if (blocker.kind === 'connection') return 'needs_connection';
    // With a retry required, one failed attempt gives failed_attempt and the second gives stuck.
    if (blocker.retryRequired)
      return facts.failedAttempts >= STUCK_AFTER_ATTEMPTS ? 'stuck' : 'failed_attempt';
    return blocker.kind === 'owner_input' ? 'needs_answer' : 'failed_attempt';
  }
  if (!card.lastResolution) return facts.queueEnabled ? 'reading' : 'paused';
  return expenseResultImportable(card) ? 'ready' : 'stalled';
}
