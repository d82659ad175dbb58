/** What the window is shown of the ledger, and the words that both sides use for it. */
import type { GmailTab } from '../email/gmailTabs.ts';
import type { OwnerRank } from '../rooms/reviews/rankingSignals.ts';
import { markReadLabel, type SenderCardView } from '../rooms/reviews/senderCards.ts';
import { INBOX_FIRST_RUN_LIMIT } from './limits.ts';
import type { GmailState, InboxRowState, InboxStateReason } from './rowStates.ts';
import type { InboxTriageCategory } from './triageAnswer.ts';

export const INBOX_UNREADABLE_SENDER_KEY = 'inbox:unreadable';
export const INBOX_REVIEW_MORE_LABEL = `Review the next ${INBOX_FIRST_RUN_LIMIT}`;

export const INBOX_FACET_NEEDS_YOU = { key: 'needs_you', label: 'Needs you', order: 0 };
export const INBOX_FACET_OTHER_ROOMS = { key: 'other_rooms', label: 'Other rooms', order: 20 };
export const INBOX_FACET_NOT_SORTED = { key: 'not_sorted', label: 'Not sorted', order: 30 };

/** `label` stands on one mail, `short` on the chip for all of its kind. */
export const INBOX_CATEGORY_WORDS: Record<
  InboxTriageCategory,
  { label: string; short?: string; order: number }
> = {
  reply_needed: { label: 'Reply needed', short: 'Replies', order: 1 },
  decision_action: { label: 'Decision or action', short: 'Decisions', order: 2 },
  deadline_or_commitment: { label: 'Deadline', short: 'Deadlines', order: 3 },
  needs_attention: { label: 'Needs attention', order: 4 },
  untrusted_instruction: { label: 'Looks suspicious', short: 'Suspicious', order: 5 },
  informational: { label: 'For your information', short: 'FYI', order: 6 },
  transactional: { label: 'Receipt or notice', short: 'Receipts', order: 7 },
  newsletter: { label: 'Newsletter', short: 'Newsletters', order: 8 },
  promotional: { label: 'Promotion', short: 'Promotions', order: 9 },
};

export const inboxMarkAllLabel = (count: number, lineCount: number, name: string | null): string =>
  name && count === lineCount ? `Mark all ${count} from ${name} read` : markReadLabel(count, lineCount);

export interface InboxConnection {
  connected: boolean;
  canModify: boolean;
  canSend: boolean;
}

export interface InboxWorkCounts {
  needYou: number;
  more: number;
  /** Those with a mail that does not need the owner. */
  senders: number;
}

export interface InboxHealth {
  account: string;
  since: string;
  total: number;
  onWork: number;
  needYou: number;
  readOrArchived: number;
  couldNotRead: number;
  unsorted: number;
  oldestUnsortedAt: string | null;
  lastSyncAt: string | null;
  lastReconcileAt: string | null;
  lastReconcileRepairs: number | null;
  paused: string | null;
  notice: string | null;
  line: string;
}

export interface InboxFirstRunState {
  phase: 'waiting' | 'running' | 'finished';
  message: string;
  canReviewMore: boolean;
  /** Unread mail in Gmail that the ledger does not hold. */
  olderLeft: number;
  olderEstimated: boolean;
  reviewed: number;
  /** Of these, the unread ones that a newer mail of their conversation stands for. */
  joined: number;
  since: string | null;
  startedAt: string | null;
  startMessage: string | null;
  finishedAt: string | null;
}

/** All that the Work tab shows. */
export interface InboxWorkPanelView {
  view: SenderCardView;
  counts: InboxWorkCounts;
  countsLine: string;
  health: InboxHealth | null;
  firstRun: InboxFirstRunState;
  statusLines: string[];
  running: boolean;
  connection: InboxConnection;
  tabs: { chosen: GmailTab[]; label: string; short: string };
  account: string | null;
}

export interface InboxLookupRow {
  rowId: string;
  messageId: string;
  threadId: string;
  subject: string | null;
  sender: string | null;
  receivedAt: string;
  state: InboxRowState;
  reason: InboxStateReason | null;
  label: string | null;
  onWork: boolean;
  gmail: GmailState;
  triageAttempts: number;
  fetchAttempts: number;
  lastError: string | null;
}

export interface InboxLookup {
  rows: InboxLookupRow[];
  /** Shown when there are no rows. */
  message: string | null;
}

export interface InboxLearnedRule {
  scope: 'sender' | 'topic';
  key: string;
  name: string;
  address: string | null;
  rank: OwnerRank;
  /** In words. */
  source: string;
  /** How many mails on Work take their rank from it. */
  onWork: number;
  /** It came from an unsubscribe. */
  learned: boolean;
  note: string | null;
}

export interface InboxLearnedRules {
  higher: InboxLearnedRule[];
  lower: InboxLearnedRule[];
}

export interface InboxEmailTextView {
  from: string | null;
  receivedAt: string;
  subject: string | null;
  text: string | null;
}

export interface InboxSummarySource {
  rowId: string;
  subject: string;
  receivedAt: string;
  gmailUrl: string | null;
}

export interface InboxTakeaway {
  kind: 'action' | 'heads_up' | 'optional';
  date: string | null;
  endDate: string | null;
  point: string;
  /** What must not be missed stands between double asterisks. Plain text otherwise. */
  details: string;
  sources: InboxSummarySource[];
}

/** About a mail that the summary leaves out. */
export interface InboxSummaryNote extends InboxSummarySource {
  text: string;
}

export interface InboxSummaryStart {
  sender: string;
  /** The newest `count` of the sender's `total` mails on Work are summarized. */
  count: number;
  total: number;
}

export interface InboxSenderSummaryView extends InboxSummaryStart {
  takeaways: InboxTakeaway[];
  rest: string | null;
  notes: InboxSummaryNote[];
}

export type InboxSummaryEvent =
  | ({ kind: 'start' } & InboxSummaryStart)
  | { kind: 'takeaway'; takeaway: InboxTakeaway }
  | { kind: 'rest'; rest: string | null }
  | { kind: 'note'; note: InboxSummaryNote }
  | { kind: 'done'; summary: InboxSenderSummaryView };
