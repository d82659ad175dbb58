/*
 * Checks events as Graph sends them and converts them to the common calendar form. The schema is
 * lenient, so the conversion has to cope with a null in each field, and it fills the gaps with
 * empty texts, nulls or general labels. Times are copied as they come, so a caller that wants them
 * on the owner's clock must move them beforehand.
 */
import { z } from 'zod';
import { personName, titleOf, trimmedOrNull, type CalendarEvent } from '../common/calendarEvent.ts';
import { recordsOf } from '../common/recordsOf.ts';
import { nullishText as text, recipientSchema } from './graph.ts';

const timeSchema = z.object({ dateTime: text, timeZone: text }).nullish().catch(null);
const guestSchema = recipientSchema.extend({
  type: text,
  status: z.object({ response: text }).nullish().catch(null),
});

/**
 * Each field falls back to null when unreadable, so parsing fails only for an answer that is no
 * object at all.
 */
export const graphEventSchema = z.object({
  id: text,
  subject: text,
  start: timeSchema,
  end: timeSchema,
  isAllDay: z.boolean().nullish().catch(null),
  location: z.object({ displayName: text }).nullish().catch(null),
  onlineMeeting: z.object({ joinUrl: text }).nullish().catch(null),
  onlineMeetingProvider: text,
  attendees: recordsOf(guestSchema).nullish().catch(null),
  organizer: recipientSchema.nullish().catch(null),
  webLink: text,
  bodyPreview: text,
  hasAttachments: z.boolean().nullish().catch(null),
});
export type GraphEvent = z.infer<typeof graphEventSchema>;

/**
 * Keys are Graph's own names. A provider not listed here is shown as "Video call", provided there
 * is a link to join.
 */
const PROVIDERS: Readonly<Record<string, string>> = {
  teamsForBusiness: 'Microsoft Teams',
  skypeForBusiness: 'Skype for Business',
  skypeForConsumer: 'Skype',
};

/**
 * The organizer counts as having accepted. Any answer not listed, such as notResponded, becomes
 * needsAction.
 */
const RESPONSES: Readonly<Record<string, string>> = {
  accepted: 'accepted',
  organizer: 'accepted',
  declined: 'declined',
  tentativelyAccepted: 'tentative',
};

/** An event of Microsoft Graph in the form that every calendar connection answers. */
export function fromGraphEvent(event: GraphEvent): CalendarEvent {
  // Decides about the label as well: without a link there is none, even if a provider is named.
  const conferenceUrl = event.onlineMeeting?.joinUrl ?? null;
  const organizer = event.organizer?.emailAddress;
  // Rooms and equipment are no guests, so resources are left out. An organizer without an address
  // becomes null even when a name is given. Graph says only whether there are attachments, so the
  // count is 1 for one or more.
  return {
    id: event.id ?? '',
    title: titleOf(event.subject),
    startIso: event.start?.dateTime ?? '',
    endIso: event.end?.dateTime ?? '',
    allDay: event.isAllDay === true,
    location: trimmedOrNull(event.location?.displayName),
    conferenceUrl,
    conferenceLabel: conferenceUrl && (PROVIDERS[event.onlineMeetingProvider ?? ''] ?? 'Video call'),
    attendees: (event.attendees?.records ?? [])
      .filter(({ type }) => type !== 'resource')
      .map(({ emailAddress, status }) => ({
        name: personName(emailAddress?.name, emailAddress?.address, 'Unknown guest'),
        email: emailAddress?.address ?? '',
        self: false,
        responseStatus: RESPONSES[status?.response ?? ''] ?? 'needsAction',
      })),
    organizer: organizer?.address
      ? { name: personName(organizer.name, organizer.address, 'Unknown'), email: organizer.address }
      : null,
    htmlLink: event.webLink ?? '',
    description: trimmedOrNull(event.bodyPreview),
    attachmentCount: event.hasAttachments ? 1 : 0,
  };
}
