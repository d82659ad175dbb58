import type { OwnerRank } from './rankingSignals.ts';
import type { ProviderActionReceipt } from './session.ts';

const SENDER_CARD_VISIBLE_LINES = 3;

/** The notes of a `sender_treatment` correction. */
export const SENDER_PREFERENCE_NOTES = { raise: 'sender:raise', lower: 'sender:lower' } as const;
export const SENDER_PREFERENCE_CLEAR_NOTE = 'sender:clear';

/** What a line offers or says. The main process decides it; the window only shows it. */
export type SenderLineStage =
  | { kind: 'none' }
  | { kind: 'status'; label: string; error?: string | null }
  | { kind: 'card_action'; actionKey: string; label: string }
  | { kind: 'move_to_work'; label: string }
  | {
      kind: 'proposed';
      label: string;
      tool: string | null;
      input?: Record<string, unknown>;
      objective: string;
      error: string | null;
    }
  | { kind: 'mark_read'; label: string }
  | { kind: 'no_action' };

export interface SenderLineItem {
  action: string;
  label: string;
  href?: string;
}

export interface SenderLineMenuItem extends SenderLineItem {
  hint?: string;
  /** The heading that it stands under. */
  group?: string;
  divider?: boolean;
}

/** The controls of a line of the Inbox room. */
export interface SenderLineRow {
  main: SenderLineItem | { status: string } | null;
  markRead: boolean;
  done: boolean;
  archive: boolean;
  more: SenderLineMenuItem[];
  gmailUrl: string | null;
}

export interface SenderLineFacets {
  category: { key: string; label: string; order: number };
  topics: { word: string; rank: OwnerRank | null }[];
}

export interface SenderLine {
  sourceItemId: string;
  /** A card may hold lines of several reviews. Null in the Inbox room. */
  workSessionId: string | null;
  title: string;
  summary: string | null;
  occurredAt: string | null;
  sourceMessageId: string | null;
  needsYou: boolean;
  cardId: string | null;
  deliverableId: string | null;
  /** To be sent back with an action on the deliverable. */
  deliverableRevision: number | null;
  stage: SenderLineStage;
  /** Of a review's line: `mark_read`, `move_to_work`, `keep_unread`. */
  menu: string[];
  // The rest only in the Inbox room.
  rowId?: string;
  row?: SenderLineRow;
  label?: string | null;
  note?: string | null;
  cardRevision?: number | null;
  facets?: SenderLineFacets;
  /** It may be a fraud. */
  isDoubtful?: boolean;
  /** Gmail could not prove that it comes from its sender. */
  isUnproven?: boolean;
  /** Since when it is known that it must not wait. */
  urgentSince?: string | null;
}

export interface MarkReadTarget {
  workSessionId: string;
  deliverableId: string;
  revision: number;
  sourceItemIds: string[];
}

export interface SenderMarkRead {
  count: number;
  label: string;
  targets: MarkReadTarget[];
  /** The Inbox room gives these, and no targets. */
  rowIds?: string[];
}

export interface SenderPreferenceTarget {
  workSessionId: string;
  sourceItemIds: string[];
}

export interface SenderRankTarget {
  keys: string[];
  rank: OwnerRank | null;
  /** The rule came from an unsubscribe. */
  learned: boolean;
}

export interface SenderCard {
  senderKey: string;
  name: string;
  address: string | null;
  count: number;
  firstAt: string | null;
  lastAt: string | null;
  summary: string | null;
  summaryFrom: 'agent' | null;
  lines: SenderLine[];
  /** How many lines show before the card folds. */
  visibleLines: number;
  markRead: SenderMarkRead | null;
  preference: OwnerRank | null;
  preferenceTarget: SenderPreferenceTarget | null;
  // The rest only in the Inbox room.
  note?: string | null;
  rankTarget?: SenderRankTarget | null;
  rankedLower?: boolean;
}

export interface SenderCardView {
  workSessionId: string | null;
  cards: SenderCard[];
  /** Open room cards that stand on no line. */
  otherCardIds: string[];
}

/** Every line that needs the owner shows. */
export const visibleLineCount = (lines: readonly Pick<SenderLine, 'needsYou'>[]): number =>
  Math.max(lines.filter((line) => line.needsYou).length, Math.min(SENDER_CARD_VISIBLE_LINES, lines.length));

export const markReadLabel = (count: number, lineCount: number): string =>
  count === lineCount ? `Mark all ${count} read` : `Mark the other ${count} read`;

export const homeSenderLines = (sender: Pick<SenderCard, 'lines'>): SenderLine[] =>
  sender.lines.filter((line) => line.needsYou || line.stage.kind === 'move_to_work');

/** By message id: how the last change that went through left each message. */
export function programWorkProviderState(
  receipts: readonly ProviderActionReceipt[],
): Map<string, 'read' | 'unread'> {
  const state = new Map<string, 'read' | 'unread'>();
  for (const { action, itemReceipts } of receipts) {
    for (const { sourceMessageId, status } of itemReceipts) {
      if (status === 'completed')
        state.set(sourceMessageId, action === 'mark_members_read' ? 'read' : 'unread');
    }
  }
  return state;
}
