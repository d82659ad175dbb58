import { DECISION_KINDS, type DecisionCard } from '#shared/feed/index.ts';
import { WAIT_WORDS, waitKindOf } from '#shared/schemas/chatStream.ts';

/** What sort of thing a card is, in a word. */
export const decisionKindLabel = ({ kind }: Pick<DecisionCard, 'kind'>): string => DECISION_KINDS[kind].word;

/** The flag of a card on which an agent waits. A run asks its owner's leave through a panel too. */
export function flagOf({ kind, panel }: DecisionCard): string | undefined {
  if (kind === 'approval') return 'Approval';
  return kind === 'question' ? WAIT_WORDS[waitKindOf(panel?.panelType ?? '')] : undefined;
}
