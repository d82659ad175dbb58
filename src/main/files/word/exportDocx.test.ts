/*
 * Checks the Word export by what stands in the finished file. Most tests export a short markdown
 * text and read the XML parts of the result with regular expressions. Others read the document
 * back through extractDocx, or let LibreOffice print it and compare the pages. The warnings are
 * compared as whole lists, so an unexpected one fails too.
 */
import { expect, test } from 'vitest';
import { convertWithLibreOffice, printedText, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { normalizeArtifactContent } from '../artifactContent.ts';
import { partOf, WIDE_PNG } from '../office/office.fixture.ts';
import { extractDocx } from '../reading/extractDocx.ts';
import { exportBlockNoteToDocx, exportMarkdownToDocx } from './exportDocx.ts';

/**
 * Takes an empty "<w:p/>" as well, so that blank paragraphs count in the expected lists.
 */
async function paragraphsOf(markdown: string, title = '', proposalLayout = false): Promise<string[]> {
  const { buffer } = await exportMarkdownToDocx(markdown, title, { proposalLayout });
  return partOf(buffer, 'word/document.xml').match(/<w:p\/>|<w:p>.*?<\/w:p>/gs) ?? [];
}
/**
 * Only the tags go. Entities stay escaped, which is why "R&amp;D" is expected below.
 */
const textOf = (xml: string) => xml.replace(/<[^>]*>/g, '');

// The title "Offer" comes first unless the text opens with a heading of the first level, and an
// empty text still gives one paragraph after it. Characters that XML forbids vanish from "Two".
test.each([
  ['', ['Offer', ' ']],
  ['\n\n# Own title\nText', ['Own title', 'Text']],
  ['## Scope', ['Offer', 'Scope']],
  ['One\nline\n\nTwo\u0000\u000B\uD800', ['Offer', 'One line', '', 'Two']],
  ['[**our** site](https://a.example) ~~old~~ R&amp;D \\*', ['Offer', 'our site old R&amp;D *']],
  ['- [x] paid\n- [ ] sent\n-', ['Offer', '☑ paid', '☐ sent', '']],
  ['```\na\n\n b\n```', ['Offer', 'a', ' ', ' b']],
])('writes %j as the paragraphs %j', async (markdown, texts) => {
  expect((await paragraphsOf(markdown, 'Offer')).map(textOf)).toEqual(texts);
});

test('what hangs under a clause is set in', async () => {
  const paragraph = (text: string, children: object[] = []) => ({
    id: text,
    type: 'paragraph',
    props: {},
    content: [{ type: 'text', text, styles: {} }],
    children,
  });
  // "(a)" is a child of "1.1" and "(i)" a child of "(a)", so the depths are 1 and 2.
  const blocks = [paragraph('1.1 Fee', [paragraph('(a) monthly', [paragraph('(i) net')])]), paragraph('1.2')];
  const { buffer } = await exportBlockNoteToDocx(JSON.stringify({ schemaVersion: 1, blocks }), '');
  const written = partOf(buffer, 'word/document.xml').match(/<w:p>.*?<\/w:p>/gs) ?? [];
  // Pairs each text with its left indent and skips empty paragraphs. A depth adds 720 twentieths
  // of a point, which is half an inch, so depth 2 stands at 1440.
  expect(
    written.flatMap((xml) => (textOf(xml) ? [[textOf(xml), /w:left="(\d+)"/.exec(xml)?.[1]]] : [])),
  ).toEqual([
    ['1.1 Fee', undefined],
    ['(a) monthly', '720'],
    ['(i) net', '1440'],
    ['1.2', undefined],
  ]);
});

test('struck text is struck', async () => {
  // The last paragraph is the one looked at, whatever may come before it.
  expect((await paragraphsOf('was ~~2,600~~')).at(-1)).toMatch(/was .*<w:strike\/>.*2,600/);
});

// Each text holds a single thing that cannot be exported, and must give exactly one warning. The
// two broken pictures show that the alternative text is named, or "unknown" without one.
test.each([
  ['<div>raw</div>', 'Unsupported block token: html'],
  ['![logo](https://a.example/logo.png)', 'Skipped non-data-URI image: logo'],
  ['![](data:image/png;base64,AAAA)', 'Failed to embed image: unknown'],
  ['![cut](data:image/jpeg;base64,/9j/4AAQSkZJRg==)', 'Failed to embed image: cut'],
  ['[here]()', 'Skipped hyperlink with empty href after sanitization'],
  ['[here](file://stranger.example/share)', 'Skipped hyperlink: file://stranger.example/share'],
  ['- item\n\n  | a |\n  | - |\n  | 1 |', 'Skipped table inside a list item'],
])('says what it leaves out of %j', async (markdown, warning) => {
  expect((await exportMarkdownToDocx(markdown, '')).warnings).toEqual([warning]);
});

const TALL_JPEG = Buffer.from('ffd8ffe000040000ffc4000400ffffc000110802580064', 'hex').toString('base64');

// One picture is held by the limit of the width, 400, and the other by that of the height, 300.
test.each([
  { data: WIDE_PNG, pixels: [400, 100], ending: '.png' },
  { data: TALL_JPEG, pixels: [50, 300], ending: '.jpg' },
])('keeps the proportions and the kind of a $ending picture', async ({ data, pixels, ending }) => {
  // Both are labelled as PNG, so the ".jpg" ending can only come from the bytes.
  const { buffer } = await exportMarkdownToDocx(`![](data:image/png;base64,${data})`, '');
  const extent = /<wp:extent cx="(\d+)" cy="(\d+)"/.exec(partOf(buffer, 'word/document.xml'))!;
  // Word measures pictures in EMU, 9525 to a pixel at 96 dpi: 400 pixels are 3,810,000.
  expect(extent.slice(1).map((emus) => Number(emus) / 9525)).toEqual(pixels);
  expect(partOf(buffer, 'word/_rels/document.xml.rels')).toContain(`${ending}"`);
});

test('lets a line grow to the height of its picture', async () => {
  // One ordinary and one evidence paragraph, since each sets its spacing in its own place.
  const { buffer } = await exportMarkdownToDocx('Text\n\nEvidence: a', '', { proposalLayout: true });
  const xml = partOf(buffer, 'word/styles.xml') + partOf(buffer, 'word/document.xml');
  expect(xml).toContain('w:line="276"');
  // With the rule "auto", 276 means 1.15 times a single line of 240, and the line can grow. As an
  // exact height it would cut a picture off.
  expect(xml).not.toMatch(/w:line="276"(?! w:lineRule="auto")/);
});

test('sets an evidence line small and with what follows, in a proposal only', async () => {
  const markdown = '*Evidence:* page 4\n\nWe deliver.';
  const [evidence, ...others] = await paragraphsOf(markdown, '', true);
  // Sizes are written in half points, so 18 is the 9 pt of an evidence line.
  expect(evidence).toMatch(/<w:keepNext\/>.*"555555".*<w:sz w:val="18"/);
  // A single further paragraph shows that the blank line left no empty one in the proposal layout.
  expect(others.map(textOf)).toEqual(['We deliver.']);
  expect((await paragraphsOf(markdown))[0]).not.toMatch(/keepNext|555555/);
});

test('keeps the paragraphs, tables and inner lists of a stored document apart', async () => {
  const markdown = 'One\n\nTwo\n\n* * *\n\n1. a\n   1. b\n2. c\n\nThree\n\n| h |\n| - |\n| 1 |\n\nFour';
  const { buffer } = await exportBlockNoteToDocx(normalizeArtifactContent(markdown), 'Plan');
  // The blanks after an item's number are reduced to one, so the comparison does not hang on their
  // count. The "* * *" line is not expected back.
  expect((await extractDocx(buffer)).content.replace(/\.  +/g, '. ')).toBe(
    '# Plan\n\nOne\n\nTwo\n\n1. a\n    1. b\n2. c\n\nThree\n\n| **h** |\n| --- |\n| 1 |\n\nFour',
  );
  // A string that is not JSON is exported all the same, and comes back with the same text.
  const asMarkdown = await exportBlockNoteToDocx('Not **JSON**', '');
  expect((await extractDocx(asMarkdown.buffer)).content).toBe('Not **JSON**');
});

test('sets the amounts of an offer under each other, and gives its texts the room', async () => {
  // The prices differ in form on purpose: a currency sign before or after, brackets, a blank
  // between the thousands, and bold. The dates must not pass for amounts.
  const markdown = [
    '| Item | Date | Price |\n| - | - | - |',
    '| Twelve reflective street signs with posts and brackets | 02.01.2027 | $4,800.00 |',
    '| Discount | – | (200.00) |',
    '| **Total** | | **4 600 €** |',
  ].join('\n');
  const xml = partOf((await exportMarkdownToDocx(markdown, '')).buffer, 'word/document.xml');
  const rows = xml.match(/<w:tr>.*?<\/w:tr>/gs) ?? [];
  const sides = rows.map((row) => Array.from(row.matchAll(/<w:jc w:val="(\w+)"/g), ([, side]) => side));
  // Four rows, the header among them: the side is chosen for a whole column, so "Price" stands
  // right as well.
  expect(sides).toEqual(Array(4).fill(['left', 'left', 'right']));
  expect(rows.every((row) => row.includes('<w:cantSplit/>'))).toBe(true);
  // A missing column counts as 0 and fails the checks below.
  const [item = 0, date = 0, price = 0] = Array.from(xml.matchAll(/<w:gridCol w:w="(\d+)"/g), ([, width]) =>
    Number(width),
  );
  // When the widths add up to 9000, this asks for more than 5400 for the item column.
  expect(item).toBeGreaterThan(1.5 * (date + price));
  expect(Math.min(date, price)).toBeGreaterThan(1200);
});

testWithLibreOffice('LibreOffice prints a proposal with its numbers, header rows and pages', async () => {
  // Seventy rows are enough to carry the table on to a second page.
  const rows = Array.from({ length: 70 }, (_, i) => `| Chair ${i} | ${i} € |`).join('\n');
  // The numbers are the point here: "with care" must not take one, "4. Sand" goes on after a
  // paragraph between, and the list under "Again" starts at 1.
  const markdown = [
    '1. Measure\n   - twice\n2. Cut\n\n   with care\n3. Glue',
    'Meanwhile',
    '4. Sand',
    '## Again',
    '1. Paint\n   1. Prime\n2. Dry',
    `> Größe & <Co\n\n![plan](data:image/png;base64,${WIDE_PNG})`,
    `| Item | Price |\n| - | - |\n${rows}`,
  ].join('\n\n');
  const { buffer, warnings } = await exportMarkdownToDocx(markdown, 'Offer', { proposalLayout: true });
  expect(warnings).toEqual([]);
  const [pdf] = await convertWithLibreOffice({ 'offer.docx': buffer }, 'pdf');
  // A form feed parts the pages, and runs of white space shrink to one blank, so line breaks in
  // print do not matter.
  const pages = (await printedText(pdf!)).split('\f').map((page) => page.replace(/\s+/g, ' ').trim());
  // The bullet may be any sign, hence \S. The picture prints no text and so leaves no trace
  // between "Co" and "Item".
  expect(pages[0]).toMatch(
    /^Offer 1\. Measure \S twice 2\. Cut with care 3\. Glue Meanwhile 4\. Sand Again 1\. Paint 1\. Prime 2\. Dry Größe & <Co Item Price Chair 0 .* Page 1$/,
  );
  // The second page opens with the names of the columns, which shows that the header row is
  // repeated.
  expect(pages[1]).toMatch(/^Item Price Chair .* Page 2$/);
});
