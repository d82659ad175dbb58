import type { calendar_v3 } from '@googleapis/calendar';
import { z } from 'zod';
import {
  type CalendarEvent,
  eventInBrief,
  eventListSchema,
  isoTimeSchema,
} from '../../common/calendarEvent.ts';
import { googleTool, type Google } from '../google.ts';
import { fromGoogleEvent } from './googleEvent.ts';

async function listEvents(
  { calendar }: Google,
  options: calendar_v3.Params$Resource$Events$List,
): Promise<CalendarEvent[]> {
  const [{ data }, account] = await Promise.all([
    calendar.events.list({
      calendarId: 'primary',
      singleEvents: true,
      orderBy: 'startTime',
      ...options,
    }),
    // The id of the main calendar is the account's address. Links work without it too.
    calendar.calendars.get({ calendarId: 'primary' }).then(
      (answer) => answer.data.id ?? null,
      () => null,
    ),
  ]);
  return (data.items ?? []).map((event) => fromGoogleEvent(event, account));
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
  description: "Coming events of the owner's calendar, or those that a search finds.",
  input: eventListSchema,
  isReadOnly: true,
  async run({ query, timeMin = new Date().toISOString(), timeMax, maxResults }, google) {
    return (await listEvents(google, { q: query, timeMin, timeMax, maxResults })).map(eventInBrief);
  },
});

export const calendarTools = [agenda, list];
