import type { calendar_v3 } from '@googleapis/calendar';
import { z } from 'zod';
import { type CalendarEvent, isoTimeSchema } from '../../common/calendarEvent.ts';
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
  description: "Lists all events of the owner's calendar between two times.",
  input: z.object({ timeMin: isoTimeSchema, timeMax: isoTimeSchema }),
  isReadOnly: true,
  run: (window, google) => listEvents(google, { ...window, maxResults: 2500 }),
});

const list = googleTool({
  name: 'calendar_list_events',
  description: "Lists coming events of the owner's calendar, or those that a search finds.",
  input: z.object({
    query: z.string().optional().describe('Words in the title, the place, the guests or the description'),
    timeMin: isoTimeSchema.optional().describe('ISO 8601; now, if left out'),
    timeMax: isoTimeSchema.optional(),
    maxResults: z.int().min(1).max(250).default(25),
  }),
  isReadOnly: true,
  run: ({ query, timeMin = new Date().toISOString(), timeMax, maxResults }, google) =>
    listEvents(google, { q: query, timeMin, timeMax, maxResults }),
});

export const calendarTools = [agenda, list];
