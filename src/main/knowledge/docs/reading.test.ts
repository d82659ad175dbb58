/*
 * Follows documents from markdown through the reading model to what an agent receives. The first
 * tests check where sections begin and how long ones are cut, the next ones the ranking of
 * sections and the choice of an excerpt, and the last ones the answers to read requests. Exact
 * ids, offsets and sentences are expected, so a change to a limit or to a wording shows up here.
 */
import { expect, test } from 'vitest';
import { bestWindow, rankSections } from './rankSections.ts';
import { buildReadingModel, MAX_SECTION_CHARS } from './readingModel.ts';
import { type KnowledgeReadRequest, readKnowledgeDoc } from './readKnowledgeDoc.ts';
import { toStoredKnowledgeContent } from './storedContent.ts';

const modelOf = (content: string) => buildReadingModel({ content, format: 'markdown' });
/**
 * Six characters for each word, less the last space: filler(1500) has 1,499 characters and no line
 * break.
 */
const filler = (chars: number) => 'lorem '.repeat(chars / 6).trim();
const read = (content: string, request: Omit<KnowledgeReadRequest, 'entityType'> = {}) =>
  readKnowledgeDoc(
    { id: 'd', title: 'Handbook', content, contentFormat: 'markdown' },
    { entityType: 'guideline', ...request },
  );
const HOW = 'get_entity with entityType "guideline", id "d"';

test.each(['markdown', 'blocknote'])('sections break at the two highest heading levels (%s)', (format) => {
  // Three heading levels are in use, so the third, "Vinyl", becomes a subheading of Prices. The
  // "#" line inside the code fence must not open a section.
  const markdown =
    'Hello\n\n# Shop\n\nOpen daily\n\n## Prices\n\n### Vinyl\n\n```\n# no heading\n```\n\n## Staff';
  const content = format === 'markdown' ? markdown : toStoredKnowledgeContent(markdown);
  expect(buildReadingModel({ content, format }).sections).toMatchObject([
    { id: 's1', title: 'Opening', level: 0, lead: 'Hello' },
    { id: 's2', title: 'Shop', level: 1, lead: 'Open daily' },
    { id: 's3', title: 'Prices', level: 2, subheadings: ['Vinyl'] },
    { id: 's4', title: 'Staff', lead: '' },
  ]);
});

// In the first case section B starts at 4, so a cut may fall after 1,604 and up to 4,004. Both
// "### C" at 2,109 and the text at 3,015 qualify, and the heading wins although it comes earlier.
// In the last case the leading "x" puts each emoji at an odd position, so a cut at 4,000 would
// split one and has to move to 3,999.
test.each([
  [
    'at the last heading of the window',
    `# A\n## B\n${filler(2100)}\n### C\n${filler(900)}\n${filler(2400)}`,
    /^### C/,
  ],
  ['at the last unit', `# A\n${filler(2100)}\nearly\nlate ${filler(3000)}`, /^late/],
  ['between words when units start only early', `# A\nearly\nlong ${filler(6000)}`, /^lorem /],
  ['between characters', `x${'🙂'.repeat(3000)}`, /^🙂/u],
])('a long section is cut %s', (_, content, start) => {
  const { text, sections } = modelOf(content);
  const pieces = sections.map((section) => text.slice(section.start, section.end));
  // The pieces must add up to the whole text, which shows that no character is lost or repeated at
  // a cut.
  expect(pieces.join('')).toBe(text);
  expect(pieces.every((piece) => piece.length <= MAX_SECTION_CHARS)).toBe(true);
  expect(pieces.at(-1)).toMatch(start);
  expect(sections.at(-1)?.title).toMatch(/^(?:[AB] \(part 2 of 2\)|Part 2)$/);
});

test('a word counts up to three times and more in a title, in any of its forms; ties keep their order', () => {
  // The heading counts as text, so the third section has three hits like the first, and its title
  // then lifts it. The ten hits of the second count as three, which makes it tie with the first;
  // uncapped, it would come out on top.
  const model = modelOf(
    `# One\ndelivery delivery delivery\n# Two\n${'delivered '.repeat(10)}\n# Delivery\ndelivery, delivery\n# Four\nthe rest`,
  );
  expect(rankSections(model, 'what are the deliveries').map(({ section }) => section.id)).toEqual([
    's3',
    's1',
    's2',
  ]);
});

test('the best window is where different words meet', () => {
  const text = `refund refund refund ${filler(600)} the refund of a deposit ${filler(600)}`;
  expect(bestWindow(text, 'deposit refunds', 100)).toMatch(/^….*the refund of a deposit.*…$/);
  // Without a hit the excerpt is the start of the text, here its first 13 characters.
  expect(bestWindow(text, 'absent', 13)).toBe('refund refund');
});

test('an agent finds its way through a long document', () => {
  // Each of the first nine sections has 1,515 characters: 9 for the heading line, 6 for the word,
  // 1,499 of filler and a line break. "heron" stands in rules 8, 48, 88 and so on, ten in all, of
  // which three are shown and five more named.
  const long = Array.from(
    { length: 400 },
    (_, i) => `# Rule ${i + 1}\n${i % 40 === 7 ? 'heron' : 'other'} ${filler(1500)}`,
  ).join('\n');
  const opening = read(long);
  expect(opening.showing).toMatch(
    /^sections 1–2 of 400 only — this document is long \(606,\d{3} characters\)$/,
  );
  expect(opening.howToRead).toContain('(e.g. "s3")');
  expect(opening.outline).toMatch(/^s1 · Rule 1 · 1,515 chars\n[^]*to s400: find them with a query\.$/);

  // The query is ignored because a section is given too.
  expect(read(long, { section: 's2', query: 'heron' })).toMatchObject({
    previousSection: 's1 · Rule 1',
    showing: expect.stringContaining('section 2 of 400 (characters 1,515–3,030 of'),
    howToRead: `Next: ${HOW} and section "s3".`,
  });
  // The outline in the error keeps to 3,000 characters; the rest is room for the sentence before
  // it.
  expect(read(long, { section: 's401' }).error?.length).toBeLessThan(3100);
  const found = read(long, { query: 'herons' });
  expect(found.matches?.map(({ section }) => section)).toEqual([
    's8 · Rule 8',
    's48 · Rule 48',
    's88 · Rule 88',
  ]);
  expect(found.otherMatchingSections).toHaveLength(5);
  expect(read(long, { offset: 1000, limit: 1e9 }).howToRead).toBe(`Continue: ${HOW} and offset 13000.`);
});

// An empty document has no sections, so even "s1" is unknown there. An offset behind the end gives
// an empty page, and a blank query reads the document as if there were none.
test.each([
  ['', {}, { content: '' }],
  ['', { section: 's1' }, { error: 'Section "s1" not found in "Handbook". Its sections are:\n' }],
  ['', { query: 'x' }, { matches: [] }],
  ['', { offset: 0 }, { showing: 'characters 0–0 of 0', howToRead: 'End of document.' }],
  ['abc', { offset: -4, limit: 0 }, { content: 'a' }],
  ['abc', { offset: 9, query: 'abc' }, { content: '', howToRead: 'End of document.' }],
  ['abc', { query: ' ' }, { content: 'abc' }],
])('%j read with %j', (content, request, answer) => {
  expect(read(content, request)).toMatchObject(answer);
});
