/*
 * Reads one message in full and shapes it for display: its HTML, its plain text, its inline images
 * as base64 and the headers that tell where it came from. walkOriginal splits the payload, then
 * readInlineImages fetches the images one after another under shared limits on count and size.
 */
import { readMessage, readPartBytes, type Gmail } from '../gmail/messages.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { walkOriginal, type InlineImage } from '#main/lib/mail/walkOriginal.ts';
import { cutText } from '../readableText.ts';

/**
 * The text limits count UTF-16 units, the image limits count raw bytes before base64, which adds
 * about a third.
 */
const INBOX_ORIGINAL_LIMITS = {
  htmlChars: 600_000,
  textChars: 200_000,
  inlineImages: 8,
  inlineImageBytes: 1_000_000,
  inlineTotalBytes: 3_000_000,
};

const INBOX_RASTER_IMAGE = /^image\/(?:png|jpeg|gif|webp|bmp)$/;

/** A message for the owner's eyes. What goes beyond the limits is left out. */
export async function readOriginal(gmail: Gmail, messageId: string): Promise<object> {
  const message = await readMessage(gmail, messageId, 'full');
  if (!message) return { missing: true };
  const { id, threadId, payload } = message;
  const { html, plain, inline } = walkOriginal(payload);
  // HTML beyond the limit is dropped whole, whereas plain text is cut. At 600,000 characters it
  // still passes; at 600,001 html is null and this flag tells why.
  const htmlTooLarge = html.length > INBOX_ORIGINAL_LIMITS.htmlChars;
  return {
    id,
    threadId,
    html: htmlTooLarge ? null : html || null,
    htmlTooLarge,
    text: cutText(plain, INBOX_ORIGINAL_LIMITS.textChars) || null,
    inline: await readInlineImages(gmail, messageId, inline),
    authResults: (payload?.headers ?? [])
      .filter(({ name }) => name?.toLowerCase() === 'authentication-results')
      .map(({ value }) => value ?? ''),
    from: headerOf(payload, 'From') || null,
  };
}

async function readInlineImages(gmail: Gmail, messageId: string, inline: InlineImage[]) {
  const images: { contentId: string; mimeType: string; base64: string }[] = [];
  let total = 0;
  for (const { contentId, mimeType, size, ...source } of inline) {
    if (images.length === INBOX_ORIGINAL_LIMITS.inlineImages) break;
    // Tested on the stated size to spare a fetch, then on the real length, which alone counts
    // towards the total. An image that does not fit is skipped, not the end: at 2,500,000 bytes
    // one of 600,000 is passed over, yet a later one of 400,000 still fits.
    const fits = (bytes: number) =>
      bytes <= INBOX_ORIGINAL_LIMITS.inlineImageBytes &&
      total + bytes <= INBOX_ORIGINAL_LIMITS.inlineTotalBytes;
    if (!INBOX_RASTER_IMAGE.test(mimeType) || !fits(size)) continue;
    const bytes = await readPartBytes(gmail, messageId, source);
    if (!fits(bytes.length)) continue;
    total += bytes.length;
    images.push({ contentId, mimeType, base64: bytes.toString('base64') });
  }
  return images;
}
