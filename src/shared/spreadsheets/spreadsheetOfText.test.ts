/*
 * Runs whole texts through spreadsheetOfText and compares what comes out at the far end: sheet
 * names, headers, calculated values and column types. Parsing, the placing of notes, the moving of
 * formulas and the engine are thus tested together, so a wrong number here may come from any of
 * these steps.
 */
import { expect, test } from 'vitest';
import { getCellDisplayValue } from './index.ts';
import { spreadsheetOfText } from './spreadsheetOfText.ts';

/**
 * Reads each row by the columns' fields, so a note that fills only the first cell still gives a
 * row of full width.
 */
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
  // Formulas count the header as row 1, so B2 is 1120 and 1120*5*0.9 = 5040. An empty row parts
  // the table from its notes, and the line from above the table comes first among them. The second
  // table has no heading of its own left, hence Sheet2.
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
  // The third column holds only formulas, so its type can't come from a dollar sign in its cells.
  expect(spreadsheetOfText(text).sheets[0]?.columns.map(({ type }) => type)).toEqual([
    undefined,
    'currency',
    'currency',
  ]);
});

test('what formulas make of money is money, or a share of it', () => {
  // Profit, 165-95, stays money; Margin, 70/165, is money over money and so a percentage. A rank
  // and 1/C2 are neither.
  const text = `| Item | Cost | Price | Profit | Margin | Rank | Pieces per dollar |
|---|---|---|---|---|---|---|
| A-board | $95 | $165 | =C2-B2 | =IF(C2=0,"",D2/C2) | =RANK(D2,D2:D3) | =1/C2 |
| Total | =SUM(B2:B2) | =C2 | =SUM(D2:D2) | =D3/C3 | =RANK(D3,D2:D3) | =1/C3 |`;
  expect(spreadsheetOfText(text).sheets[0]?.columns.map(({ type }) => type)).toEqual([
    undefined,
    'currency',
    'currency',
    'currency',
    'percent',
    undefined,
    undefined,
  ]);
});

// The fence lines are dropped before parsing, and the quoted comma stays inside its cell.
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
