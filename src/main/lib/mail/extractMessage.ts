/*
 * Turns Gmail's tree of parts into one readable body, a list of attachments and a calendar invite.
 * walk starts an empty record, walkPayload fills it, and extractMessage then chooses between plain
 * text and HTML.
 */
import { parseCalendarInvite, type CalendarInvite } from '#shared/email/calendarInvite.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';
import { charsetOf, decodeBody, partsOf, textsOf, type MessagePart } from './messagePart.ts';

export interface Attachment {
  /** Empty when the part carries its bytes itself. Gmail gives another one at each read. */
  attachmentId: string;
  filename: string;
  mimeType: string;
  size: number;
}

/** What was found in a message so far. */
export interface WalkedPayload {
  plain: string;
  html: string;
  calendar: string;
  attachments: Attachment[];
}

export interface ExtractedMessage {
  body: string;
  attachments: Attachment[];
  calendarInvite: CalendarInvite | null;
}

/**
 * Adds to the record it is given: attachments pile up, while each text keeps the first value that
 * is not empty.
 */
export function walkPayload(payload: MessagePart, found: WalkedPayload): void {
  for (const part of partsOf(payload)) {
    const { mimeType, filename, body } = part;
    const data = body?.data;
    if (data && (mimeType === 'text/calendar' || mimeType === 'application/ics')) {
      // An invite with a file name is also listed as an attachment below.
      found.calendar ||= decodeBody(data, charsetOf(part));
    }
    if (filename && (data || body?.attachmentId)) {
      found.attachments.push({
        attachmentId: body.attachmentId ?? '',
        filename,
        mimeType: mimeType || 'application/octet-stream',
        size: body.size ?? 0,
      });
    }
  }
  // textsOf goes through the tree by itself, so it is called once, outside the loop.
  const texts = textsOf(payload);
  found.plain ||= texts.plain;
  found.html ||= texts.html;
}

export function walk(payload: MessagePart | undefined): WalkedPayload {
  const found: WalkedPayload = { plain: '', html: '', calendar: '', attachments: [] };
  if (payload) walkPayload(payload, found);
  return found;
}

/** What senders write in place of a text, for readers that show no HTML. */
const STUB =
  /view (?:this|the) (?:e-?mail|message) in your browser|can['’]?t see|trouble viewing|having trouble/i;
/**
 * "See below" has 9 characters and counts as a stub, which matters only if there is HTML to use
 * instead.
 */
const isStub = (plain: string): boolean => plain.trim().length < 10 || STUB.test(plain);

export function extractMessage(payload: MessagePart | undefined): ExtractedMessage {
  const { plain, html, calendar, attachments } = walk(payload);
  const body = html && isStub(plain) ? htmlToText(html) : plain;
  return { body, attachments, calendarInvite: parseCalendarInvite(calendar) };
}
