/*
 * Checks how stored spreadsheet text is read and how its content is rendered as plain text and as
 * Markdown. Reading for display falls back to an empty sheet, while reading for editing returns
 * null for the same broken text, so that a caller can tell damage from emptiness. One sample with
 * awkward rows serves both renderings.
 */
import { expect, test } from 'vitest';
import {
  columnLetter,
  createEmptySpreadsheet,
  parseSpreadsheetContent,
  parseSpreadsheetForEditing,
  shownDecimals,
  spreadsheetToMarkdownTable,
  spreadsheetToPlaintext,
  type SpreadsheetContent,
} from './index.ts';

test.each(['[]', '{"sheets":[]}', '{"sheets":[{"name":"cut', 'Item,Price'])(
  '%s shows as an empty sheet, which must not be written back',
  (text) => {
    expect(parseSpreadsheetContent(text)).toEqual(createEmptySpreadsheet());
    expect(parseSpreadsheetForEditing(text)).toBeNull();
  },
);

test('a blank text may be edited', () =>
  expect(parseSpreadsheetForEditing(' \n')).toEqual(createEmptySpreadsheet()));

// The letters have no zero: 26 single letters and 676 pairs fill the indexes 0 to 701, so 702 is
// the first with three.
test('column letters', () =>
  expect([0, 25, 26, 701, 702].map(columnLetter)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']));

/**
 * One field is called 'constructor', a name that plain objects inherit, so rows without it must
 * show an empty cell and not the inherited function. The second row has only an empty text and a
 * field without a column, so it counts as empty.
 */
const content: SpreadsheetContent = {
  activeSheet: 0,
  sheets: [
    { name: 'Blank', columns: [], rows: [] },
    {
      name: 'Jobs',
      columns: [
        { field: 'constructor', headerName: 'Builder', width: 120 },
        { field: 'cost', headerName: 'Cost', width: 120 },
      ],
      rows: [
        { constructor: 'Ames', cost: { formula: '=1/0', value: null, error: '#DIV/0!' } },
        { cost: '', stray: 'unseen' } as never,
        { cost: { sourcedClaimId: 'c', cachedValue: 0 } } as never,
        { constructor: 'Bell', cost: { formula: '=2+3', value: 5 } },
      ],
    },
  ],
};

test('both renderings show results and leave out empty rows', () => {
  expect(spreadsheetToPlaintext(content)).toBe(
    'Sheet: Blank\n\nSheet: Jobs\nBuilder\tCost\nAmes\t#DIV/0!\n\t0\nBell\t5',
  );
  // The limit applies after empty rows are dropped: three remain, two are shown and one is counted
  // as more. A 0 is a value, so its row stays.
  expect(spreadsheetToMarkdownTable(content, 2).split('\n')).toEqual([
    '### Blank',
    '(empty sheet)',
    '### Jobs',
    '| Builder | Cost |',
    '| --- | --- |',
    '| Ames | #DIV/0! |',
    '|  | 0 |',
    '... (1 more rows)',
  ]);
});

test('a sheet that an agent stored half-made does not break the prompt or the search', () => {
  const stored = parseSpreadsheetContent(
    '{"sheets":[null,{"name":"S","columns":[{"field":"a","headerName":"A"}],"rows":[null,{"a":1}]}]}',
  );
  expect(spreadsheetToMarkdownTable(stored)).toContain('| A |\n| --- |\n| 1 |');
});

// Decimals of a percentage are counted after multiplying by 100: 0.08875 is 8.875 %, hence 3, and
// 0.5 is 50 %, hence 0. Long fractions, such as 4.3333333, do not widen the column to all their
// digits.
test.each([
  ['percent', [0.6, { formula: '=B2/C2', value: 0.6481481 }], 1],
  ['percent', [0.5, 0.2], 0],
  ['percent', [0.08875, 0.06], 3],
  ['percent', [0.938271604938272], 1],
  ['currency', [0.045, 12], 3],
  ['currency', [12, { formula: '=A1/3', value: 4.3333333 }, 'n/a', null], 2],
] as const)('a column of %s shows the decimals of %j: %i', (type, cells, decimals) => {
  const column = { field: 'a', headerName: 'A', width: 80, type };
  expect(shownDecimals({ rows: cells.map((a) => ({ a })) }, column)).toBe(decimals);
});
