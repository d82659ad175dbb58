import { extractText, getDocumentProxy } from 'unpdf';
import { MAX_ATTACHMENT_TEXT } from '#main/lib/mail/attachments.ts';
import { decodeText } from '#shared/decodeText.ts';
import { decodeMailText } from '#shared/email/charsets.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';

/** The text of a file of a kind that has one. */
export async function readFileText(mimeType: string, bytes: Uint8Array, charset = ''): Promise<string> {
  if (mimeType === 'application/pdf') {
    const document = await getDocumentProxy(new Uint8Array(bytes));
    const { text } = await extractText(document, { mergePages: true });
    return text;
  }
  // Mail programs write these two on files whose charset they do not know.
  const isDeclared = !/^(?:|utf-?8|us-ascii)$/i.test(charset);
  const text = isDeclared ? decodeMailText(bytes, charset) : decodeText(bytes);
  return mimeType === 'text/html' ? htmlToText(text) : text;
}

/** A text up to a length. */
export const cutText = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).toWellFormed() : text;

/** A file's or a message's text with a note where it was cut. */
export const withCutNote = (text: string): string =>
  text.length > MAX_ATTACHMENT_TEXT
    ? `${cutText(text, MAX_ATTACHMENT_TEXT)}\n\n[truncated at ${MAX_ATTACHMENT_TEXT} characters]`
    : text;
