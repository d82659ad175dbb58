/** Why a mail is on Work or not, in the same words for the owner and for the room's agent. */
import type { InboxStateReason } from './rowStates.ts';
import type { InboxLookupRow } from './views.ts';

/**
 * A reason may lack an entry here, and the reader of the table then needs words of its own. Each
 * phrase is set after a colon and before a full stop, so it starts small and ends bare.
 */
export const WHY: Partial<Record<InboxStateReason, string>> = {
  unsorted: 'it could not be sorted',
  unreadable: 'it could not be read from Gmail',
  card_write: 'its card could not be made',
  newer_message: 'a newer email in the conversation took its place',
  read_in_gmail: 'read in Gmail, so it left Work',
  archived_in_gmail: 'archived in Gmail, so it left Work',
  deleted_in_gmail: 'deleted or marked as spam in Gmail',
  replied_in_gmail: 'answered in Gmail',
  tab_excluded: 'it is in a Gmail tab that this room does not read',
  own_mail: 'it was sent from this account to someone else',
  owner_not_for_me: 'set aside with Not for me',
  owner_done: 'closed with Done',
  owner_no_reply: 'closed as needing no reply',
  owner_marked_read: 'marked read from Work',
  owner_archived: 'archived from Work',
  owner_unsubscribed: 'unsubscribed from Work',
  sent: 'a reply was sent from Work',
  handled: 'its card was marked handled',
};

export function inboxLookupWhere(row: Pick<InboxLookupRow, 'onWork' | 'state' | 'reason' | 'label'>): string {
  // Null without a reason, undefined for one that `WHY` lacks; `??` below catches both.
  const why = row.reason && WHY[row.reason];
  // Asked first, because state and label no longer count once a mail has left Work: reason `sent`
  // gives "Not on Work: a reply was sent from Work."
  if (!row.onWork) return `Not on Work: ${why ?? 'read or archived in Gmail'}.`;
  if (row.state === 'new') return 'On Work: waiting to be sorted.';
  // Reason `unsorted` gives "On Work: it could not be sorted. Retry is on its line."
  if (row.state === 'failed') return `On Work: ${why ?? 'it needs a retry'}. Retry is on its line.`;
  return row.label ? `On Work as “${row.label}”.` : 'On Work.';
}
