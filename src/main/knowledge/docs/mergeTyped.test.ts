/*
 * Checks how two edits of one starting text are joined. Each case gives the owner's text and the
 * one stored meanwhile, and names the blocks expected afterwards, in order. Both edits go in as
 * document JSON made from markdown, the owner's with editor defaults and an empty last block
 * added, while the starting text stays plain markdown.
 */
import { expect, test } from 'vitest';
import { markdownToDocument } from '#main/lib/index.ts';
import { type Block, markdownOf } from '#shared/documents/index.ts';
import { mergeTyped } from './mergeTyped.ts';

const LINES = 'Prices\n\nHours\n\nTerms';
const EMPTY_LINE: Block = { id: 'last', type: 'paragraph', props: {}, content: [], children: [] };

/** As the editor spells it: with its defaults, and with an empty last line. */
function typed(markdown: string): string {
  const document = markdownToDocument(markdown);
  const blocks = document.blocks.map((block) => ({
    ...block,
    props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left', ...block.props },
  }));
  return JSON.stringify({ ...document, blocks: [...blocks, EMPTY_LINE] });
}

// Columns: the case, the owner's text, the stored text, the joined blocks. In "the whole text",
// Prices and Hours go because the other side replaced all three blocks, but the owner's changed
// Terms survives beside "All new".
test.each([
  [
    'another block',
    'Prices: 40\n\nHours\n\nTerms',
    'Prices\n\nHours\n\nTerms: 30 days',
    'Prices: 40|Hours|Terms: 30 days|',
  ],
  [
    'the same block',
    'Prices: 40\n\nHours\n\nTerms',
    'Prices: 45\n\nHours\n\nTerms',
    'Prices: 40|Prices: 45|Hours|Terms|',
  ],
  ['new blocks at the end', `${LINES}\n\nMine`, `${LINES}\n\nTheirs`, 'Prices|Hours|Terms|Mine|Theirs|'],
  [
    'a block that they removed',
    'Prices\n\nHours: 9 to 5\n\nTerms',
    'Prices\n\nTerms',
    'Prices|Hours: 9 to 5|Terms|',
  ],
  [
    'a block that I removed',
    'Prices\n\nTerms',
    'Prices\n\nHours: 9 to 5\n\nTerms',
    'Prices|Hours: 9 to 5|Terms|',
  ],
  ['the whole text', `${LINES}, mine`, 'All new', 'Terms, mine|All new|'],
  ['the same change', `${LINES}\n\nBoth`, `${LINES}\n\nBoth`, 'Prices|Hours|Terms|Both|'],
])('what is typed and what is stored meanwhile both stay: %s', (_, mine, theirs, expected) => {
  const { blocks } = mergeTyped(LINES, typed(mine), JSON.stringify(markdownToDocument(theirs)))!;
  const texts = blocks.map((block) =>
    markdownOf(JSON.stringify({ schemaVersion: 1, warnings: [], blocks: [block] }), 'blocknote'),
  );
  // Each expectation ends in "|" because the editor's empty last block is kept and adds an empty
  // text.
  expect(texts.join('|')).toBe(expected);
  expect(new Set(blocks.map(({ id }) => id)).size).toBe(blocks.length);
});

test('another spelling of the same text is no change', () => {
  expect(
    mergeTyped(LINES, typed(`${LINES}, mine`), JSON.stringify(markdownToDocument(LINES))),
  ).toBeUndefined();
});
