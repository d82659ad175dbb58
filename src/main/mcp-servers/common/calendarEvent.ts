import { z } from 'zod';

/** A point in time. Calendars want its zone, which callers may leave out. */
export const isoTimeSchema = z
  .string()
  .refine((text) => !Number.isNaN(Date.parse(text)), 'Not a time in ISO 8601')
  .transform((text) => new Date(text).toISOString())
  .describe('ISO 8601, such as 2026-01-06T09:00:00+01:00');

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
