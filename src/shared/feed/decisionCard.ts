import type { PendingInput } from '../schemas/pendingInput.ts';
import type { FeedBand } from './bands.ts';
import type { DecisionCardKind } from './decisionCardChecks.ts';
import type { SetupCardDetails, SetupCardStep } from './setupCard.ts';

export type DecisionResolver =
  /** `seen` names what the card showed, so that nothing else is approved. */
  | { via: 'runs.approve'; runId: string; stepId: string; approved: boolean; seen?: string }
  | { via: 'runs.advanceStep'; runId: string; stepId: string }
  /** These three go on in front of the owner: the run asks where it needs a yes. */
  | { via: 'runs.retryStep'; runId: string }
  | { via: 'runs.resume'; runId: string }
  | { via: 'runs.startAgain'; runId: string }
  /** An empty answer is for the owner to type. */
  | { via: 'runs.provideInput'; runId: string; inputId: string; answer: string }
  /** As `runs.provideInput`, of a chat whose turn waits. */
  | { via: 'chats.answer'; sessionId: string; inputId: string; answer: string }
  | { via: 'chats.open'; sessionId: string }
  | { via: 'todos.complete'; todoId: string }
  | { via: 'todos.run'; todoId: string; title: string; description: string | null; dueDate: string | null }
  /** `sourceId`: the to-do that the prepared work stands for. */
  | { via: 'commands.start'; commandId: string; sourceId: string }
  | { via: 'rfp.setBidDecision'; opportunityId: string; decision: 'bid' | 'no_bid' }
  | { via: 'rfp.recordOutcome'; opportunityId: string; outcome: 'won' | 'lost' }
  | { via: 'rfp.acknowledgeAmendment'; opportunityId: string }
  /** A schedule that was switched off after failed runs. */
  | { via: 'hooks.turnOn'; hookId: string }
  /** All that schedules have missed up to then: run now, or let be. */
  | { via: 'hooks.settleMissed'; until: string; run: boolean }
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
  /** Shared with a card of the feed about the same thing: Home shows one of the two. */
  subjectKey?: string;
  relatedFeedItemId?: string | null;
  /** One of the sender's mails waits for the owner. */
  roomNeedsYou?: boolean;
  mailSender?: { programId: string; senderKey: string };
  /** Its room takes it for a possible fraud. */
  isDoubtful?: boolean;
  /** Since when its room knows that it must not wait. */
  urgentSince?: string | undefined;
  /** How the ranking judged it for this reader. */
  curatorTier?: FeedBand;
  recommendedActionId?: string;
  setup?: SetupCardDetails;
  teammate: { name: string; iconKey: string | null; colorKey: string | null } | null;
  /** The run's or the chat's own question, for a screen that has room to show it whole. */
  panel?: PendingInput;
}
