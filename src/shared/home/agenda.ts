export interface AgendaAttendee {
  name: string;
  email: string;
  self: boolean;
  responseStatus: 'accepted' | 'declined' | 'tentative' | 'needsAction';
}

export interface AgendaEvent {
  id: string;
  /** The connection whose calendar holds it. */
  connectionId: string;
  title: string;
  /** Of an event that lasts all day: midnight of its date, without a zone. */
  startIso: string;
  endIso: string;
  allDay: boolean;
  location: string | null;
  conferenceUrl: string | null;
  conferenceLabel: string | null;
  attendees: AgendaAttendee[];
  organizer: { name: string; email: string } | null;
  htmlLink: string;
  description: string | null;
  attachmentCount: number;
}

/** The owner's meetings, the earliest first. */
export interface HomeAgenda {
  /** False while no calendar is connected. */
  connected: boolean;
  accountLabel: string | null;
  /** The names of calendars that can't be read now, so that their meetings are missing here. */
  missing?: string[];
  today: AgendaEvent[];
  tomorrow: AgendaEvent[];
}
