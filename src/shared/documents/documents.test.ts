/*
 * Pins the exact strings and errors that stored block documents turn into: recognition, parsing,
 * plain text, the outline for agents and markdown. The three builders below make the fixtures,
 * from inline items through blocks to a whole document, and most tests pass the result to one
 * exported function and compare its full output. Nothing is shared between tests but these
 * builders and one table, and no test changes them.
 */
import { expect, test } from 'vitest';
import {
  type Block,
  blockSelfText,
  DocumentSchema,
  documentToAddressableOutline,
  documentToMarkdownLossy,
  documentToPlainText,
  numberedTextOf,
  type InlineItem,
  inlineContentToMarkdown,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from './index.ts';

const text = (value: string, ...styles: string[]): InlineItem => ({
  type: 'text',
  text: value,
  styles: Object.fromEntries(styles.map((style) => [style, true])),
});

/**
 * A string becomes a single unstyled text item; other content, undefined included, is passed on as
 * it is. The id comes from the type, so two blocks of one type share an id, as both paragraphs in
 * the outline test do.
 */
const block = (
  type: string,
  content?: string | Block['content'],
  props: Record<string, unknown> = {},
  children: Block[] = [],
): Block => ({
  id: `${type}-id`,
  type,
  props,
  content: typeof content === 'string' ? [text(content)] : content,
  children,
});

/**
 * Parsed and not just typed, so a fixture that breaks the schema throws here and not in a later
 * comparison.
 */
const doc = (...blocks: Block[]) => DocumentSchema.parse({ schemaVersion: 1, warnings: [], blocks });

// Only version 1 with an array of blocks passes. The refused ones fail at different steps: not a
// string, not JSON, JSON but no object, another version, blocks that are no array.
test.each([
  ['{"schemaVersion":1,"blocks":[]}', true],
  ['', false],
  ['# Notes', false],
  ['[]', false],
  ['null', false],
  ['{"schemaVersion":2,"blocks":[]}', false],
  ['{"schemaVersion":1,"blocks":{}}', false],
  [undefined, false],
])('recognises a stored document: %s', (value, expected) => {
  expect(isBlockNoteDocumentJson(value)).toBe(expected);
});

test('a stored document keeps what only the editor knows', () => {
  const stored = {
    schemaVersion: 1,
    warnings: [],
    blocks: [
      {
        id: 't',
        type: 'table',
        props: { textColor: 'default' },
        content: {
          type: 'tableContent',
          columnWidths: [120, null],
          rows: [{ cells: [{ type: 'tableCell', props: { colspan: 2 }, content: [text('a')] }] }],
        },
        children: [],
      },
      { id: 'm', type: 'mermaid', props: {}, children: [] },
    ],
  };
  // Written out and read again before comparing, so that what counts is the stored form: the null
  // column width, the cell's colspan and the block without content must all survive.
  expect(JSON.parse(JSON.stringify(parseDocumentJson(JSON.stringify(stored))))).toEqual(stored);
});

test('a text that is no document is refused with the place of the fault', () => {
  // Text that is no JSON fails in JSON.parse, before the schema is asked, so the error is a plain
  // SyntaxError.
  expect(() => parseDocumentJson('# Notes')).toThrow(SyntaxError);
  const badItem = { id: 'a', type: 'paragraph', content: [{ type: 'text' }] };
  // The s flag lets the dots run across line breaks, since the message may name the place on a
  // later line than the fault.
  expect(() => parseDocumentJson(JSON.stringify({ schemaVersion: 1, blocks: [badItem] }))).toThrow(
    /not a stored document.*blocks\[0\]\.content/s,
  );
});

test('the text for agents counts as the editor does, also on from an earlier list', () => {
  // Tiles is a list of its own and starts at 1, while Gutters follows Roof among its neighbours
  // and goes on from 3 to 4.
  const nested = block('numberedListItem', 'Roof', { start: 3 }, [block('numberedListItem', 'Tiles')]);
  const document = doc(nested, block('numberedListItem', 'Gutters'), block('bulletListItem', 'Ladder'));
  expect(numberedTextOf(JSON.stringify(document), 'blocknote')).toBe('3. Roof\n1. Tiles\n4. Gutters\nLadder');
});

test('plain text skips empty blocks, the outline names every block', () => {
  const nested = block('bulletListItem', 'Parent', {}, [block('paragraph', 'one  \n  two')]);
  const document = doc(block('paragraph', ''), block('heading', 'Title'), nested, block('divider'));
  expect(documentToPlainText(document)).toBe('Title\nParent\none  \n  two');
  // The outline keeps one line for each block: a line break inside a text becomes a sign, without
  // the blanks around it, and a child is set in by two blanks.
  expect(documentToAddressableOutline(document)).toBe(
    [
      '[paragraph-id] paragraph: ',
      '[heading-id] heading level=1: Title',
      '[bulletListItem-id] bulletListItem: Parent',
      '  [paragraph-id] paragraph: one ⏎ two',
      '[divider-id] divider: ',
    ].join('\n'),
  );
});

/**
 * Cells come in both stored forms, a bare list of items and an object with content. The second row
 * is one cell short and is written so, without filling.
 */
const table = {
  rows: [{ cells: [[text('a|b')], { content: [text('c', 'bold')] }] }, { cells: [[text('1\n2')]] }],
};

// Levels are held between 1 and 6, so 9 gives six signs. A paragraph gets no indent but hands the
// list depth on: B under item A starts at the margin, and C under B still stands one step in. Code
// with a fence of three backticks gets an outer one of four.
test.each<[string, Block, string]>([
  ['a heading without a level', block('heading', 'T'), '# T'],
  ['a heading beyond the deepest level', block('heading', 'T', { level: 9 }), '###### T'],
  [
    'a ticked item under a bullet',
    block('bulletListItem', 'A', {}, [block('checkListItem', 'B', { checked: true })]),
    '- A\n  - [x] B',
  ],
  [
    'a paragraph under a list item, and a list under a paragraph',
    block('numberedListItem', 'A', {}, [block('paragraph', 'B', {}, [block('toggleListItem', 'C')])]),
    '1. A\nB\n  - C',
  ],
  [
    'code that holds a fence',
    block('codeBlock', '```\nx\n```', { language: 'md' }),
    '````md\n```\nx\n```\n````',
  ],
  [
    'a video without a name',
    block('video', undefined, { url: 'https://a.test/v' }),
    '[video](https://a.test/v)',
  ],
  ['an image', block('image', undefined, { url: 'u', caption: 'c' }), '![c](u)'],
  ['a table', block('table', table), '| a\\|b | **c** |\n| --- | --- |\n| 1 2 |'],
  ['an unknown kind with text', block('aside', 'Text'), 'Text'],
])('markdown of %s', (_name, given, expected) => {
  expect(documentToMarkdownLossy(doc(given))).toBe(expected);
});

// A claim and a table without content give null, which adds no line; an empty string would leave a
// blank one between the paragraph and the quotation.
test('blocks without markdown of their own leave no line', () => {
  const claim = block('sourcedClaimBlock', undefined, { id: 'c', render: 'block' });
  expect(
    documentToMarkdownLossy(doc(block('paragraph', 'a'), claim, block('table'), block('quote', 'b'))),
  ).toBe('a\n> b');
});

// Blanks at a run's edge must end up outside its marks, or markdown would not read them as marks.
// The claim writes nothing, yet the blank before it is held until the next text.
test.each<[string, InlineItem[], string]>([
  ['marks that go on', [text('all ', 'bold'), text('of it', 'bold', 'italic')], '**all *of it***'],
  ['marks that end inside others', [text('a', 'bold', 'italic'), text(' b', 'italic')], '***a** b*'],
  ['white space at the edge', [text('a'), text(' b ', 'strike'), text('c')], 'a ~~b~~ c'],
  ['code with a backtick', [text('a`b', 'code')], '``a`b``'],
  [
    'a link',
    [
      {
        type: 'link',
        href: 'https://a.test/x (1)',
        content: [{ type: 'text', text: 'x', styles: { bold: true } }],
      },
    ],
    '[**x**](<https://a.test/x (1)>)',
  ],
  ['a claim', [text('up '), { type: 'sourcedClaimInline', props: { id: 'c' } }, text('now')], 'up now'],
])('inline markdown of %s', (_name, content, expected) => {
  expect(inlineContentToMarkdown(content)).toBe(expected);
});

test('the text of a block is that of its inline items in a row', () => {
  const link: InlineItem = { type: 'link', href: 'u', content: [{ type: 'text', text: 'here', styles: {} }] };
  expect(blockSelfText(block('paragraph', [text('see ', 'bold'), link, text('.')]))).toBe('see here.');
  // The same table as in the markdown test, but the bold of "c" is gone; bars are still escaped
  // and the line break is still a blank.
  expect(blockSelfText(block('table', table))).toBe('| a\\|b | c |\n| --- | --- |\n| 1 2 |');
  // A table with only blank cells counts as no text, so not even its bars are written.
  expect(blockSelfText(block('table', { rows: [{ cells: [[], [text(' ')]] }] }))).toBe('');
});
