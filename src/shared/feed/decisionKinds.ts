import type { DecisionCardKind } from './decisionCardChecks.ts';

interface KindFacts {
  /** What sort of thing the card is, in a word for the owner. */
  word: string;
  /** Work stands still until the owner answers, or it has an order of its own: no ranking may move it. */
  isRanked: boolean;
  /** For good. What was mended may break again, and would then do so unseen. */
  isRemovable: boolean;
}

const plain = (word: string): KindFacts => ({ word, isRanked: true, isRemovable: true });

export const DECISION_KINDS: Record<DecisionCardKind, KindFacts> = {
  approval: plain('Approval'),
  question: plain('Question'),
  todo: plain('To-do'),
  work_ready: plain('Ready'),
  blocked: { ...plain('Blocked'), isRanked: false },
  setup: { ...plain('Setup'), isRanked: false },
  escalation: plain('Job'),
  run_failed: plain('Job'),
  work_held: { word: 'Job', isRanked: false, isRemovable: false },
  scan_result: plain('Scan'),
  source_blocked: { ...plain('Source'), isRemovable: false },
  source_degraded: plain('Source'),
  mail_sender: plain('Decision'),
  rfp_bid_decision: plain('RFP'),
  rfp_deadline: plain('RFP'),
  rfp_outcome: plain('RFP'),
  rfp_amendment: plain('RFP'),
};
