/*
 * Checks how a single operation is shown to the owner: as labelled changes with the text before
 * and after. Each case runs `previewOperations` on a small fixture of one kind and compares the
 * changes it reports. The fixtures are built once and shared, which works because the content is
 * passed in as a string.
 */
import { expect, test } from 'vitest';
import type { EditableKind } from '#main/tools/index.ts';
import { marpToPresentation } from '#shared/slides/index.ts';
import { previewOperations } from './previewEdit.ts';

const cell = (text: string) => [{ type: 'text', text, styles: {} }];
/**
 * Has no id, so that it can serve both as the replacement block in an operation and, with an id
 * added, as a stored block.
 */
const table = (...rows: string[][]) => ({
  type: 'table',
  content: { type: 'tableContent', rows: rows.map((cells) => ({ cells: cells.map(cell) })) },
});
const paragraph = (id: string, text: string) => ({
  id,
  type: 'paragraph',
  content: cell(text),
  children: [],
});

const DOCUMENT = JSON.stringify({
  schemaVersion: 1,
  blocks: [
    paragraph('a', 'Dear Ann'),
    { id: 't', ...table(['Brass', '140'], ['Steel', '90']), children: [] },
    paragraph('b', 'Regards'),
  ],
});
/**
 * Columns are stored under the letters A and B, while the operations and the expected texts below
 * use the headers.
 */
const SHEET = JSON.stringify({
  schemaVersion: 1,
  sheets: [
    {
      name: 'Prices',
      columns: ['Item', 'Price'].map((headerName, index) => ({
        field: 'AB'[index],
        headerName,
        width: 100,
      })),
      rows: [{ A: 'Brass', B: 140 }],
    },
  ],
});
const DECK = JSON.stringify(marpToPresentation('# Cover\n\n---\n\n# Goals'));
/**
 * The ids are read back from the same string that the test passes in, since the operation must
 * name a slide and an element that are in it.
 */
const [cover] = (JSON.parse(DECK) as { slides: { id: string; elements: { id: string }[] }[] }).slides;

// The columns are the kind, the stored text, the operation and the expected changes. An addition
// has only `after` and a removal only `before`. In the first case the steel row is the same on
// both sides, so only the brass row is shown.
test.each<[EditableKind, string, object, object[]]>([
  [
    'document',
    DOCUMENT,
    { op: 'update_block', id: 't', block: table(['Brass', '155'], ['Steel', '90']) },
    [{ label: 'Change table', before: 'Brass · 140', after: 'Brass · 155' }],
  ],
  [
    'document',
    DOCUMENT,
    { op: 'insert_blocks', referenceId: 'a', blocks: [{ type: 'paragraph', content: 'New' }] },
    [{ label: 'Add text', after: 'New' }],
  ],
  ['document', DOCUMENT, { op: 'remove_blocks', ids: ['b'] }, [{ label: 'Remove text', before: 'Regards' }]],
  [
    'spreadsheet',
    SHEET,
    { op: 'set_cells', row: 1, values: { Price: 155 } },
    [{ label: 'Change row 1 (Brass)', before: 'Price: 140', after: 'Price: 155' }],
  ],
  [
    'spreadsheet',
    SHEET,
    { op: 'append_rows', rows: [['Steel', 90]] },
    [{ label: 'Add a row', after: 'Item: Steel\nPrice: 90' }],
  ],
  [
    'spreadsheet',
    SHEET,
    { op: 'delete_rows', rows: [1] },
    [{ label: 'Delete row 1 (Brass)', before: 'Item: Brass\nPrice: 140' }],
  ],
  [
    'slides',
    DECK,
    { op: 'rewrite_text', slideId: cover?.id, elementId: cover?.elements[0]?.id, plaintext: 'Offer' },
    [{ label: 'Change text on slide 1', before: 'Cover', after: 'Offer' }],
  ],
  [
    'web_page',
    '<p>Open</p>',
    { op: 'replace', find: 'Open', content: 'Closed' },
    [{ label: 'Change text', before: 'Open', after: 'Closed' }],
  ],
])('of a %s (%#) the owner sees what was and what will be', (kind, text, operation, changes) => {
  const preview = previewOperations(kind, text, [operation], 'w');
  expect(preview.errors).toEqual([]);
  expect(preview.changes).toHaveLength(changes.length);
  // A change may carry more fields than the case lists.
  expect(preview.changes).toMatchObject(changes);
});
