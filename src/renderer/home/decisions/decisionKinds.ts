import type { DecisionCard } from '#shared/feed/index.ts';

const KIND_LABELS: Partial<Record<string, string>> = {
  approval: 'Approval',
  question: 'Question',
  todo: 'To-do',
  setup: 'Setup',
  work_ready: 'Ready',
  escalation: 'Job',
  run_failed: 'Job',
  scan_result: 'Scan',
  source_blocked: 'Source',
  source_degraded: 'Source',
  blocked: 'Blocked',
};

/** What sort of thing a card is, in a word. */
export const decisionKindLabel = ({ kind }: { kind: string }): string =>
  KIND_LABELS[kind] ?? (kind.startsWith('rfp_') ? 'RFP' : 'Decision');

const APPROVAL_PANELS = new Set([
  'tool_approval',
  'credential_egress_approval',
  'confirmation',
  'preview_diff',
]);

/** The flag of a card on which an agent waits. A run asks its owner's leave through a panel too. */
export function flagOf({ kind, panel }: DecisionCard): 'Approval' | 'Question' | undefined {
  if (kind === 'approval') return 'Approval';
  if (kind !== 'question') return undefined;
  return panel && APPROVAL_PANELS.has(panel.panelType) ? 'Approval' : 'Question';
}
