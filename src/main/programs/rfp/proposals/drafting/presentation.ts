/** Brings a draft into the order of its outline, and says what keeps it from being shown. */
import type { MarkedToken } from 'marked';
import { MARKER } from '../../sources/segments.ts';

/**
 * Kept in lower case and without punctuation, because it is compared both with lowered lines and
 * with the result of `headingKey`.
 */
const DRAFT_NOTICE = 'draft for human review';
const MIN_SECTION_CHARS = 20;
const LINES_PER_PAGE = 48;
/**
 * Takes off labels such as "SEC-3: " or "OUT_2.1) ". A mark must follow the number, so "Section 3
 * Pricing" keeps its words.
 */
const SECTION_PREFIX = /^(?:OUT|SECTION|SEC|O)[-_ ]?\d+(?:\.\d+)*\s*[:.)-]\s*/i;

/** An estimate, which no reader's word processor has to agree with: it keeps no draft from its owner. */
export const NEARLY_BLANK = 'Estimated final page is nearly blank';

/**
 * Reduces Markdown to what a reader sees, for comparing and counting: "[Fee table](x) **12**"
 * becomes "Fee table 12". Underscores go too, even inside a word.
 */
const visibleText = (markdown: string): string =>
  markdown
    .replaceAll(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replaceAll(/[*_`#>|~]/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim();

/**
 * The order matters, since each pattern looks at the start or end that the step before has laid
 * bare. "SEC-3: 2.1 Pricing:" loses its label, then "2.1 ", then the colon, and leaves "Pricing".
 * A bare number stays, as in "24 Hour Support". The markers are handed back, so that the evidence
 * is not lost with them.
 */
export function cleanHeading(text: string): { heading: string; citations: string[] } {
  const markers = new RegExp(MARKER, 'gi');
  const heading = visibleText(text.replace(markers, ''))
    .replace(SECTION_PREFIX, '')
    .replace(/^(?:\d{1,2}(?:\.\d+)+[.)]?|\d{1,2}[.)]) /, '')
    .replace(/ ?:$/, '');
  return { heading, citations: text.match(markers) ?? [] };
}

/**
 * Two headings are the same when their keys are: "3. Terms & Conditions" and "terms and
 * conditions" both give "terms and conditions".
 */
export const headingKey = (text: string): string =>
  cleanHeading(text)
    .heading.toLowerCase()
    .replaceAll('&', ' and ')
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

const sameHeading = (a: string, b: string): boolean => headingKey(a) === headingKey(b);

/**
 * Accepts "## Pricing", "=== Pricing ===" and a bare line. A bare line needs a section label or
 * the wording of an outline heading, or else ordinary short lines would cut sections apart.
 */
function headingMatch(raw: string, expectedKeys: ReadonlySet<string>) {
  const line = raw.trim();
  const marked = /^(#{1,6})\s+(.+)$/.exec(line);
  // An item of a list or a row of a table may well name a section.
  const isBare =
    SECTION_PREFIX.test(line) || (!/^(?:[-*+] |[|>])/.test(line) && expectedKeys.has(headingKey(line)));
  const text = marked?.[2] ?? /^={3,}([^=]+)={3,}$/.exec(line)?.[1] ?? (isBare ? line : '');
  const cleaned = cleanHeading(text);
  // Headings without number signs get depth 2, the level of a main section. `isMarked` is false
  // only for a bare line, which `readSections` trusts less.
  return cleaned.heading ? { ...cleaned, depth: marked?.[1]?.length ?? 2, isMarked: text !== line } : null;
}

interface Section {
  heading: string;
  citations: string[];
  depth: number;
  /**
   * The lines up to the next heading of whatever depth. Text under a subheading belongs to that
   * subheading's own section.
   */
  body: string[];
  children: Section[];
}

function readSections(content: string, title: string, expectedKeys: ReadonlySet<string>) {
  const lines = content
    .split(/\r\n|[\r\n\f\v]/)
    .map((line) => ({ line, match: headingMatch(line, expectedKeys) }));
  // Collected over the whole draft before sections are cut, because a list of contents comes ahead
  // of the headings it names.
  const markedKeys = new Set(
    lines.flatMap(({ match }) => (match?.isMarked ? headingKey(match.heading) : [])),
  );
  const preamble: string[] = [];
  const sections: Section[] = [];
  for (const { line, match } of lines) {
    const key = match ? headingKey(match.heading) : '';
    // "1. Pricing" in a list of contents is not a second section "Pricing".
    if (!match || (!match.isMarked && markedKeys.has(key))) (sections.at(-1)?.body ?? preamble).push(line);
    else if (key !== DRAFT_NOTICE && (expectedKeys.has(key) || !sameHeading(match.heading, title)))
      sections.push({ ...match, body: [], children: [] });
  }
  if (!preamble.some((line) => line.toLowerCase().includes(DRAFT_NOTICE)))
    preamble.unshift('*Draft for human review*', '');
  return { preamble, sections };
}

/** A deeper section stays with the one above it, unless it is the only one under a heading of the outline. */
function nest(sections: readonly Section[], expectedKeys: ReadonlySet<string>): Section[] {
  const roots: Section[] = [];
  for (const section of sections) {
    const parent = roots.at(-1);
    // With "Pricing" in the outline, a "### Pricing" below "## Approach" is lifted to the top, or
    // it would be reported missing. If a "## Pricing" exists as well, the deeper one stays where
    // it is.
    const isRequired =
      expectedKeys.has(headingKey(section.heading)) &&
      !sections.some(({ heading, depth }) => depth < section.depth && sameHeading(heading, section.heading));
    // The comparison is with the last root only, so children form one flat list in draft order,
    // however deep they are. `write` restores their levels from `depth`.
    if (parent && section.depth > parent.depth && !isRequired) parent.children.push(section);
    else roots.push(section);
  }
  return roots;
}

/**
 * A root is written at level 2 and a child as much deeper as it was in the draft: under a root of
 * depth 1, a child of depth 3 comes out at level 4. Markers taken from the heading return once
 * each, as an evidence line. Empty parts are filtered out by the caller.
 */
const write = ({ heading, citations, depth, body, children }: Section, level = 2): string[] => [
  `${'#'.repeat(Math.min(level, 6))} ${heading}`,
  citations.length > 0 ? `*Evidence: ${[...new Set(citations)].join(' ')}*` : '',
  body.join('\n').trim(),
  ...children.flatMap((child) => write(child, level + child.depth - depth)),
];

/**
 * Problems are collected in `errors` rather than thrown, so the caller gets the Markdown in either
 * case.
 */
export async function prepareProposalPresentation(input: {
  outline: readonly { heading: string }[];
  content: string;
  title: string;
}) {
  const expected = input.outline.map(({ heading }) => cleanHeading(heading).heading).filter(Boolean);
  const expectedKeys = new Set(expected.map(headingKey));
  const { preamble, sections } = readSections(input.content, input.title, expectedKeys);
  const roots = nest(sections, expectedKeys);
  const errors: string[] = [];

  // Follows the outline's order and takes over its wording. `Object.assign` changes the section in
  // place: the `includes` test below relies on finding the same object. A second section of the
  // same name is reported, yet kept among the additional ones, so no text is lost.
  const required = expected.flatMap((heading) => {
    const [first, second] = roots.filter((section) => sameHeading(section.heading, heading));
    if (!first) errors.push(`Missing required proposal section: ${heading}`);
    if (second) errors.push(`Duplicate required proposal section: ${heading}`);
    return first ? Object.assign(first, { heading }) : [];
  });
  const additional = roots.filter((section) => !required.includes(section));
  const names = additional.map(({ heading }) => heading).join(', ');
  const warnings = names ? [`Preserved additional sections after required sections: ${names}`] : [];
  // Goes through the flat list, so subsections are checked too. A heading directly followed by a
  // deeper one may be empty, since its content stands below. A section that says only "TBD" has 3
  // characters and is reported.
  for (const [place, { heading, depth, body }] of sections.entries()) {
    if ((sections[place + 1]?.depth ?? 0) <= depth && visibleText(body.join('\n')).length < MIN_SECTION_CHARS)
      errors.push(`Orphaned or nearly empty proposal section: ${heading}`);
  }

  const presented = [...required, ...additional];
  const markdown = [preamble.join('\n').trim(), ...presented.flatMap((section) => write(section))]
    .filter(Boolean)
    .join('\n\n')
    .replaceAll(/\n{3,}/g, '\n\n');
  if (/^={3}|={3}$/m.test(markdown))
    errors.push('Raw compiler heading markers remain in the presented proposal');
  // The underscore is optional because `visibleText` has removed it from cleaned headings, where
  // "pdf_page" has become "pdfpage".
  if (/^#{1,6} .*(?:pdf_?page|html_?section|text_?segment)/im.test(markdown))
    errors.push('A proposal heading still contains an inline citation locator');
  const { pages, lastPageFill, finalBlockChars } = await paginationEstimate(markdown);
  // With 50 estimated lines the second page holds 2 of 48, which is reported as 4% full. Up to 5
  // lines fall below the limit. A long final block lifts the objection.
  if (pages > 1 && lastPageFill < 0.12 && finalBlockChars < 240)
    errors.push(`${NEARLY_BLANK} (${Math.round(lastPageFill * 100)}% full)`);

  const headings = presented.map(({ heading }) => heading);
  return { markdown, warnings, errors, headings, estimatedPages: pages, estimatedLastPageFill: lastPageFill };
}

const sum = (numbers: number[]): number => numbers.reduce((all, number) => all + number, 0);

/**
 * Rough heights, with space around a block included. A paragraph of 200 visible characters counts
 * ceil(200 / 92) + 1 = 4 lines, and a list of three short items also 4. Kinds not named here count
 * as 0.
 */
function tokenLines(block: MarkedToken): number {
  if (block.type === 'heading') return 3;
  if (block.type === 'paragraph') return Math.max(2, Math.ceil(visibleText(block.text).length / 92) + 1);
  if (block.type === 'list')
    return 1 + sum(block.items.map(({ text }) => Math.max(1, Math.ceil(visibleText(text).length / 82))));
  if (block.type === 'table') return block.rows.length + 3;
  if (block.type === 'code') return block.text.split('\n').length + 1;
  return block.type === 'blockquote' ? sum((block.tokens as MarkedToken[]).map(tokenLines)) : 0;
}

async function paginationEstimate(markdown: string) {
  const { Lexer } = await import('marked');
  const blocks = Lexer.lex(markdown, { gfm: true }) as MarkedToken[];
  const lines = Math.max(1, sum(blocks.map(tokenLines)));
  // A remainder of 0 means a full last page: 96 lines give 2 pages and a fill of 1, not 0. Empty
  // Markdown counts as one line, so there is at least one page.
  return {
    pages: Math.ceil(lines / LINES_PER_PAGE),
    lastPageFill: (lines % LINES_PER_PAGE || LINES_PER_PAGE) / LINES_PER_PAGE,
    finalBlockChars: visibleText(blocks.findLast(({ type }) => type !== 'space')?.raw ?? '').length,
  };
}
