import type { gmail_v1 } from '@googleapis/gmail';
import { z } from 'zod';
import { inParallel } from '../../common/inParallel.ts';
import { orGone } from '../googleErrors.ts';
import { partsOf, type MessagePart } from '#main/lib/mail/messagePart.ts';

export type Gmail = gmail_v1.Gmail;
export type GmailMessage = gmail_v1.Schema$Message;

/** Gmail's name for the account that is signed in. */
export const ME = { userId: 'me' } as const;

export const gmailIdSchema = z.string().refine((id) => /^[A-Za-z\d]+$/.test(id), 'Not an id of Gmail');

export type MessageFormat = 'metadata' | 'full';

/** Null when it is gone. */
export const readMessage = (gmail: Gmail, id: string, format: MessageFormat): Promise<GmailMessage | null> =>
  orGone(gmail.users.messages.get({ ...ME, id, format }));

export async function requireMessage(
  gmail: Gmail,
  id: string,
  format: MessageFormat,
): Promise<GmailMessage & { payload: MessagePart }> {
  const message = await readMessage(gmail, id, format);
  if (!message?.payload) throw new Error('This message is no longer in Gmail.');
  return { ...message, payload: message.payload };
}

/** What a search found, without the messages that went away meanwhile. */
export async function readFound(gmail: Gmail, found: GmailMessage[] | undefined): Promise<GmailMessage[]> {
  const messages = await inParallel(found ?? [], ({ id }) => readMessage(gmail, id ?? '', 'metadata'));
  return messages.filter((message) => message !== null);
}

/** Oldest first, by when Gmail received them. What the owner has only drafted is not part of it. */
export const conversationOf = ({ messages = [] }: gmail_v1.Schema$Thread): GmailMessage[] =>
  messages
    .filter(({ labelIds }) => !labelIds?.includes('DRAFT'))
    .toSorted((a, b) => receiveTime(a) - receiveTime(b));

const receiveTime = ({ internalDate }: GmailMessage): number => Number(internalDate) || 0;

export function receivedIso(message: GmailMessage | undefined): string | null {
  const time = message ? receiveTime(message) : 0;
  return time > 0 && time <= 8.64e15 ? new Date(time).toISOString() : null;
}

/** A part with that file name and with bytes to read. */
export const findPart = (
  payload: MessagePart,
  filename: string,
  occurrence: number,
): MessagePart | undefined =>
  partsOf(payload)
    .filter((part) => part.filename === filename && Boolean(part.body?.data || part.body?.attachmentId))
    .toArray()[occurrence - 1];

/** The bytes of a part, fetched where the message only names them. */
export async function readPartBytes(
  gmail: Gmail,
  messageId: string,
  { data, attachmentId }: { data?: string | null; attachmentId?: string | null },
): Promise<Buffer> {
  if (data) return Buffer.from(data, 'base64url');
  const attachment = await gmail.users.messages.attachments.get({
    ...ME,
    messageId,
    id: attachmentId ?? '',
  });
  return Buffer.from(attachment.data.data ?? '', 'base64url');
}
