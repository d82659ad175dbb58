/** Where a mail stands in the ledger, and what Gmail says of it. */

export type InboxRowState = 'new' | 'triaged' | 'on_work' | 'failed' | 'done';

export const OPEN: readonly InboxRowState[] = ['new', 'triaged', 'on_work', 'failed'];
/** The states in which a row carries its thread's conversation. */
export const CONVERSATION: readonly InboxRowState[] = ['new', 'triaged', 'on_work'];

const ARRIVAL_REASONS = [
  'first_run',
  'backfill',
  'recovered',
  'reconcile_repair',
  'synced',
  'retry',
] as const;
export type InboxArrivalReason = (typeof ARRIVAL_REASONS)[number];

export const INBOX_GMAIL_CLOSING_REASONS = [
  'read_in_gmail',
  'archived_in_gmail',
  'deleted_in_gmail',
] as const;

/** What the owner can undo without a write to Gmail. */
export const INBOX_FINISH_REASONS = ['owner_done', 'owner_no_reply'] as const;
export type InboxFinishReason = (typeof INBOX_FINISH_REASONS)[number];

export const INBOX_STATE_REASONS = [
  ...ARRIVAL_REASONS,
  'live_again',
  'triaged',
  'unsorted',
  'unreadable',
  'card_write',
  'placed',
  'claimed',
  'alias_mail',
  'adopted',
  'moved_to_work',
  'reminder',
  'owner_reply',
  'sent_to_room',
  'newer_message',
  ...INBOX_GMAIL_CLOSING_REASONS,
  'replied_in_gmail',
  'tab_excluded',
  'own_mail',
  'owner_not_for_me',
  ...INBOX_FINISH_REASONS,
  'owner_marked_read',
  'owner_archived',
  'owner_unsubscribed',
  'sent',
  'handled',
] as const;
export type InboxStateReason = (typeof INBOX_STATE_REASONS)[number];

export interface GmailState {
  unread: boolean;
  inInbox: boolean;
  /** `deleted` is no label: Gmail no longer has the message. */
  gone: 'trash' | 'spam' | 'deleted' | null;
}

export const gmailStateFromLabels = (labels: readonly string[]): GmailState => ({
  unread: labels.includes('UNREAD'),
  inInbox: labels.includes('INBOX'),
  gone: (['trash', 'spam'] as const).find((place) => labels.includes(place.toUpperCase())) ?? null,
});

/** A mail belongs on Work only while this holds. */
export const isLiveGmailState = ({ unread, inInbox, gone }: GmailState): boolean =>
  unread && inInbox && gone === null;

/** Of a state that is not live. */
export function closingReason({ inInbox, gone }: GmailState): InboxStateReason {
  if (gone) return 'deleted_in_gmail';
  return inInbox ? 'read_in_gmail' : 'archived_in_gmail';
}

/** A row has one to-do at most. */
export const inboxTodoId = (rowId: string): string => `inbox-${rowId}`;
