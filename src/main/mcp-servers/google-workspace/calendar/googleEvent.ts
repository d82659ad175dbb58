/*
 * Converts an event of Google Calendar into the common calendar form, giving absent fields a fixed
 * value such as null, zero or empty text. `fromGoogleEvent` does the assembling; the helpers
 * settle the time, the conference and the link, where Google has several ways to say the same
 * thing.
 */
import type { calendar_v3 } from '@googleapis/calendar';
import { personName, titleOf, trimmedOrNull, type CalendarEvent } from '../../common/calendarEvent.ts';

type GoogleEvent = calendar_v3.Schema$Event;
type Text = string | null | undefined;
type GoogleTime = calendar_v3.Schema$EventDateTime;

/** An event of Google Calendar in the form that every calendar connection answers. */
export function fromGoogleEvent(event: GoogleEvent, account: string | null): CalendarEvent {
  const { organizer } = event;
  return {
    id: event.id ?? '',
    title: titleOf(event.summary),
    startIso: isoOf(event.start),
    endIso: isoOf(event.end),
    allDay: Boolean(event.start?.date && !event.start.dateTime),
    location: trimmedOrNull(event.location),
    ...conferenceOf(event),
    attendees: (event.attendees ?? [])
      .filter(({ resource }) => !resource)
      .map(({ displayName, email, self, responseStatus }) => ({
        name: personName(displayName, email, 'Unknown guest'),
        email: email ?? '',
        self: self === true,
        responseStatus: responseStatus ?? 'needsAction',
      })),
    organizer: organizer
      ? { name: personName(organizer.displayName, organizer.email, 'Unknown'), email: organizer.email ?? '' }
      : null,
    htmlLink: withGoogleAuthUser(event.htmlLink, account) ?? '',
    description: trimmedOrNull(event.description),
    attachmentCount: event.attachments?.length ?? 0,
  };
}

/**
 * An all-day event has a date alone: `2024-05-01` becomes `2024-05-01T00:00:00`, without a zone,
 * so the day does not shift with an offset. No time at all gives an empty string.
 */
const isoOf = (time: GoogleTime | undefined): string =>
  time?.dateTime ?? (time?.date ? `${time.date}T00:00:00` : '');

/**
 * A Meet link wins. Otherwise the first video entry gives the address, and the label can be
 * present without one, as when a conference has only a phone number.
 */
function conferenceOf({ hangoutLink, conferenceData }: GoogleEvent) {
  if (hangoutLink) return { conferenceUrl: hangoutLink, conferenceLabel: 'Google Meet' };
  const video = conferenceData?.entryPoints?.find(({ entryPointType }) => entryPointType === 'video');
  return {
    conferenceUrl: video?.uri ?? null,
    conferenceLabel: conferenceData?.conferenceSolution?.name ?? (video ? 'Video call' : null),
  };
}

/** Opens a link as the account that it belongs to, whichever others the browser is signed in to. */
export function withGoogleAuthUser(link: Text, account: Text): Text {
  // A link that cannot be parsed is returned as it came. Below, `set` replaces an `authuser`
  // already in the link instead of adding a second.
  const url = link && account ? URL.parse(link) : null;
  if (!url || !account) return link;
  url.searchParams.set('authuser', account);
  return url.href;
}
