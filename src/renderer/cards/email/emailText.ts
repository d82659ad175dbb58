/** A mail's plain text: where it folds, and which of its words are links. */

export const EMAIL_FOLD_LINES = 8;
/**
 * Applied after the line limit, so eight long lines can still be cut again.
 */
export const EMAIL_FOLD_CHARS = 600;
/**
 * Text past this length is still shown, but addresses in it stay plain words.
 */
export const EMAIL_LINKIFY_MAX_CHARS = 20_000;

/** An address's parts are bounded, or a long word would be searched again from each of its letters. */
const LINK = /\b(?:https?:\/\/|mailto:)[^\s<>"]+|\w[\w.+-]{0,63}@[a-z\d-]{1,63}(?:\.[a-z\d-]{1,63}){1,8}/gi;
const TRAILING_PUNCTUATION = ".,;:!?)]}'*’”»…";

export function foldEmailText(text: string): { head: string; folded: boolean } {
  const whole = text.trimEnd();
  let head = whole.split('\n', EMAIL_FOLD_LINES).join('\n');
  if (head.length > EMAIL_FOLD_CHARS) {
    // With spaces at 580 and 610 the cut falls at 580. If the last gap is at 300 or earlier, as in
    // one long unbroken word, the cut falls at exactly 600.
    const gap = Math.max(head.lastIndexOf(' ', EMAIL_FOLD_CHARS), head.lastIndexOf('\n', EMAIL_FOLD_CHARS));
    head = head.slice(0, gap > EMAIL_FOLD_CHARS / 2 ? gap : EMAIL_FOLD_CHARS);
  }
  // `whole` has lost its trailing blanks, so a short mail followed only by empty lines does not
  // count as folded.
  return { head: head.trimEnd(), folded: head.length < whole.length };
}

interface TextPiece {
  text: string;
  url?: string;
}

export function emailTextParagraphs(text: string): TextPiece[][] {
  const paragraphs = text
    .slice(0, EMAIL_LINKIFY_MAX_CHARS)
    .split(/\r?\n[ \t]*(?:\r?\n)+/)
    .filter((paragraph) => paragraph.trim())
    .map(piecesOf);
  const rest = text.slice(EMAIL_LINKIFY_MAX_CHARS);
  return rest ? [...paragraphs, [{ text: rest }]] : paragraphs;
}

function piecesOf(paragraph: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let taken = 0;
  for (const { 0: match, index } of paragraph.matchAll(LINK)) {
    let length = match.length;
    while (length > 0 && TRAILING_PUNCTUATION.includes(match.charAt(length - 1))) length--;
    const text = match.slice(0, length);
    const url = /^(?:https?|mailto):/i.test(text) ? text : `mailto:${text}`;
    pieces.push({ text: paragraph.slice(taken, index) }, { text, url });
    // Stops before the stripped punctuation, so a full stop after a link opens the next plain
    // piece instead of vanishing.
    taken = index + length;
  }
  return [...pieces, { text: paragraph.slice(taken) }].filter(({ text }) => text);
}
