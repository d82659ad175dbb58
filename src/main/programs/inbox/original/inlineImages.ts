/**
 * The images that a mail carries itself can be megabytes. The sanitizer gets a short mark in place of each, and
 * what is kept holds the marks: the bytes are put in only for the window.
 */
import type { KeptOriginal } from './store.ts';

/** Each mention of an image is a copy of it: a small mail could make a document of gigabytes. */
const EMBEDDED_MAX_CHARS = 6_000_000;

/** Passes for base64, and no sender can know it. */
const markOf = ({ token }: KeptOriginal) => Buffer.from(token).toString('hex');

export const markedInlineImages = (entry: KeptOriginal): Record<string, string> =>
  Object.fromEntries(
    entry.original.inline.map(({ contentId, mimeType }, index) => [
      contentId,
      `data:${mimeType};base64,${markOf(entry)}${index}`,
    ]),
  );

export function withInlineImages(entry: KeptOriginal, document: string): string {
  // These go into sanitized markup, so they must be nothing but base64.
  const images = entry.original.inline.map(({ base64 }) => (/[^A-Za-z\d+/=]/.test(base64) ? '' : base64));
  let room = EMBEDDED_MAX_CHARS;
  let whole = '';
  for (const [place, piece] of document.split(new RegExp(`${markOf(entry)}(\\d+)`)).entries()) {
    const image = images[Number(piece)] ?? '';
    if (place % 2 === 0) whole += piece;
    else if (image.length <= room) {
      whole += image;
      room -= image.length;
    }
  }
  return whole;
}
