/*
 * Sorts chats into day groups and writes their ages in a few characters; both take the present as
 * a parameter that defaults to the clock. Groups go by calendar days in local time, ages by
 * elapsed time, so at 01:00 a chat of 23:00 stands under "Yesterday" and reads "2h".
 */
import type { ChatSession } from '../session/useChatSession.ts';

export type ListedSession = ChatSession['sessions'][number];

interface SessionBucket<Session> {
  label: 'Today' | 'Yesterday' | 'This week' | 'Older';
  sessions: Session[];
}

interface Dated {
  updatedAt: string;
}

/** The midnight that began the day some days ago, whatever the clocks did in between. */
function midnight(now: Date, daysAgo: number): number {
  // Counts in calendar days, because a day on which the clocks change does not have 24 hours. A
  // day below 1 rolls back into the month before: on 1 March, one day ago is day 0, the last of
  // February.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
}

/** Chats by the day on which something last happened in them. */
export function bucketSessions<Session extends Dated>(
  sessions: readonly Session[],
  now = new Date(),
): SessionBucket<Session>[] {
  // The latest start comes first, since `find` takes the first that fits. "This week" means today
  // and the six days before it, not the week of the calendar.
  const begins: [SessionBucket<Session>['label'], number][] = [
    ['Today', midnight(now, 0)],
    ['Yesterday', midnight(now, 1)],
    ['This week', midnight(now, 6)],
  ];
  const labelOf = ({ updatedAt }: Dated) => {
    // A date that cannot be read gives NaN, which is not greater than or equal to any start, so
    // the chat lands in "Older".
    const time = new Date(updatedAt).getTime();
    return begins.find(([, start]) => time >= start)?.[0] ?? 'Older';
  };
  // The groups come in this fixed order, empty ones are dropped, and the chats in each keep the
  // order in which they were passed in.
  return (['Today', 'Yesterday', 'This week', 'Older'] as const)
    .map((label) => ({ label, sessions: sessions.filter((session) => labelOf(session) === label) }))
    .filter((bucket) => bucket.sessions.length > 0);
}

const MINUTE = 60_000;
/**
 * The limits must rise, because the first one above the age wins. 90 minutes are past the first
 * limit and below the second, so they are divided by an hour and rounded down to "1h". From 35
 * days on none fits, and the date is shown.
 */
const UNITS: [limit: number, size: number, suffix: string][] = [
  [60 * MINUTE, MINUTE, 'm'],
  [24 * 60 * MINUTE, 60 * MINUTE, 'h'],
  [7 * 24 * 60 * MINUTE, 24 * 60 * MINUTE, 'd'],
  [35 * 24 * 60 * MINUTE, 7 * 24 * 60 * MINUTE, 'w'],
];

/**
 * Built once for all rows; `undefined` takes the locale of the runtime.
 */
const shortDate = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

/** A chat's age in a few characters. */
export function formatRelative(updatedAt: string | null | undefined, now = Date.now()): string {
  // A missing date becomes an unreadable one, and both give an empty text.
  const time = new Date(updatedAt ?? '').getTime();
  if (Number.isNaN(time)) return '';
  // A time ahead of the clock counts as no age at all and reads "now".
  const age = Math.max(0, now - time);
  if (age < MINUTE) return 'now';
  const unit = UNITS.find(([limit]) => age < limit);
  return unit ? `${Math.floor(age / unit[1])}${unit[2]}` : shortDate.format(time);
}
