import { HEADING_RE, IMAGE_MARKDOWN_RE, isNoiseLine } from './markdownQuality.ts';
import {
  EMPTY_LINK_LINE_RE,
  ensureTeamHeading,
  replaceProfileCards,
  structurePeopleBlocks,
} from './peopleBlocks.ts';

const EMPTY_LINK_INLINE_RE = /\[\s*\]\([^)\n]*\)/g;
const READER_HEADER_RE = /^(?:Title|URL Source|Published Time|Number of Pages|Markdown Content):/;
const CONTACT_HEADING_RE = /^(?:#{1,6}\s+)?(?:contact(?: us)?|get in touch)$/i;
const FORM_LABEL_RE =
  /^(?:- \*\*)?(?:(?:your|first|last|full) )?(?:name|e-?mail(?: address)?|phone(?: number)?|company|subject|message|submit|send(?: message)?)[\s\\*:]*$/i;

/** The text of a page without pictures, the site's controls and what it says twice. */
export function cleanMarkdown(markdown: string, pageTitle?: string): string {
  const text = replaceProfileCards(markdown.replaceAll('\r\n', '\n')).replace(IMAGE_MARKDOWN_RE, '');
  const lines = structurePeopleBlocks(withoutReaderHeader(text.split('\n').map((line) => line.trimEnd())))
    .filter((line) => !isNoiseLine(line) && !EMPTY_LINK_LINE_RE.test(line.trim()))
    .map((line) => line.replace(EMPTY_LINK_INLINE_RE, '').trimEnd());
  return ensureTeamHeading(
    dedupeConsecutiveHeadings(dedupeDocumentTitle(dropContactFooter(lines), pageTitle)),
  )
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Only at the top of a reader's answer: further down, "Title:" is the page's own, as in a notice for bids. */
function withoutReaderHeader(lines: string[]): string[] {
  const end = lines.findIndex((line) => line && !READER_HEADER_RE.test(line));
  const header = end === -1 ? lines : lines.slice(0, end);
  return header.some((line) => /^(?:URL Source|Markdown Content):/.test(line))
    ? lines.slice(header.length)
    : lines;
}

/** The labels of a contact form at the end. An address or a number stays: it may be what was looked for. */
function dropContactFooter(lines: string[]): string[] {
  const start = lines.findLastIndex((line) => CONTACT_HEADING_RE.test(line.trim()));
  const isForm =
    start > 0 && lines.slice(start + 1).every((line) => !line || FORM_LABEL_RE.test(line.trim()));
  return isForm ? lines.slice(0, start) : lines;
}

/** A page says its title twice at its top. Further down the same words are an entry of a list: its state, its price. */
function dedupeDocumentTitle(lines: string[], pageTitle: string | undefined): string[] {
  const title = plain(lines[0] ?? '');
  if (!title || HEADING_RE.test(lines[0] ?? '') || !plain(pageTitle ?? title).includes(title)) return lines;
  const titles = new Set([title, title.split('|')[0]?.trim()]);
  const end = lines.findIndex((line) => line.trim() && !titles.has(plain(line)));
  const top = lines.slice(1, end === -1 ? undefined : end);
  return [lines[0] ?? '', ...top.filter((line) => !line.trim()), ...(end === -1 ? [] : lines.slice(end))];
}

/** Without the marks of a heading or a bold list item. */
const plain = (line: string): string =>
  line
    .trim()
    .replace(/^(?:#+\s+|- \*\*)|\*\*$/g, '')
    .replace(/\s—.*/, '')
    .trim()
    .toLowerCase();

function dedupeConsecutiveHeadings(lines: string[]): string[] {
  let previous: string | undefined;
  return lines.filter((line) => {
    if (!line.trim()) return true;
    const heading = HEADING_RE.test(line) ? line.replace(HEADING_RE, '').trim().toLowerCase() : undefined;
    const isRepeat = heading !== undefined && heading === previous;
    previous = heading;
    return !isRepeat;
  });
}
