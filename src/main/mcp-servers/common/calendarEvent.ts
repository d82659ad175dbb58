import { z } from 'zod';
import { onOwnersClock } from './ownersClock.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const DAY = /^\d{4}-\d\d-\d\d$/;

/** Of a time without a zone the owner's is meant, and so it is of a day. */
const parseTime = (text: string): Date => new Date(DAY.test(text) ? `${text}T00:00` : text);

const timeText = z
  .string()
  .refine((text) => !Number.isNaN(parseTime(text).getTime()), 'Not a time in ISO 8601');

/** A point in time. Calendars want its zone, which callers may leave out. */
export const isoTimeSchema = timeText.transform((text) => parseTime(text).toISOString()).describe('ISO 8601');

/** One event of a calendar, in the form that every calendar connection answers. */
export interface CalendarEvent {
  id: string;
  title: string;
  /** An all-day event begins at midnight of its date, without a zone. */
  startIso: string;
  endIso: string;
  allDay: boolean;
  location: string | null;
  conferenceUrl: string | null;
  conferenceLabel: string | null;
  attendees: Attendee[];
  organizer: { name: string; email: string } | null;
  htmlLink: string;
  description: string | null;
  attachmentCount: number;
}

/** In the evening, what was done today is still today's work. */
function startOfToday(): string {
  const today = new Date();
  today.setHours(0, 0, 0, 0);
  return today.toISOString();
}

/** Whoever names a day as the last one means all of it. */
function endOfTime(text: string): string {
  const time = parseTime(text);
  if (DAY.test(text)) time.setDate(time.getDate() + 1);
  return time.toISOString();
}

export const eventListSchema = z.object({
  query: z.string().optional(),
  timeMin: isoTimeSchema
    .optional()
    .transform((time) => time ?? startOfToday())
    .describe('First day, or time; today, if left out'),
  timeMax: timeText.transform(endOfTime).optional().describe('Last day, or time'),
  maxResults: z.int().min(1).max(250).default(100),
});

const MAX_DESCRIPTION = 200;

/** The first events of a list as an agent is told of them. Where there are more it hears so, or days would look free. */
export function eventsInBrief(events: readonly CalendarEvent[], maxResults: number): object[] {
  const told = events.slice(0, maxResults).map(eventInBrief);
  const next = events[maxResults];
  if (!next) return told;
  return [...told, { note: `There are more events. Go on with timeMin ${eventInBrief(next).start}` }];
}

/** What an agent needs of one event among many. Links to calendars are most of the whole one. */
export const eventInBrief = (event: CalendarEvent) => ({
  title: event.title,
  ...(event.allDay
    ? { start: event.startIso.slice(0, 10), end: lastDayOf(event) }
    : { start: onOwnersClock(event.startIso), end: onOwnersClock(event.endIso) }),
  allDay: event.allDay || undefined,
  location: event.location ?? undefined,
  conferenceUrl: event.conferenceUrl ?? undefined,
  guests: event.attendees
    .filter(({ self }) => !self)
    .map(({ name, email }) => (name === email ? email : `${name} <${email}>`)),
  description: event.description?.slice(0, MAX_DESCRIPTION).toWellFormed(),
});

/** Calendars end an all-day event on the day after it: "closed until January 2" would be a day too long. */
function lastDayOf({ startIso, endIso }: CalendarEvent): string {
  const first = startIso.slice(0, 10);
  const end = Date.parse(`${endIso.slice(0, 10)}T00:00Z`);
  const last = Number.isNaN(end) ? first : new Date(end - DAY_MS).toISOString().slice(0, 10);
  return last < first ? first : last;
}

export interface Attendee {
  name: string;
  email: string;
  self: boolean;
  responseStatus: string;
}

type Text = string | null | undefined;

export const trimmedOrNull = (text: Text): string | null => text?.trim() || null;

export const titleOf = (text: Text): string => trimmedOrNull(text) ?? '(no title)';

export const personName = (name: Text, email: Text, fallback: string): string =>
  trimmedOrNull(name) ?? trimmedOrNull(email) ?? fallback;
