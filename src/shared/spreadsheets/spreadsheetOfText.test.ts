import { expect, test } from 'vitest';
import { getCellDisplayValue } from './index.ts';
import { spreadsheetOfText } from './spreadsheetOfText.ts';

const sheetsIn = (text: string) =>
  spreadsheetOfText(text).sheets.map(({ name, columns, rows }) => ({
    name,
    headers: columns.map(({ headerName }) => headerName),
    rows: rows.map((row) => columns.map(({ field }) => getCellDisplayValue(row[field]))),
  }));

test('markdown tables become sheets that calculate, and the words around them stay', () => {
  const text = `Prices for 2027

## Banners
| Item | Each | 5 pieces |
|---|---:|---:|
| **3x6** | $1,120.00 | =B2*5*0.9 |
| A \\| B | $4.50 | =B3*5*0.9 |

Plus tax.

| Code | Sum |
|---|---|
| 007 | =SUM(Banners!B2:B3) |`;
  expect(sheetsIn(text)).toEqual([
    {
      name: 'Banners',
      headers: ['Item', 'Each', '5 pieces'],
      rows: [
        ['3x6', 1120, 5040],
        ['A | B', 4.5, 20.25],
        [null, null, null],
        ['Prices for 2027', null, null],
        ['Plus tax.', null, null],
      ],
    },
    { name: 'Sheet2', headers: ['Code', 'Sum'], rows: [['007', 1124.5]] },
  ]);
  expect(spreadsheetOfText(text).sheets[0]?.columns.map(({ type }) => type)).toEqual([
    undefined,
    'currency',
    undefined,
  ]);
});

test('comma-separated values become one sheet', () =>
  expect(sheetsIn('```csv\nItem,Price\n"Sign, small",28\nTwo,=B2*2\n```')).toEqual([
    {
      name: 'Sheet1',
      headers: ['Item', 'Price'],
      rows: [
        ['Sign, small', 28],
        ['Two', 56],
      ],
    },
  ]));
