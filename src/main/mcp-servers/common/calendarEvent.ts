import { z } from 'zod';

/** A point in time. Calendars want its zone, which callers may leave out. */
export const isoTimeSchema = z
  .string()
  .refine((text) => !Number.isNaN(Date.parse(text)), 'Not a time in ISO 8601')
  .transform((text) => new Date(text).toISOString())
  .describe('ISO 8601');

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

export const eventListSchema = z.object({
  query: z.string().optional(),
  timeMin: isoTimeSchema.optional().describe('Now, if left out'),
  timeMax: isoTimeSchema.optional(),
  maxResults: z.int().min(1).max(250).default(25),
});

const MAX_DESCRIPTION = 200;

/** What an agent needs of one event among many. Links to calendars are most of the whole one. */
export const eventInBrief = (event: CalendarEvent): Record<string, unknown> => ({
  title: event.title,
  start: event.startIso,
  end: event.endIso,
  allDay: event.allDay || undefined,
  location: event.location ?? undefined,
  conferenceUrl: event.conferenceUrl ?? undefined,
  guests: event.attendees
    .filter(({ self }) => !self)
    .map(({ name, email }) => (name === email ? email : `${name} <${email}>`)),
  description: event.description?.slice(0, MAX_DESCRIPTION).toWellFormed(),
});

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
