import type { GmailStandIn } from '../gmail/gmailStandIn.ts';

const HOUR_MS = 3_600_000;

/** So many hours from now. */
const meeting = (summary: string, hours: number, minutes: number, guests: string[] = []) => {
  // `hours` may be negative or a fraction: -0.25 with 30 minutes began 15 minutes ago and ends in
  // 15.
  const start = Date.now() + hours * HOUR_MS;
  return {
    id: summary,
    summary,
    start: { dateTime: new Date(start).toISOString() },
    end: { dateTime: new Date(start + minutes * 60_000).toISOString() },
    hangoutLink: 'https://meet.google.com/abc-defg-hij',
    attendees: guests.map((displayName) => ({
      displayName,
      email: `${displayName.toLowerCase()}@example.com`,
      responseStatus: 'accepted',
    })),
  };
};

/** A calendar with something under way, something to come and something tomorrow. */
export function fillSampleCalendar({ others }: GmailStandIn): void {
  others['/calendar/v3/calendars/primary/events'] = {
    items: [
      meeting('Supplier call', -0.25, 30, ['Ada']),
      meeting('Quote for the library sign', 1, 45, ['Ben', 'Kemi']),
      meeting('Books with Ope', 24, 30, ['Ope']),
    ],
  };
}
