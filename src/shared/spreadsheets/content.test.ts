import { expect, test } from 'vitest';
import {
  columnLetter,
  createEmptySpreadsheet,
  parseSpreadsheetContent,
  parseSpreadsheetForEditing,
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

test('column letters', () =>
  expect([0, 25, 26, 701, 702].map(columnLetter)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']));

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
