/** One mail's line: its words, the one button that fits it best, and everything else in its menu. */
import {
  INBOX_CATEGORY_WORDS,
  INBOX_FACET_NEEDS_YOU,
  INBOX_FACET_NOT_SORTED,
  INBOX_FACET_OTHER_ROOMS,
  type InboxConnection,
  type InboxSuggestedAction,
} from '#shared/inbox/index.ts';
import type {
  SenderLine,
  SenderLineFacets,
  SenderLineItem,
  SenderLineMenuItem,
  SenderLineRow,
} from '#shared/rooms/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';
import { isPlaceholder } from '../ledger/rows.ts';
import type { SendTarget } from '../triage/handoffRooms.ts';
import { inboxNextStepCurrent, isSuspicious } from '../triage/nextSteps.ts';
import { googleCalendarEventUrl, inboxActionAvailability } from '../triage/ownerActions.ts';
import { inboxTopicRule, type InboxRanking } from '../triage/ownerRanking.ts';
import { inboxCanReply, inboxReplyReady } from './connection.ts';
import type { InboxWorkEntry } from './rankWork.ts';
import { categoryLabel, shortDate } from './words.ts';
import type { InboxWorkRow, LinkedCard } from './workRows.ts';

/**
 * How long a queued run may go without starting before the line says so.
 */
const INBOX_RUN_START_WAIT_MS = 20_000;

const INBOX_ROW_STATUS = {
  sending: 'Sending…',
  working: 'Working…',
  waiting: 'Waiting to start…',
  writingReply: 'Writing the reply…',
};

/**
 * Keyed by the row's state reason. A failed row with another reason, or none, gets no note.
 */
const FAILURE_NOTES: Record<string, string> = {
  unreadable: 'Tavrin couldn’t read this email from Gmail.',
  unsorted: 'Tavrin couldn’t sort this email.',
  card_write: 'Tavrin couldn’t make a card for this email.',
};

/**
 * Shared by the main button and the menu, so both carry the same action and the menu can leave out
 * what the button already offers.
 */
const UNSUBSCRIBE = { action: 'unsubscribe', label: 'Unsubscribe' };

/**
 * What all lines are built from. `now` is passed in rather than read, so that steps, reminders and
 * waiting times are judged against the same moment.
 */
export interface LineInput {
  account: string;
  connection: InboxConnection;
  ranking: InboxRanking;
  askEnabled: boolean;
  sendTargets: readonly SendTarget[];
  timeZone: string;
  now: Date;
}

/** What the lines of one sender card share. */
export interface SenderState {
  /**
   * When set, no line offers Unsubscribe as its button. The menu item does not depend on it.
   */
  unsubscribedAt: string | null;
  /** One line has Unsubscribe as its button. */
  offersUnsubscribe: boolean;
}

/**
 * The first match decides the category: a card outranks a claim by another room, and a claim
 * outranks the mail's own sorting. The last lookup needs a triage, which the check before it
 * ensures.
 */
function inboxLineFacets({ kind, row }: InboxWorkEntry, ranking: InboxRanking): SenderLineFacets {
  const categoryOf = () => {
    if (kind === 'card') return INBOX_FACET_NEEDS_YOU;
    if (row.claimLabel) return INBOX_FACET_OTHER_ROOMS;
    if (kind === 'unsorted' || !row.triage) return INBOX_FACET_NOT_SORTED;
    const { label, short, order } = INBOX_CATEGORY_WORDS[row.triage.category];
    return { key: row.triage.category, label: short ?? label, order };
  };
  // A Set drops repeated topics and keeps their order. For a row without triage it is empty.
  const words = [...new Set(row.triage?.topics)];
  const topics = words.map((word) => ({ word, rank: inboxTopicRule(word, ranking)?.rank ?? null }));
  return { category: categoryOf(), topics };
}

function stepItem(
  row: InboxWorkRow,
  { sendTargets, now, timeZone, account }: LineInput,
): SenderLineItem | null {
  const step = row.triage?.next;
  // A claimed mail offers no step of its own, and a to-do that was already added is not offered
  // again.
  if (!step || row.claimLabel || (step.kind === 'todo' && row.todoAdded)) return null;
  // Rooms that still need their link are left out, so the step is checked only against rooms that
  // can receive the mail now.
  const rooms = sendTargets.filter(({ needsLink }) => !needsLink).map(({ programId }) => programId);
  if (!inboxNextStepCurrent(step, { now, rooms })) return null;
  const { label } = step;
  if (step.kind === 'todo') return { action: 'todo', label };
  if (step.kind === 'send_to_room') return { action: `send_to_room:${step.programId}`, label };
  if (step.kind !== 'calendar') {
    return { action: step.kind === 'open_link' ? 'next_link' : 'next_track', label, href: step.url };
  }
  // The event carries a link back to the thread, opened under the account that the mail belongs
  // to.
  const emailUrl = gmailThreadUrl(row.threadId, account);
  return { action: 'next_calendar', label, href: googleCalendarEventUrl(step, { timeZone, emailUrl }) };
}

/**
 * Sending is checked before the queue time, so it never shows as waiting. A run queued at 12:00:00
 * shows "Waiting to start…" from 12:00:20 on, if it is still queued; at 12:00:19 it shows as
 * working or writing the reply.
 */
function inFlightStatus({ inFlight, result }: LinkedCard, now: Date): string {
  if (!inFlight) return INBOX_ROW_STATUS.working;
  if (inFlight.kind === 'sending') return INBOX_ROW_STATUS.sending;
  if (inFlight.queuedAt && now.getTime() - Date.parse(inFlight.queuedAt) >= INBOX_RUN_START_WAIT_MS) {
    return INBOX_ROW_STATUS.waiting;
  }
  return inFlight.answers && result.workType === 'draft'
    ? INBOX_ROW_STATUS.writingReply
    : INBOX_ROW_STATUS.working;
}

/** While this says something, the line takes no action. */
function busyStatus({ row, card }: InboxWorkEntry, now: Date): string | null {
  // A change on its way to Gmail comes first, and blocks the line even when the mail has no card.
  if (row.pendingWrite === 'executing') return 'Updating Gmail…';
  if (card?.ownerWork !== 'in_flight') return null;
  return card.result.status === 'unconfirmed' ? 'Not confirmed' : inFlightStatus(card, now);
}

/**
 * A reply that is ready on the card is offered whatever the connection allows, since opening it
 * sends nothing. Only starting a new reply asks `inboxCanReply`.
 */
function replyItem({ row, card }: InboxWorkEntry, connection: InboxConnection): SenderLineItem | null {
  if (card && inboxReplyReady(card.result, row.messageId)) {
    const { missing, values } = card.result;
    // One question whose value is missing or blank is enough for "Answer & send". Once each has a
    // value, the label is "Review reply".
    const asks = missing.some(({ key }) => !values[key]?.trim());
    return { action: 'open_reply', label: asks ? 'Answer & send' : 'Review reply' };
  }
  return row.triage && row.state !== 'failed' && inboxCanReply(row, connection)
    ? { action: 'reply', label: 'Reply' }
    : null;
}

/** What the owner can do with a mail that is sorted, or that they want to deal with unsorted. */
function menuOf(
  { row, card }: InboxWorkEntry,
  { sendTargets, askEnabled }: LineInput,
  first: (SenderLineMenuItem | null)[],
  canUnsubscribe: boolean,
): SenderLineMenuItem[] {
  const isOurs = !row.claimLabel && !isPlaceholder(row);
  // A mail that was sent to a room can still be sent to another, although the other actions for
  // our own mail may be gone.
  const canSend = isOurs || row.stateReason === 'sent_to_room';
  // A reminder needs a mail that is on Work and still unread.
  const canWait = isOurs && row.state === 'on_work' && row.gmailUnread;
  // The order decides more than the layout. When two items share an action, the earlier one
  // survives, so what comes in `first` beats the general items: a to-do step with its own label
  // replaces "Add a to-do".
  const items = [
    ...first,
    isOurs && !card && { action: 'move_to_work', label: 'Move to Needs you' },
    isOurs && !row.todoAdded && { action: 'todo', label: 'Add a to-do' },
    card && askEnabled && { action: 'ask', label: 'Ask about this email' },
    card && { action: 'save_knowledge', label: 'Save to Knowledge' },
    canWait && { action: 'remind_tomorrow', label: 'Tomorrow', group: 'Remind me' },
    canWait && { action: 'remind_next_week', label: 'Next week', group: 'Remind me' },
    ...sendTargets.map(
      ({ programId, name, needsLink }) =>
        canSend && {
          action: `${needsLink ? 'room_link' : 'send_to_room'}:${programId}`,
          label: name,
          group: 'Send to',
          ...(needsLink && { hint: 'Needs its Gmail link' }),
        },
    ),
    canUnsubscribe && { ...UNSUBSCRIBE, divider: true },
    { action: 'not_for_me', label: 'Not for me', hint: 'Stays unread', divider: !canUnsubscribe },
  ].filter((item) => item !== null && item !== false);
  // The window finds an item by its action.
  return items.filter((item, index) => items.findIndex(({ action }) => action === item.action) === index);
}

/**
 * Works out the button first and then the menu around it. It may also change `sender`, which the
 * lines of one card share, so the order in which lines are built decides which of them gets the
 * Unsubscribe button.
 */
function controlsOf(entry: InboxWorkEntry, input: LineInput, sender: SenderState): SenderLineRow {
  const { row, card } = entry;
  const gmailUrl = gmailThreadUrl(row.threadId, input.account);
  const busy = busyStatus(entry, input.now);
  // Returns before `sender` is touched, so a busy line does not use up the card's one Unsubscribe
  // button.
  if (busy)
    return { main: { status: busy }, markRead: false, done: false, archive: false, more: [], gmailUrl };

  const can = inboxActionAvailability(row, input.connection);
  const isDoubtful = row.triage !== null && isSuspicious(row.triage);
  const suggests = (kind: InboxSuggestedAction['kind']) => row.triage?.actions.some((it) => it.kind === kind);
  const reply = replyItem(entry, input.connection);
  const step = stepItem(row, input);
  const suggested = card?.suggested ?? [];
  // To unsubscribe from a fraud tells its sender that somebody reads this address.
  const canUnsubscribe = can.unsubscribe && !row.unsubscribed && !row.claimLabel && !isDoubtful;

  // The order is the ranking of what fits best. States that need handling come first, then a reply
  // that is ready. A suspicious mail stops there with no button. After that come a wanted reply,
  // the next step, the card's suggestions, and last Unsubscribe.
  const mainOf = (): SenderLineRow['main'] => {
    if (row.state === 'failed') return { action: 'retry', label: 'Retry' };
    if (row.state === 'new') return { status: 'Waiting to be sorted' };
    if (row.unsubscribed) return { status: 'Unsubscribed' };
    if (reply?.action === 'open_reply') return reply;
    if (isDoubtful) return null;
    if (reply && (card?.result.workType === 'draft' || row.triage?.category === 'reply_needed')) return reply;
    if (step) return step;
    // A card's links stay in the menu.
    if (card) return suggested.find(({ href }) => !href) ?? (suggests('reply') ? reply : null);
    // Reached only without a card. The button appears once per sender card, only where the sorting
    // suggested it, and not for a sender already unsubscribed from.
    if (!canUnsubscribe || !suggests('unsubscribe') || sender.offersUnsubscribe || sender.unsubscribedAt)
      return null;
    // Marks the shared state, so `mainOf` must run once per line: a second call would find the
    // mark and return null.
    sender.offersUnsubscribe = true;
    return UNSUBSCRIBE;
  };
  const main = mainOf();
  // A main that only shows a status has no action, and then nothing is taken out of the menu.
  const mainAction = main && 'action' in main ? main.action : null;
  // A room stays in the menu in any case: the window takes its name from there.
  const first = [reply, step?.action.startsWith('send_to_room:') ? null : step, ...suggested];
  // Drops the item that repeats the button, but keeps grouped ones. If the button is
  // `send_to_room:x`, the room stays under "Send to". A step of that kind is kept out of `first`
  // for the same reason: without a group it would win over the room's own item and then be dropped
  // here.
  const more = menuOf(entry, input, first, canUnsubscribe && mainAction !== 'unsubscribe').filter(
    ({ action, group }) => group || action !== mainAction,
  );
  return { main, markRead: can.mark_read, done: can.done, archive: can.archive, more, gmailUrl };
}

/**
 * The first condition that holds gives the note. Unconfirmed outcomes come before all else,
 * because the owner has to check those themselves.
 */
function noteOf({ row, card }: InboxWorkEntry, now: Date): string | null {
  if (card?.result.status === 'unconfirmed')
    return 'Tavrin doesn’t know whether this went through. Open it to check.';
  if (row.pendingWrite === 'unconfirmed') return 'Gmail did not confirm your last change. Check it in Gmail.';
  if (row.state === 'failed') return FAILURE_NOTES[row.stateReason ?? ''] ?? null;
  if (row.gmailGone) return 'Deleted in Gmail. It stays here because you are working on it.';
  // A mail out of the inbox is called archived even if it was read as well; "Read" is for one that
  // is still in the inbox.
  if (!row.gmailUnread || !row.gmailInInbox) {
    return `${row.gmailInInbox ? 'Read' : 'Archived'} in Gmail. It stays here because you are working on it.`;
  }
  // A reminder is mentioned only while it lies ahead and there is no card. If neither note
  // applies, the empty text becomes null.
  const notes = [
    !card &&
      row.remindAt &&
      Date.parse(row.remindAt) > now.getTime() &&
      `Comes back on ${shortDate(row.remindAt)}.`,
    row.todoAdded && 'On your to-do list.',
  ];
  return notes.filter(Boolean).join(' ') || null;
}

export function lineFor(entry: InboxWorkEntry, input: LineInput, sender: SenderState) {
  const { row, card } = entry;
  // Must come before the line is put together, since the stage is derived from the button chosen
  // here.
  const controls = controlsOf(entry, input, sender);
  const { main } = controls;
  // Only an explicit true counts; a mail without this fact is not marked as unproven.
  const isUnproven = row.factsJson?.senderUnproven === true;
  const line: SenderLine = {
    sourceItemId: row.messageId,
    sourceMessageId: row.messageId,
    workSessionId: null,
    deliverableId: null,
    deliverableRevision: null,
    rowId: row.rowId,
    cardId: card?.id ?? null,
    cardRevision: card?.result.revision ?? null,
    title: row.subject?.trim() || (isPlaceholder(row) ? 'An email that Gmail did not give' : '(no subject)'),
    summary: row.triage?.summary || null,
    occurredAt: row.receivedAt,
    label: row.claimLabel ?? categoryLabel(row.triage?.category),
    note: noteOf(entry, input.now),
    needsYou: card !== null,
    facets: inboxLineFacets(entry, input.ranking),
    isDoubtful: row.triage !== null && isSuspicious(row.triage),
    isUnproven,
    // Whoever borrows a customer's address does not rise with it.
    urgentSince: card?.result.priority === 'high' && !isUnproven ? row.triagedAt : null,
    stage: stageOf(main, card !== null),
    menu: [],
    row: controls,
  };
  // Nobody has seen what is in a mail that could not be read.
  return { line, markable: controls.markRead && row.display !== 'card' && !isPlaceholder(row) };
}

/**
 * Without a card the stage is "no_action" even if the row has a button, which `row` carries. A
 * card without a button falls back to "Open".
 */
function stageOf(main: SenderLineRow['main'], hasCard: boolean): SenderLine['stage'] {
  if (main && 'status' in main) return { kind: 'status', label: main.status };
  if (!hasCard) return { kind: 'no_action' };
  return { kind: 'card_action', actionKey: main?.action ?? 'open', label: main?.label ?? 'Open' };
}
