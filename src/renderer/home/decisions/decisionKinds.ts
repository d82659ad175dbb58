import type { DecisionCard } from '#shared/feed/index.ts';
import { WAIT_WORDS, waitKindOf } from '#shared/schemas/chatStream.ts';

const KIND_LABELS: Partial<Record<string, string>> = {
  approval: 'Approval',
  question: 'Question',
  todo: 'To-do',
  setup: 'Setup',
  work_ready: 'Ready',
  escalation: 'Job',
  run_failed: 'Job',
  work_held: 'Job',
  scan_result: 'Scan',
  source_blocked: 'Source',
  source_degraded: 'Source',
  blocked: 'Blocked',
};

/** What sort of thing a card is, in a word. */
export const decisionKindLabel = ({ kind }: { kind: string }): string =>
  KIND_LABELS[kind] ?? (kind.startsWith('rfp_') ? 'RFP' : 'Decision');

/** The flag of a card on which an agent waits. A run asks its owner's leave through a panel too. */
export function flagOf({ kind, panel }: DecisionCard): string | undefined {
  if (kind === 'approval') return 'Approval';
  return kind === 'question' ? WAIT_WORDS[waitKindOf(panel?.panelType ?? '')] : undefined;
}
