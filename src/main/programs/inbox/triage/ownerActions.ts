/** What the owner can do with a sorted mail. */
import { asc, eq, isNull } from 'drizzle-orm';
import { inboxMessages as messages } from '#main/db/index.ts';
import { clipLine } from '#main/rooms/reviews/index.ts';
import {
  INBOX_TODO_TITLE_CHARS,
  INBOX_TRIAGE_MAX_ACTIONS,
  inboxSuggestedActionSchema,
  readTriageAnswer,
  type InboxNextStep,
  type InboxSuggestedAction,
} from '#shared/inbox/index.ts';
import { selectRows, type InboxRow } from '../ledger/rows.ts';
import { DAY_MS, withinHorizon } from './days.ts';
import { inboxNextStepCurrent } from './nextSteps.ts';

const CALENDAR_PAGE = 'https://calendar.google.com/calendar/render';
const HOUR_MS = 3_600_000;

export function inboxActionAvailability(
  row: Pick<InboxRow, 'gmailUnread' | 'gmailInInbox' | 'gmailGone' | 'replyAddressOk' | 'factsJson'>,
  { connected, canSend, canModify }: { connected: boolean; canSend: boolean; canModify: boolean },
) {
  // A mail gone from Gmail can be neither answered nor changed, yet it counts as done. The last
  // four actions do not depend on the connection or on the mail's state.
  const isPresent = !row.gmailGone;
  const canChange = connected && canModify && isPresent;
  return {
    reply: connected && canSend && isPresent && row.replyAddressOk === true,
    mark_read: canChange && row.gmailUnread,
    done: !row.gmailUnread || !isPresent,
    archive: canChange && row.gmailInInbox,
    unsubscribe: canChange && row.factsJson?.listUnsubscribe === true,
    todo: true,
    remind_me: true,
    move_to_work: true,
    open_in_gmail: true,
  };
}

/**
 * A to-do without a day passes. For a reminder, the two named times pass as they are, and any
 * other value is checked as a day.
 */
function isInTime(action: InboxSuggestedAction, now: Date): boolean {
  if (action.kind === 'todo') return action.due === undefined || withinHorizon(action.due, now);
  if (action.kind !== 'remind_me') return true;
  return ['tomorrow', 'next_week'].includes(action.when) || withinHorizon(action.when, now);
}

/** Those of a model's suggestions that can be offered. None is ever carried out by itself. */
export function inboxSuggestedActions(raw: unknown, now: Date): InboxSuggestedAction[] {
  const kept: InboxSuggestedAction[] = [];
  // Anything but a list counts as no suggestions.
  for (const item of Array.isArray(raw) ? raw : []) {
    // `data` is undefined when the parse fails, so one malformed item is skipped without losing
    // the rest.
    const action = inboxSuggestedActionSchema.safeParse(item).data;
    // The first usable suggestion of a kind wins. One that is out of range does not block a later
    // one of the same kind.
    if (!action || !isInTime(action, now) || kept.some(({ kind }) => kind === action.kind)) continue;
    if (action.kind === 'todo' && action.title) action.title = clipLine(action.title, INBOX_TODO_TITLE_CHARS);
    kept.push(action);
  }
  // The cut comes after the checks, so refused items do not use up places.
  return kept.slice(0, INBOX_TRIAGE_MAX_ACTIONS);
}

export function googleCalendarEventUrl(
  { title, start, end, allDay }: Extract<InboxNextStep, { kind: 'calendar' }>,
  { timeZone, emailUrl }: { timeZone: string; emailUrl?: string },
): string {
  // The times have no zone. They are added up as if in UTC, and the page reads them in `ctz`.
  const read = (time: string) => Date.parse(allDay ? time : `${time}Z`);
  // 2026-03-02T09:30:00.000Z becomes 20260302T093000.000Z. Its first 15 characters are the day and
  // time, its first 8 the day alone.
  const write = (time: number) =>
    new Date(time)
      .toISOString()
      .replace(/[-:]/g, '')
      .slice(0, allDay ? 8 : 15);
  // The calendar page takes the end day of an all-day event as the day after the last one, so 2
  // March alone is written 20260302/20260303. A timed event without an end gets one hour.
  const after = allDay ? DAY_MS : end ? 0 : HOUR_MS;
  const query = new URLSearchParams({
    action: 'TEMPLATE',
    text: title,
    dates: `${write(read(start))}/${write(read(end ?? start) + after)}`,
    ctz: timeZone,
    ...(emailUrl && { details: `From your email: ${emailUrl}` }),
  });
  return `${CALENDAR_PAGE}?${query.toString()}`;
}

/** The labels of the next steps that a card shows, so that nobody proposes them for it again. */
export function inboxCardButtons({ workspaceId, cardId }: { workspaceId: string; cardId: string }): string[] {
  // A step to a room is tested against its own room and so passes here, whether or not that room
  // still takes mail. Calendar and to-do steps drop out once they are past.
  const now = new Date();
  const labels = selectRows(
    eq(messages.resultId, cardId),
    eq(messages.workspaceId, workspaceId),
    isNull(messages.claimLabel),
  )
    .orderBy(asc(messages.receivedAt))
    .all()
    .flatMap(({ triageJson }) => readTriageAnswer(triageJson)?.next ?? [])
    .filter((step) => inboxNextStepCurrent(step, { now, rooms: 'programId' in step ? [step.programId] : [] }))
    .map(({ label }) => label);
  // Several mails on one card may share a label. The set keeps the first of each, in the order the
  // mails were received.
  return [...new Set(labels)];
}
