/*
 * Builds a fixed agenda of four invented meetings placed relative to a given moment: one has
 * ended, one is running and two are still to come. It reads nothing but the clock, and
 * getTodayAgenda returns it instead of real calendars when the demonstration is switched on.
 */
import type { AgendaEvent, HomeAgenda } from '#shared/home/index.ts';

const MINUTE_MS = 60_000;
const HOUR = 60;

/**
 * The name also yields the address: lowercased, with its spaces turned into dots.
 */
const guest = (
  name: string,
  responseStatus: AgendaEvent['attendees'][number]['responseStatus'] = 'accepted',
) => ({
  name,
  email: `${name.toLowerCase().replaceAll(' ', '.')}@harborline.example`,
  self: false,
  responseStatus,
});

/** The meetings of the company that the demonstration shows, so many minutes from now. */
export function demoHomeAgenda(now = Date.now()): HomeAgenda {
  // Negative minutes lie in the past, so -90 is an hour and a half ago.
  const at = (minutes: number) => new Date(now + minutes * MINUTE_MS).toISOString();
  // `more` is spread last and therefore wins over the defaults, even with null: that is how the
  // last meeting loses its conference link.
  const event = (
    id: string,
    title: string,
    fromNow: number,
    minutes: number,
    more: Partial<AgendaEvent> = {},
  ): AgendaEvent => ({
    id,
    connectionId: 'demo-calendar',
    title,
    startIso: at(fromNow),
    endIso: at(fromNow + minutes),
    allDay: false,
    location: null,
    conferenceUrl: `https://meet.google.com/${id}`,
    conferenceLabel: 'Google Meet',
    attendees: [guest('Dana Reyes')],
    organizer: null,
    htmlLink: `https://calendar.google.com/calendar/event?eid=${id}`,
    description: null,
    attachmentCount: 0,
    ...more,
  });
  // 'demo-now' began 15 minutes ago and lasts 45, so it runs for another 30. Which list a meeting
  // stands in is set by hand here, not worked out from its start.
  return {
    connected: true,
    accountLabel: 'Google Calendar',
    today: [
      event('demo-ended', 'County fleet check-in', -90, 30),
      event('demo-now', 'VA transit — pursue or pass', -15, 45),
      event('demo-next', 'Friday books review', 2 * HOUR, 45, {
        attendees: [
          guest('Dana Reyes'),
          guest('Imani Cole'),
          guest('Theo Park', 'tentative'),
          guest('Sofia Lind'),
        ],
      }),
    ],
    tomorrow: [
      event('demo-tomorrow', 'Seattle fleet draft review', 22 * HOUR, 30, {
        conferenceUrl: null,
        conferenceLabel: null,
      }),
    ],
  };
}
