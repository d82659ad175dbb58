/*
 * Lists, searches and creates events in the owner's Outlook calendar. Both reading tools go
 * through listEvents, which fetches the pages in UTC, moves timed events to the owner's clock,
 * converts them to the common form and drops all-day events outside the range. Creating sends UTC
 * times and brings Graph's answer through the same conversion. The steps depend on each other: the
 * local times rely on the UTC that readEvents asks for.
 */
import { z } from 'zod';
import { headerValueSchema, isEmailAddress } from '#shared/emailAddresses.ts';
import {
  type CalendarEvent,
  eventInBrief,
  eventListSchema,
  eventsInBrief,
  isoTimeSchema,
} from '../common/calendarEvent.ts';
import { onOwnersClock } from '../common/ownersClock.ts';
import { graphTool, type GraphFetch } from './graph.ts';
import { fromGraphEvent, graphEventSchema, type GraphEvent } from './graphEvent.ts';

const pageSchema = z.object({
  value: z.array(graphEventSchema),
  '@odata.nextLink': z.string().optional(),
});

const PAGE_SIZE = 100;
/**
 * Bounds one listing to 20 requests, or 20 × 100 = 2,000 events when the pages are full.
 */
const AT_MOST_PAGES = 20;

/**
 * The calendar view answers the single occurrences of a repeating event, and needs both ends of
 * the range for it.
 */
async function readEvents(graphFetch: GraphFetch, timeMin: string, timeMax: string): Promise<GraphEvent[]> {
  const query = new URLSearchParams({
    startDateTime: timeMin,
    endDateTime: timeMax,
    $top: String(PAGE_SIZE),
    $orderby: 'start/dateTime',
  });
  const events: GraphEvent[] = [];
  let next: string | undefined = `/me/calendarView?${query}`;
  for (let page = 0; next && page < AT_MOST_PAGES; page++) {
    // The preference is a header and no part of the next link, so each page must ask for UTC
    // again. Without it, the Z that toLocalTime adds could name the wrong moment.
    const answer: z.infer<typeof pageSchema> = pageSchema.parse(
      await graphFetch(next, { headers: { Prefer: 'outlook.timezone="UTC"' } }),
    );
    events.push(...answer.value);
    next = answer['@odata.nextLink'];
  }
  return events;
}

/** Graph's times say no zone, and who reads such a time takes it for the owner's own. */
function inLocalTime(event: GraphEvent): GraphEvent {
  // An all-day event belongs to its date, wherever the owner is.
  if (event.isAllDay) return event;
  return { ...event, start: toLocalTime(event.start), end: toLocalTime(event.end) };
}

/**
 * The zone is left out of the result, since the new time is no longer in UTC. A missing time stays
 * as it is.
 */
const toLocalTime = (time: GraphEvent['start']): GraphEvent['start'] =>
  time?.dateTime ? { dateTime: onOwnersClock(`${time.dateTime}Z`) } : time;

/** Graph counts the days of all-day events in UTC, so it may add one of the day before or after. */
function isWithin({ allDay, startIso, endIso }: CalendarEvent, timeMin: string, timeMax: string): boolean {
  // Date reads a time without a zone as local, so an all-day event runs from local midnight to
  // local midnight. One for the 6th ends at 00:00 on the 7th; with timeMin at that same moment it
  // is dropped, as the end must be later. An all-day event with an unreadable time fails both
  // comparisons and is dropped too.
  return !allDay || (new Date(startIso) < new Date(timeMax) && new Date(endIso) > new Date(timeMin));
}

async function listEvents(
  graphFetch: GraphFetch,
  timeMin: string,
  timeMax: string,
): Promise<CalendarEvent[]> {
  const events = await readEvents(graphFetch, timeMin, timeMax);
  // The times must be moved before the conversion, because fromGraphEvent copies them unchanged
  // and isWithin reads its result.
  return events
    .map((event) => fromGraphEvent(inLocalTime(event)))
    .filter((event) => isWithin(event, timeMin, timeMax));
}

const agenda = graphTool({
  name: 'calendar_agenda',
  description: "All events of the owner's calendar between two times.",
  input: z.object({ timeMin: isoTimeSchema, timeMax: isoTimeSchema }),
  isReadOnly: true,
  run: ({ timeMin, timeMax }, graphFetch) => listEvents(graphFetch, timeMin, timeMax),
});

/** Graph lists events only up to a time. */
const DAYS_AHEAD = 60;

const list = graphTool({
  name: 'calendar_list_events',
  description: `Events of the owner's calendar, or those that a search finds; of ${DAYS_AHEAD} days, if timeMax is left out.`,
  input: eventListSchema,
  isReadOnly: true,
  async run({ query = '', timeMin, timeMax, maxResults }, graphFetch) {
    const last = new Date(timeMin);
    // setDate carries surplus days into the following months: from the 10th it is given 70 and
    // still finds the right date.
    last.setDate(last.getDate() + DAYS_AHEAD);
    const events = await listEvents(graphFetch, timeMin, timeMax ?? last.toISOString());
    // An empty query splits into one empty word, which every text contains, so all events stay.
    // Otherwise each word must occur somewhere in the event's brief form, in any order and also
    // inside longer words.
    const words = query.toLowerCase().split(/\s+/);
    const found = events.filter((event) => {
      const text = JSON.stringify(eventInBrief(event)).toLowerCase();
      return words.every((word) => text.includes(word));
    });
    // The limit applies to the matches, so events that the search passed over do not use it up.
    return eventsInBrief(found, maxResults);
  },
});

const create = graphTool({
  name: 'calendar_create_event',
  description: "Add an event to the owner's calendar. Guests get an invitation.",
  input: z.object({
    title: headerValueSchema.min(1),
    start: isoTimeSchema,
    end: isoTimeSchema,
    location: z.string().optional(),
    description: z.string().optional(),
    attendees: z.array(z.string().refine(isEmailAddress, 'Not an e-mail address')).default([]),
  }),
  isReadOnly: false,
  async run({ title, start, end, location, description, attendees }, graphFetch) {
    // Expects a time that ends in Z and cuts that letter off, as the zone is named separately:
    // 10:00:00Z is sent as 10:00:00 in UTC.
    const timeOf = (iso: string) => ({ dateTime: iso.slice(0, -1), timeZone: 'UTC' });
    const event = {
      subject: title,
      start: timeOf(start),
      end: timeOf(end),
      ...(location && { location: { displayName: location } }),
      ...(description && { body: { contentType: 'text', content: description } }),
      attendees: attendees.map((address) => ({ emailAddress: { address }, type: 'required' })),
    };
    const created = await graphFetch('/me/events', { method: 'POST', body: JSON.stringify(event) });
    const { data } = graphEventSchema.safeParse(created);
    // An error would have it added once more.
    return data ? fromGraphEvent(inLocalTime(data)) : 'Added to the calendar.';
  },
});

export const calendarTools = [agenda, list, create];
