/*
 * Runs lists of edit operations against small documents and compares the outcome as text. Most
 * cases go through the `edit` helper, which also asserts that the input document was not changed,
 * and `shape`, which turns the block tree into one string. The tables cover operations that work,
 * operations that are refused while the next one still runs, and results that void the whole list.
 * The last group looks at the inline runs themselves, where styles, links and claims must survive
 * an edit.
 */
import { describe, expect, test } from 'vitest';
import {
  type Block,
  type BlockDocument,
  blockSelfText,
  DocumentSchema,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import { applyEditDocumentOperations, describeOperations } from './blockOperations.ts';
import { editBlocks } from './editBlocks.ts';

/**
 * A plain stretch of text in the stored form, without styles unless they are given.
 */
const run = (text: string, styles = {}) => ({ type: 'text', text, styles });
/**
 * A string becomes a single run; a list is taken as the inline content itself. Further arguments
 * become nested blocks.
 */
const block = (id: string, content: string | object[], ...children: object[]) => ({
  id,
  type: 'paragraph',
  content: typeof content === 'string' ? [run(content)] : content,
  children,
});
/**
 * Goes through the schema, so a badly written fixture throws here and not inside the code under
 * test.
 */
const documentOf = (...blocks: object[]): BlockDocument => DocumentSchema.parse({ schemaVersion: 1, blocks });
/**
 * A block as an operation may bring it: no id, and the content as a bare string.
 */
const fresh = (content: string) => ({ type: 'paragraph', content });

/** The texts in their order, children in brackets. */
const shape = (blocks: Block[]): string =>
  blocks
    .map((one) => blockSelfText(one) + (one.children.length > 0 ? `[${shape(one.children)}]` : ''))
    .join('|');

/**
 * Block c is nested in b to exercise the tree. The two spaces in "Three  figs" are deliberate: a
 * passage quoted with one space must still match.
 */
const DOC = documentOf(
  block('a', 'One apple'),
  block('b', 'Two pears', block('c', 'Ripe')),
  block('d', 'Three  figs'),
);

function edit(doc: BlockDocument, ...operations: unknown[]) {
  const before = structuredClone(doc);
  const result = editBlocks(doc, operations);
  // Callers keep using the same document, DOC above all, so an edit that wrote into it would spoil
  // the cases that follow.
  expect(doc).toEqual(before);
  return { ...result, blocks: parseDocumentJson(result.newContent).blocks };
}

// Some outcomes worth knowing: replacing d and a puts the new blocks where d stood; deleting the
// text of b leaves its child "Ripe" in its place; and a blank line in the new text splits it, so
// "or" ends the first block and "four" begins the next.
test.each<[object, string]>([
  [{ op: 'update_block', id: 'c', block: { content: 'New' } }, 'One apple|Two pears[New]|Three  figs'],
  [
    { op: 'insert_blocks', placement: 'after', blocks: [fresh('X')] },
    'X|One apple|Two pears[Ripe]|Three  figs',
  ],
  [
    { op: 'insert_blocks', referenceId: 'c', blocks: [fresh('X')] },
    'One apple|Two pears[Ripe|X]|Three  figs',
  ],
  [{ op: 'remove_blocks', ids: ['b', 'c', 'x'] }, 'One apple|Three  figs'],
  [{ op: 'replace_blocks', ids: ['d', 'a'], blocks: [fresh('X'), fresh('Y')] }, 'Two pears[Ripe]|X|Y'],
  [{ op: 'replace_blocks', ids: ['c', 'b', 'c'], blocks: [fresh('X')] }, 'One apple|X|Three  figs'],
  [{ op: 'move_block', id: 'a', referenceId: 'd' }, 'Two pears[Ripe]|Three  figs|One apple'],
  [
    { op: 'move_block', id: 'a', referenceId: 'd', placement: 'before' },
    'Two pears[Ripe]|One apple|Three  figs',
  ],
  [{ op: 'replace', find: 'Three figs', content: 'No figs' }, 'One apple|Two pears[Ripe]|No figs'],
  [{ op: 'replace', find: '## Two  **pears**', content: 'Plums' }, 'One apple|Plums[Ripe]|Three  figs'],
  [{ op: 'replace', find: 'One apple', content: '' }, '|Two pears[Ripe]|Three  figs'],
  [{ op: 'delete', find: 'Two pears' }, 'One apple|Ripe|Three  figs'],
  [{ op: 'replace', find: 'apple Two', content: 'or\n\nfour' }, 'One or|four pears[Ripe]|Three  figs'],
  [{ op: 'delete', find: 'One apple\nTwo pears' }, 'Ripe|Three  figs'],
  [{ op: 'insert_before', find: 'figs', content: 'X\n\nY' }, 'One apple|Two pears[Ripe]|X|Y|Three  figs'],
  [{ op: 'insert_after', find: 'apple\n', content: ' pie' }, 'One apple pie|Two pears[Ripe]|Three  figs'],
])('%j gives %s', (operation, expected) => {
  const { blocks, errors } = edit(DOC, operation);
  expect(errors).toEqual([]);
  expect(shape(blocks)).toBe(expected);
});

// The second value is only a part of the message. The first two cases together show that the list
// of valid names starts with the operations by id and ends with those by text. "p" is found four
// times: twice in "apple", once in "pears" and once in "Ripe".
test.each<[unknown, string]>([
  [null, 'Unknown op "(none)". Valid: update_block, '],
  [{ op: 'replace_text' }, 'move_block, replace, insert_after, insert_before, delete'],
  [{ op: 'update_block', id: 'a' }, 'op for "a" carried no changes'],
  [{ op: 'remove_blocks', ids: ['x', 'y'] }, 'remove_blocks: none of [x, y] were found'],
  [{ op: 'move_block', id: 'b', referenceId: 'c' }, 'cannot move a block under its own descendant'],
  [{ op: 'replace', find: 'p', content: 'x' }, 'Ambiguous match (4 occurrences): "p".'],
  [{ op: 'replace', find: 'Ripe\nThree', content: 'x' }, 'replace: the match spans nested blocks.'],
  [{ op: 'replace', find: 'apple' }, 'replace: "content" is required'],
  [{ op: 'delete', find: 'kiwi' }, 'Text not found: "kiwi"'],
])('%j changes nothing, and the next operation still runs', (operation, error) => {
  // The second operation is valid, so `applied: 1` proves that the refusal before it did not stop
  // the list.
  const { blocks, ...result } = edit(DOC, operation, { op: 'insert_after', find: 'figs', content: '!' });
  expect(result).toMatchObject({ applied: 1, changed: true, errors: [expect.stringContaining(error)] });
  expect(shape(blocks)).toBe('One apple|Two pears[Ripe]|Three  figs!');
});

test.each([
  { op: 'insert_blocks', blocks: [{ type: 'banner', content: 'X' }] },
  { op: 'insert_blocks', blocks: [{ type: 'table', content: 'X' }] },
  { op: 'update_block', id: 'a', children: [null, 7] },
])('a block that the editor could not open voids the whole list: %j', (operation) => {
  // The deletion by text runs in a stretch of its own and succeeds first, so this also shows that
  // an invalid block later on takes back earlier stretches.
  const { errors, ...result } = edit(DOC, { op: 'delete', find: 'Ripe' }, operation, {
    op: 'remove_blocks',
    ids: ['d'],
  });
  expect(result).toMatchObject({ applied: 0, changed: false, newContent: JSON.stringify(DOC) });
  // The schema error comes last. It names blocks.0 in all three cases, since inserts without a
  // reference land at the top and a is the first block.
  expect(errors.at(-1)).toMatch(/^Resulting document failed schema validation: blocks\.0\./);
});

test('new blocks get ids of their own, and a table may be written with plain cells', () => {
  // The id is taken on purpose: DOC already has a block a, so keeping it would leave two blocks
  // with one id.
  const blocks = [{ id: 'a', type: 'table', content: { rows: [{ cells: ['Item', 'Price'] }] } }];
  const [table] = edit(DOC, { op: 'insert_blocks', blocks }).blocks;
  expect(table?.id).not.toBe('a');
  expect(table?.content).toEqual({
    type: 'tableContent',
    rows: [{ cells: [[run('Item')], [run('Price')]] }],
  });
});

test('a table whose cells are changed keeps its header', () => {
  const table = { type: 'tableContent', headerRows: 1, rows: [{ cells: [[run('Day')]] }] };
  const doc = documentOf({ id: 't', type: 'table', content: table });
  // One cell replaces one cell, so the column count matches and headerRows is carried over
  // although the operation does not mention it.
  const { blocks } = edit(doc, { op: 'update_block', id: 't', content: { rows: [{ cells: ['Date'] }] } });
  expect(blocks[0]?.content).toEqual({ ...table, rows: [{ cells: [[run('Date')]] }] });
});

test('blank content is an empty document, and markdown is none', () => {
  const operations = [{ op: 'insert_blocks', blocks: [fresh('X')] }];
  expect(shape(parseDocumentJson(applyEditDocumentOperations(' ', operations).newContent).blocks)).toBe('X');
  // Unreadable content must come back letter for letter, with an error in place of an exception.
  expect(applyEditDocumentOperations('# Hi', operations)).toMatchObject({
    newContent: '# Hi',
    errors: [expect.stringContaining('Document content is not valid JSON: ')],
  });
  // Neither operation names a placement: the insert has no reference and reads "at top", the move
  // falls back to "after".
  expect(describeOperations([...operations, { op: 'move_block', id: 'a', referenceId: 'b' }])).toBe(
    '• Insert 1 block(s) at top\n• Move block a after b',
  );
});

describe('formatting around a quoted passage', () => {
  const bold = (text: string) => run(text, { bold: true });
  const link = { type: 'link', href: 'https://example.com', content: [run('our site')] };
  const claim = { type: 'sourcedClaimInline', props: { id: 'k' } };
  // Reads "Pay in full by", a claim, then "at our site", in five different kinds of run, so that a
  // quoted passage can cross their borders.
  const doc = documentOf(block('a', [run('Pay '), bold('in full'), run(' by '), claim, run(' at '), link]));

  // New text takes the style of the run in which the match begins, so "part" becomes bold. The two
  // spaces in the last case lie on either side of the claim, which stays although the text around
  // it is deleted.
  test.each<[object, object[]]>([
    [
      { op: 'insert_after', find: 'full', content: ' now' },
      [run('Pay '), bold('in full now'), run(' by '), claim, run(' at '), link],
    ],
    [
      { op: 'replace', find: 'full by', content: 'part' },
      [run('Pay '), bold('in part'), run(' '), claim, run(' at '), link],
    ],
    [{ op: 'delete', find: '  at our site' }, [run('Pay '), bold('in full'), run(' by'), claim]],
  ])('%j', (operation, content) => {
    expect(edit(doc, operation).blocks).toMatchObject([{ id: 'a', content }]);
  });

  test('text beside a link becomes a block of its own, and code keeps its lines', () => {
    // "Thanks" must not become part of the link's text, so the first block stays as it was and a
    // second one follows.
    expect(edit(doc, { op: 'insert_after', find: 'site', content: 'Thanks' }).blocks).toMatchObject([
      doc.blocks[0]!,
      { content: [run('Thanks')] },
    ]);
    const code = documentOf({ ...block('a', 'x = 1'), type: 'codeBlock' });
    // Elsewhere new text is split into blocks; in code the line break stays and "# done" does not
    // become a heading.
    expect(edit(code, { op: 'replace', find: '1', content: '2\n# done' }).blocks).toMatchObject([
      { type: 'codeBlock', content: [run('x = 2\n# done')] },
    ]);
  });
});
