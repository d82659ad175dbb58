import type { PendingInput } from '../schemas/pendingInput.ts';
import type { DecisionCardKind } from './decisionCardChecks.ts';
import type { SetupCardDetails, SetupCardStep } from './setupCard.ts';

export type DecisionResolver =
  | { via: 'runs.approve'; runId: string; stepId: string; approved: boolean }
  | { via: 'runs.advanceStep'; runId: string; stepId: string }
  /** An empty answer is for the owner to type. */
  | { via: 'runs.provideInput'; runId: string; inputId: string; answer: string }
  | { via: 'setup.skip'; step: SetupCardStep }
  | { via: 'navigate'; href: string };

export interface DecisionAction {
  id: string;
  label: string;
  tone: 'primary' | 'ghost';
  resolves: DecisionResolver;
}

/** One thing that waits for the owner. */
export interface DecisionCard {
  id: string;
  decisionKey: string;
  source: { type: string; id: string };
  lifecycle: string;
  kind: DecisionCardKind;
  title: string;
  statusChip: string | null;
  meta: string | null;
  what: string | null;
  agentName: string | null;
  agentAvatar: string | null;
  actions: DecisionAction[];
  priority: 'high' | 'medium' | 'low' | null;
  href: string | null;
  /** The lowest comes first. */
  rank: number;
  ageMs: number;
  programId?: string;
  setup?: SetupCardDetails;
  teammate: { name: string; iconKey: string | null; colorKey: string | null } | null;
  /** The run's own question, for a screen that has room to show it whole. */
  panel?: PendingInput;
}
