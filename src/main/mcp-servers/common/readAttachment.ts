import { z } from 'zod';
import { MAX_IMPORT_BYTES } from '#main/files/limits.ts';
import { formatSize, isTextExtractable, pickAttachment } from '#main/lib/mail/attachments.ts';
import type { Attachment } from '#main/lib/mail/extractMessage.ts';
import { readFileText, withCutNote } from '../google-workspace/readableText.ts';

export const occurrenceSchema = z.int().min(1).default(1).describe('Which of several with this name');

/** What each mail service says of its tool for this. */
export const READ_ATTACHMENT =
  "Read the text of a message's attachment: a PDF, Word, Excel, PowerPoint, text, CSV, JSON or HTML file.";

/** The text of a file, whose bytes are only fetched when it can have one. */
export async function textOfFile(
  file: Attachment,
  fetchBytes: () => Promise<Uint8Array>,
  charset?: string,
): Promise<string> {
  if (!isTextExtractable(file)) throw new Error(`"${file.filename}" (${file.mimeType}) has no text to read.`);
  if (file.size > MAX_IMPORT_BYTES) {
    const [size, most] = [file.size, MAX_IMPORT_BYTES].map(formatSize);
    throw new Error(`"${file.filename}" is too large to read (${size}, at most ${most}).`);
  }
  return readFileText(file, await fetchBytes(), charset);
}

/** The text of the attachment that an agent has named, as every mail service answers it. */
export async function readAttachment<File extends Attachment>(
  attachments: File[],
  wanted: { filename: string; occurrence: number },
  textOf: (attachment: File) => Promise<string>,
): Promise<string> {
  const attachment = pickAttachment(attachments, wanted) as File | null;
  if (!attachment) {
    const names = attachments.map(({ filename }) => `"${filename}"`).join(', ');
    const which = wanted.occurrence > 1 ? ` number ${wanted.occurrence}` : '';
    throw new Error(
      `This message has no attachment "${wanted.filename}"${which}. ${names ? `It has ${names}.` : 'It has none.'}`,
    );
  }
  const { filename, mimeType, size } = attachment;
  const text = await textOf(attachment);
  const details = [mimeType.replace(/[()\s]/g, ''), formatSize(size), ...(text.trim() ? [] : ['no text'])];
  return `Attachment "${filename}" (${details.join(', ')}):\n\n${withCutNote(text)}`;
}
