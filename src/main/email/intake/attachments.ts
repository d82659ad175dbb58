/** The text of what came with a message. Whatever is not read keeps its record, with the reason. */
import { and, eq } from 'drizzle-orm';
import { getDb, programRoomInstances as rooms } from '#main/db/index.ts';
import type { ChannelAttachment } from '#main/db/index.ts';
import { fileTypeOf, isTextExtractable } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EmailChannel } from '../channel/channels.ts';
import type { GmailAttachment, TextReading } from '../gmail/records.ts';
import { MAX_ATTACHMENT_BYTES, type GmailTransport } from '../gmail/transports.ts';
import { PHOTO_TOO_LARGE, readReceiptPhoto } from './receiptPhoto.ts';

const log = createLogger('email-channel');

export const MAX_ATTACHMENTS = 10;
/**
 * Counts the note too, so a text that was cut never takes more room than a whole one.
 */
export const MAX_ATTACHMENT_TEXT_CHARS = 20_000;
export const PARTIAL_NOTE =
  '[Partial: only the start of this page or file was read. Ask for missing sections before claiming completeness.]';
const PHOTO_NOT_FETCHED = 'the photo could not be fetched from Gmail';

/**
 * What reading adds to a record. Name, type and size come from the mail itself.
 */
type Reading = Pick<ChannelAttachment, 'text' | 'fromPhoto' | 'unreadReason'>;

const unread = (unreadReason: string): Reading => ({ text: null, unreadReason });

/** With "\n" for every line end, and no other control character than that and the tab. */
export const plainText = (text: string): string =>
  text.replace(/\r\n?/g, '\n').replace(/[^\P{Cc}\n\t]/gu, '');

/**
 * A complete text of exactly 20,000 characters stays as it is. One more, or an incomplete reading,
 * puts the note in front and cuts note and text together to 20,000. The cut may split a surrogate
 * pair, which toWellFormed replaces.
 */
function readingOf({ text, complete }: TextReading): Reading {
  const plain = plainText(text).trim();
  if (!plain) return unread('the file has no text that could be read');
  if (complete && plain.length <= MAX_ATTACHMENT_TEXT_CHARS) return { text: plain };
  return { text: `${PARTIAL_NOTE}\n${plain}`.slice(0, MAX_ATTACHMENT_TEXT_CHARS).toWellFormed() };
}

/**
 * Gives one record for each named file, in the order of the mail; a file without a name is dropped
 * and takes no place. A fetch that fails becomes a reason in its record, so the other files are
 * still read.
 */
export async function collectAttachments(
  channel: EmailChannel,
  messageId: string,
  attachments: readonly GmailAttachment[],
  transport: GmailTransport,
  { readPhotos }: { readPhotos: boolean },
): Promise<ChannelAttachment[]> {
  let taken = 0;
  const read = async (file: GmailAttachment): Promise<Reading> => {
    // Stands before the count, so an oversized file takes no place: of twelve files with one too
    // large, ten are read and the last is refused.
    if (file.size > MAX_ATTACHMENT_BYTES) return unread('the file is too large to read');
    if (++taken > MAX_ATTACHMENTS)
      return unread(`only the first ${MAX_ATTACHMENTS} files of an email are read`);
    if (isTextExtractable(file)) return readDocument(channel, messageId, file, transport);
    // An image in a reply, or a type that is not read, gets no reason. Ingest takes a reason as a
    // possible sign of a lost connection and may then put off the whole mail.
    return readPhotos && fileTypeOf(file).startsWith('image/')
      ? readPhoto(channel, messageId, file, transport)
      : { text: null };
  };
  const records: ChannelAttachment[] = [];
  for (const file of attachments) {
    const { filename, mimeType, size } = file;
    if (filename) records.push({ filename, mimeType, size, ...(await read(file)) });
  }
  return records;
}

async function readDocument(
  { connectionId }: EmailChannel,
  messageId: string,
  { filename, occurrence }: GmailAttachment,
  transport: GmailTransport,
): Promise<Reading> {
  try {
    // The occurrence tells files of the same name in one mail apart.
    const reading = await transport.attachmentText(connectionId, messageId, filename, occurrence);
    // No reading counts as an empty file, not as a failed fetch.
    return readingOf(reading ?? { text: '', complete: true });
  } catch (err) {
    log.warn({ err, filename }, 'An attachment could not be read');
    return unread('the file could not be read from Gmail');
  }
}

async function readPhoto(
  { workspaceId, programId, connectionId }: EmailChannel,
  messageId: string,
  { filename, occurrence }: GmailAttachment,
  transport: GmailTransport,
): Promise<Reading> {
  // Only the fetch is caught here. An error thrown by readReceiptPhoto goes up through
  // collectAttachments and keeps the mail from being stored.
  const photo = await transport
    .attachmentImage(connectionId, messageId, filename, occurrence)
    .catch((err: unknown) => {
      log.warn({ err, filename }, 'A photo could not be fetched');
      return null;
    });
  if (!photo) return unread(PHOTO_NOT_FETCHED);
  if ('unavailable' in photo)
    return unread(photo.unavailable === 'too_large' ? PHOTO_TOO_LARGE : PHOTO_NOT_FETCHED);

  const isRoom = and(eq(rooms.workspaceId, workspaceId), eq(rooms.programId, programId));
  // The room is passed on with the photo, and stays null when the program has none.
  const roomId = getDb().select({ id: rooms.id }).from(rooms).where(isRoom).get()?.id ?? null;
  const outcome = await readReceiptPhoto(photo, { workspaceId, roomId, filename });
  // A transcript follows the same rules as a file's text, note and cut included.
  if (outcome.kind === 'read') return { ...readingOf(outcome), fromPhoto: true };
  return unread(outcome.kind === 'unreadable' ? outcome.reason : 'the photo does not look like a receipt');
}
