/** Reads slide markdown: frontmatter, then slides that lines of three hyphens separate. */

const LAYOUT_NAME_MAP = new Map([
  ['title', 'title-slide'],
  ['lead', 'title-slide'],
  ['two-col', 'two-column'],
  ['comparison', 'two-column'],
  ['quote', 'title-content'],
  ['section', 'section-header'],
  ['closing', 'section-header'],
  ['image', 'image-full'],
  ...['title-slide', 'two-column', 'section-header', 'image-full', 'blank'].map((id) => [id, id] as const),
]);

const CLASS_DIRECTIVE = /<!--\s*_class:\s*([a-z\d-]+?)\s*-->/i;
const NOTES = /<!--\s*(?:speaker ?)?notes?\s*:([\s\S]*?)-->/i;
const COMMENTS = /<!--[\s\S]*?-->/g;
const IMAGES = /!\[[^\]]*\]\(([^\s)]+)(?:\s[^)]*)?\)/g;

export interface ParsedSlide {
  title?: string | undefined;
  subtitle?: string | undefined;
  bullets: string[];
  /** Their order matters. */
  isNumbered: boolean;
  /** What stands under each level-3 heading, when these hold all of the bullets. */
  columns: { heading: string; bullets: string[] }[];
  imageSrc?: string | undefined;
  notes?: string | undefined;
  layoutHint: string;
}

export function extractFrontmatter(text: string): { frontmatter: Record<string, string>; body: string } {
  const [block = '', lines = ''] = /^---\n([\s\S]*?)\n---(?![^\n]*\S)\s*/.exec(text) ?? [];
  const entries = lines.split('\n').flatMap((line) => {
    const [, name, value] = /^([A-Za-z_][\w-]*)\s*:\s*(\S.*)$/.exec(line) ?? [];
    return name && value ? [[name, value.trim().replace(/^["']|["']$/g, '')] as const] : [];
  });
  // A deck that merely opens with a separator has its first slide here, not settings.
  if (entries.length === 0) return { frontmatter: {}, body: text };
  return { frontmatter: Object.fromEntries(entries), body: text.slice(block.length) };
}

export const stripStyleBlock = (body: string): string =>
  body.replace(/<style\b[^>]*>[\s\S]*?<\/style>/gi, '');

/** The slides that are not blank. Three hyphens inside a code fence separate nothing. */
export function splitSlides(body: string): string[] {
  const slides: string[][] = [[]];
  let isInCode = false;
  for (const line of body.split('\n')) {
    if (/^\s*(?:```[^`]*|~~~.*)$/.test(line)) isInCode = !isInCode;
    if (!isInCode && line.trim() === '---') slides.push([]);
    else slides.at(-1)?.push(line);
  }
  return slides.map((lines) => lines.join('\n').trim()).filter(Boolean);
}

function pickLayout(slideText: string, index: number, total: number): string {
  const className = CLASS_DIRECTIVE.exec(slideText)?.[1];
  if (className) return LAYOUT_NAME_MAP.get(className.toLowerCase()) ?? 'title-content';
  if (index === 0) return 'title-slide';
  return index === total - 1 ? 'section-header' : 'title-content';
}

const withoutBold = (text: string): string => text.replace(/\*\*|__/g, '');

export function parseSlideMarkdown(slideText: string, index: number, total: number): ParsedSlide {
  const visible = slideText.replace(COMMENTS, '');
  const lines = visible
    .replace(IMAGES, '')
    .split('\n')
    .map((line) => line.trim());
  const heading = (marks: RegExp) => {
    const line = lines.find((candidate) => marks.test(candidate));
    return line && withoutBold(line.replace(marks, '')).trim();
  };
  const [first, second] = [heading(/^#\s+/), heading(/^##\s+/)];
  const bullets = bulletsOf(lines);
  const layoutHint = pickLayout(slideText, index, total);
  const line = lines.find((candidate) => candidate !== '' && !candidate.startsWith('#')) ?? '';
  // One plain line under the title of a cover is no list.
  const isSubtitle = layoutHint === 'title-slide' && bullets.length === 1 && bullets[0] === withoutBold(line);
  return {
    // Some write every slide's title at the second level.
    title: first ?? second,
    subtitle: (first && second) ?? (isSubtitle ? bullets[0] : undefined),
    bullets: isSubtitle && !(first && second) ? [] : bullets,
    isNumbered: bullets.length > 0 && lines.filter(bulletText).every((item) => /^\d+\.\s/.test(item)),
    columns: columnsOf(lines),
    imageSrc: [...visible.matchAll(IMAGES)][0]?.[1],
    notes: NOTES.exec(slideText)?.[1]?.trim(),
    layoutHint,
  };
}

const bulletsOf = (lines: string[]): string[] => lines.map(bulletText).filter(Boolean);

function columnsOf(lines: string[]): ParsedSlide['columns'] {
  const [opening = [], ...columns] = `\n${lines.join('\n')}`
    .split(/\n###\s+/)
    .map((part) => part.split('\n'));
  if (bulletsOf(opening).length > 0) return [];
  return columns.map(([heading = '', ...rest]) => ({
    heading: withoutBold(heading),
    bullets: bulletsOf(rest),
  }));
}

function bulletText(line: string): string {
  // A slide has no tables: a row reads as one line, and the rule under the header as none.
  if (/^\|.*\|$/.test(line)) {
    return /^[\s|:-]+$/.test(line)
      ? ''
      : withoutBold(
          line
            .slice(1, -1)
            .trim()
            .replace(/ *\| */g, ' · '),
        );
  }
  if (/^#{1,6}\s/.test(line)) return '';
  const item = /^(?:[-*+]|\d+\.)\s+(.+)$/.exec(line)?.[1];
  if (item) return withoutBold(item).replaceAll('`', '');
  return line.startsWith('>') ? line.slice(1).trimStart() : withoutBold(line);
}
