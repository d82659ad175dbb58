import { decodeHTMLStrict } from 'entities';

/** HTML character references as their characters; names that HTML does not know stay as written. */
export const decodeHtmlEntities = (text: string): string => decodeHTMLStrict(text);

// Every pattern here stops at the next angle bracket: mail comes from anybody, and a pattern that looks for
// an end that never comes takes minutes.
const UNREAD_ELEMENT = /<(\/?)(script|style)\b[^<>]*>/gi;

/** Without scripts and styles. One that is never closed hides nothing. */
function withoutUnreadElements(html: string): string {
  let kept = '';
  let from = 0;
  let open: { name: string; at: number } | null = null;
  for (const { 0: tag, 1: slash, 2: name = '', index } of html.matchAll(UNREAD_ELEMENT)) {
    if (!open && !slash) open = { name: name.toLowerCase(), at: index };
    else if (open && slash && open.name === name.toLowerCase()) {
      kept += html.slice(from, open.at);
      from = index + tag.length;
      open = null;
    }
  }
  return kept + html.slice(from);
}

const NO_WIDTH = /\u034F|[\u00AD\u200B-\u200D\u2060\uFEFF]/g;

export function htmlToText(html: string): string {
  const text = withoutUnreadElements(html)
    .replace(/<\/(?:p|div|tr|li|h[1-6]|table)>/gi, '\n')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<[^<>]*>/g, ' ');
  return decodeHtmlEntities(text)
    .replaceAll('\u00A0', ' ')
    .replace(NO_WIDTH, '')
    .replace(/[ \t]{2,}|\t/g, ' ')
    .replace(/\n[^\S\n]*\n[^\S\n]*\n(?:\s*\n)?/g, '\n\n')
    .trim();
}
