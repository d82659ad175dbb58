export type PageQuality = 'good' | 'fair' | 'poor';

/** A whole line that is a control of the site, also as a link or a list item. */
const NOISE_LINE_RE =
  /^(?:[-*] +)?\[?(?:skip to (?:main )?(?:content|navigation)|(?:main |open |close |toggle )?(?:menu|navigation)|back to top|sign (?:in|up)|log ?in|accept(?: all)?(?: cookies)?|cookie (?:settings|policy|preferences)|privacy policy|terms of (?:use|service)|share(?: on \w+| this)?|follow us|subscribe|(?:©|copyright ©?).{0,80}all rights reserved\.?)(?:\]\([^)]*\))?$/i;

export const IMAGE_MARKDOWN_RE = /!\[[^[\]\n]*\]\((?:\\.|[^\\)\n])*\)/g;
const LINK_LINE_RE = /^\[[^\]]*\]\([^)]*\)$/;
export const HEADING_RE = /^#{1,6}\s/;

const VERY_SHORT = 'very short content';
const MOSTLY_LINKS = 'high link-to-text ratio';

export const isNoiseLine = (line: string): boolean => NOISE_LINE_RE.test(line.trim());

/** Marks of Markdown are no words. */
export const countWords = (text: string): number =>
  text.split(/\s+/).filter((word) => /[\p{L}\p{N}]/u.test(word)).length +
  // These scripts set no blanks: about two signs make a word.
  Math.floor((text.match(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu)?.length ?? 0) / 2);

/** How much of a page's content the text seems to hold. */
export function scoreMarkdownQuality(markdown: string): { quality: PageQuality; reasons: string[] } {
  const lines = markdown.split('\n').flatMap((line) => line.trim() || []);
  const words = countWords(markdown);
  const links = lines.filter((line) => LINK_LINE_RE.test(line)).length;
  const images = markdown.match(IMAGE_MARKDOWN_RE)?.length ?? 0;
  const linkDensity = words === 0 ? 1 : (links * 15 + images * 10) / words;
  const hasHeading = lines.some((line) => HEADING_RE.test(line));
  const hasProse = lines.some((line) => !HEADING_RE.test(line) && !/^[-*]/.test(line));

  const reasons = [
    words < 30 && VERY_SHORT,
    words < 80 && 'limited text',
    linkDensity > 0.35 && MOSTLY_LINKS,
    lines.filter(isNoiseLine).length > 2 && 'navigation chrome detected',
    hasHeading && !hasProse && words < 200 && 'mostly headings, little prose',
  ].filter((reason) => reason !== false);
  if (reasons.includes(VERY_SHORT) || reasons.includes(MOSTLY_LINKS)) return { quality: 'poor', reasons };
  return { quality: reasons.length > 0 ? 'fair' : 'good', reasons };
}
