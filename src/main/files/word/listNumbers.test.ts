/*
 * Builds small Word files from hand-written numbering XML and checks that list numbers come out as
 * Word would show them. A case lists its paragraphs as text, list and level, and `contract` packs
 * them with shared numbering and styles. The file is then read as editor blocks and as markdown,
 * and the blocks are exported to Word and read once more, so one table of expected lines covers
 * reading and writing. A last test does the same for numbers inside table cells, in markdown
 * alone.
 */
import { expect, test } from 'vitest';
import { type Block, documentToPlainText, markdownOf } from '#shared/documents/index.ts';
import { listNumbers } from '#shared/documents/listNumbers.ts';
import { wordFile } from '../office/office.fixture.ts';
import { extractDocx } from '../reading/extractDocx.ts';
import { exportBlockNoteToDocx } from './exportDocx.ts';
import { readWordBlocks } from './readWordBlocks.ts';

/**
 * `more` goes in before the level's text. The second definition needs that place for its heading
 * style and its `isLgl` mark.
 */
const level = (at: number, format: string, text: string, more = '') =>
  `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;
const definition = (id: number, ...levels: string[]) =>
  `<w:abstractNum w:abstractNumId="${id}">${levels.join('')}</w:abstractNum>`;
/**
 * Lists that name the same definition share its counter, unless `more` holds a restart.
 */
const list = (id: number, definitionId: number, more = '') =>
  `<w:num w:numId="${id}"><w:abstractNumId w:val="${definitionId}"/>${more}</w:num>`;
const restart = (at: number, start: number) =>
  `<w:lvlOverride w:ilvl="${at}"><w:startOverride w:val="${start}"/></w:lvlOverride>`;

const SCHEMA = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
/**
 * Six lists over three definitions. Lists 1, 2, 3 and 5 share the first, where 3 restarts at 1 and
 * 5 at 27. List 4 numbers headings; its `isLgl` turns the heading's roman number into a decimal
 * one below it, so "Article I" is followed by "1.1". List 6 has steps under bullets.
 */
const NUMBERING = `<w:numbering ${SCHEMA}>
  ${definition(0, level(0, 'decimal', '%1.'), level(1, 'lowerLetter', '(%2)'), level(2, 'lowerRoman', '%3.'))}
  ${definition(1, level(0, 'upperRoman', 'Article %1', '<w:pStyle w:val="Heading1"/>'), level(1, 'decimal', '%1.%2', '<w:isLgl/>'))}
  ${definition(2, level(0, 'bullet', '•'), level(1, 'decimal', '%2.'))}
  ${list(1, 0)}${list(2, 0)}${list(3, 0, restart(0, 1))}${list(4, 1)}${list(5, 0, restart(0, 27))}${list(6, 2)}
</w:numbering>`;
/**
 * The heading's list stands only here, so a reader that looks at the paragraph's own properties
 * alone would miss "Article I".
 */
const STYLES = `<w:styles ${SCHEMA}><w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/>
  <w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style></w:styles>`;

/**
 * A text that begins with # is a heading, `at` counts levels from 0, and without a list the
 * paragraph is plain.
 */
type Paragraph = [text: string, listId?: number, at?: number];

function paragraph([text, listId, at = 0]: Paragraph): string {
  const numbering = listId
    ? `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${listId}"/></w:numPr>`
    : text.startsWith('#')
      ? '<w:pStyle w:val="Heading1"/>'
      : '';
  return `<w:p><w:pPr>${numbering}</w:pPr><w:r><w:t>${text.replace('#', '')}</w:t></w:r></w:p>`;
}

const contract = (paragraphs: Paragraph[]) =>
  wordFile(paragraphs.map(paragraph).join(''), {
    'word/numbering.xml': NUMBERING,
    'word/styles.xml': STYLES,
    'word/_rels/document.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${['numbering', 'styles'].map((part) => `<Relationship Id="${part}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${part}" Target="${part}.xml"/>`).join('')}</Relationships>`,
  });

/** Each paragraph as the editor shows it. */
function shown(blocks: Block[]): string[] {
  const numbers = listNumbers(blocks);
  return blocks.flatMap((block, index) => {
    // The children are emptied here because the recursion below adds them as lines of their own.
    const text = documentToPlainText({
      schemaVersion: 1,
      warnings: [],
      blocks: [{ ...block, children: [] }],
    });
    // Numbers such as "(a)" or "Article I" get no mark here: they are expected within the block's
    // text.
    const mark = numbers[index] ? `${numbers[index]}. ` : block.type === 'bulletListItem' ? '- ' : '';
    return [mark + text, ...shown(block.children)];
  });
}

// In the first case c belongs to list 2 but counts on to 3, as it shares list 1's counter. List 3
// restarts at d, reaches 3 at f, and g in list 1 then shows 4.
test.each<[string, Paragraph[], string[]]>([
  [
    'a list that goes on after a paragraph, also as another list of its kind, and one that begins anew',
    [['a', 1], ['b', 1], ['Text'], ['c', 2], ['Text'], ['d', 3], ['e', 3], ['Text'], ['f', 3], ['g', 1]],
    ['1. a', '2. b', 'Text', '3. c', 'Text', '1. d', '2. e', 'Text', '3. f', '4. g'],
  ],
  [
    'a list that begins anew right after another',
    [
      ['a', 1],
      ['b', 1],
      ['c', 3],
      ['d', 3],
    ],
    ['1. a', '2. b', '1. c', '2. d'],
  ],
  [
    'clauses within clauses',
    [
      ['a', 1],
      ['b', 1, 1],
      ['c', 1, 1],
      ['d', 1, 2],
      ['e', 1],
      ['f', 1, 1],
      ['g', 5],
      ['h', 5, 1],
    ],
    ['1. a', '(a) b', '(b) c', 'i. d', '2. e', '(a) f', '27. g', '(a) h'],
  ],
  [
    'numbered headings, whose list stands in their style',
    [['#Scope'], ['a', 4, 1], ['b', 4, 1], ['#Price'], ['c', 4, 1], ['Text'], ['d', 4, 1]],
    ['Article I Scope', '1.1 a', '1.2 b', 'Article II Price', '2.1 c', 'Text', '2.2 d'],
  ],
  [
    'steps below bullets',
    [
      ['a', 6],
      ['b', 6, 1],
      ['c', 6, 1],
      ['d', 6],
      ['e', 6, 1],
    ],
    ['- a', '1. b', '2. c', '- d', '1. e'],
  ],
])('shows the numbers that Word shows: %s', async (_name, paragraphs, expected) => {
  const file = contract(paragraphs);
  const { document } = await readWordBlocks(file, '');
  expect(shown(document.blocks)).toEqual(expected);

  const { content } = await extractDocx(file);
  // Markdown's escapes and indentation are dropped, as only numbers and text are compared.
  const lines = (markdown: string) => markdown.replaceAll('\\', '').split(/\s*\n\s*/);
  // Applied to both sides, since the expected lines have a dash for bullets but no # for headings.
  const plain = (text: string) => text.replace(/^(?:#+|-) +/, '');
  expect(lines(content).map(plain)).toEqual(expected.map(plain));

  const json = JSON.stringify(document);
  expect(lines(markdownOf(json, 'blocknote')).map(plain)).toEqual(expected.map(plain));
  const exported = await readWordBlocks((await exportBlockNoteToDocx(json, '')).buffer, '');
  expect(shown(exported.document.blocks)).toEqual(expected);
});

test('the numbers in the cells of a table are read', async () => {
  const cell = (inner: string) => `<w:tc>${inner}</w:tc>`;
  // The first cell holds an empty numbered paragraph, so its number is the only thing to read, and
  // counting must go on from row to row.
  const row = (text: string) => `<w:tr>${cell(paragraph(['', 1]))}${cell(paragraph([text]))}</w:tr>`;
  const table = `<w:tbl>${row('Post')}${row('Panel')}</w:tbl>`;
  const { content } = await extractDocx(wordFile(table, { 'word/numbering.xml': NUMBERING }));
  expect(content).toBe('| 1. | Post |\n| --- | --- |\n| 2. | Panel |');
});
