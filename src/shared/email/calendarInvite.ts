export interface CalendarInvite {
  method: 'REQUEST' | 'CANCEL' | 'REPLY';
  uid: string;
  recurring: boolean;
}

const isInviteMethod = (method: string | undefined): method is CalendarInvite['method'] =>
  method === 'REQUEST' || method === 'CANCEL' || method === 'REPLY';

/** What a calendar text asks of its reader; null when it only informs. */
export function parseCalendarInvite(ics: string | null | undefined): CalendarInvite | null {
  if (!ics) return null;
  const method = /^METHOD:(\w+)/im.exec(ics)?.[1]?.toUpperCase();
  const uid = /^UID:(.+)/im.exec(ics)?.[1]?.trim();
  return uid && isInviteMethod(method) ? { method, uid, recurring: /^RRULE:/im.test(ics) } : null;
}
