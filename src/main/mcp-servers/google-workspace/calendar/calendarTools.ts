/*
 * Reads the owner's main Google calendar for two tools, one for a whole time window and one for a
 * limited or searched list. Both go through `listEvents`, which collects the pages of events,
 * fetches the account's address alongside and converts the events with `fromGoogleEvent`. The
 * tools differ in their limit and in how they present the result.
 */
import type { calendar_v3 } from '@googleapis/calendar';
import { z } from 'zod';
import {
  type CalendarEvent,
  eventListSchema,
  eventsInBrief,
  isoTimeSchema,
} from '../../common/calendarEvent.ts';
import { googleTool, type Google } from '../google.ts';
import { fromGoogleEvent } from './googleEvent.ts';

/**
 * Bounds the number of requests for one search, even if Google keeps handing out page tokens.
 */
const AT_MOST_PAGES = 20;

type Search = calendar_v3.Params$Resource$Events$List & { maxResults: number };

/** Google may end a page early, even an empty one, and still have more. */
async function readEvents({ calendar }: Google, search: Search): Promise<calendar_v3.Schema$Event[]> {
  const events: calendar_v3.Schema$Event[] = [];
  let pageToken: string | undefined;
  for (let page = 0; page < AT_MOST_PAGES; page++) {
    // Google orders by start time only when `singleEvents` is set, which lists the occurrences of
    // a repeating event one by one.
    const { data } = await calendar.events.list({
      calendarId: 'primary',
      singleEvents: true,
      orderBy: 'startTime',
      ...search,
      pageToken,
    });
    events.push(...(data.items ?? []));
    pageToken = data.nextPageToken ?? undefined;
    if (!pageToken || events.length >= search.maxResults) break;
  }
  // Every page is asked for with the full `maxResults`, so the last one can overshoot: pages of 15
  // and 15 for a limit of 21 give 30 events, cut to 21 here.
  return events.slice(0, search.maxResults);
}

async function listEvents(google: Google, search: Search): Promise<CalendarEvent[]> {
  const [events, account] = await Promise.all([
    readEvents(google, search),
    // The id of the main calendar is the account's address. Links work without it too.
    google.calendar.calendars.get({ calendarId: 'primary' }).then(
      (answer) => answer.data.id ?? null,
      () => null,
    ),
  ]);
  return events.map((event) => fromGoogleEvent(event, account));
}

const agenda = googleTool({
  name: 'calendar_agenda',
  description: "All events of the owner's calendar between two times.",
  input: z.object({ timeMin: isoTimeSchema, timeMax: isoTimeSchema }),
  isReadOnly: true,
  run: (window, google) => listEvents(google, { ...window, maxResults: 2500 }),
});

const list = googleTool({
  name: 'calendar_list_events',
  description: "Events of the owner's calendar, or those that a search finds.",
  input: eventListSchema,
  isReadOnly: true,
  async run({ query, timeMin, timeMax, maxResults }, google) {
    // One event more than asked for is requested, so a list longer than `maxResults` reveals that
    // there are others.
    const search = { q: query, timeMin, timeMax, maxResults: maxResults + 1 };
    return eventsInBrief(await listEvents(google, search), maxResults);
  },
});

export const calendarTools = [agenda, list];
