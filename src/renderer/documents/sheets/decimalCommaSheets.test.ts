/*
 * Checks that values survive the way from typed text to cell and back where a comma marks
 * decimals. The first test sends each value through entry, percent column, grouped display and
 * clipboard. The second shows that a table's own notation outranks the region's.
 */
import { expect, test, vi } from 'vitest';
import { cellOfEntry } from '#shared/spreadsheets/index.ts';
import { spreadsheetOfText } from '#shared/spreadsheets/spreadsheetOfText.ts';
import { cellOfTyped, entryOf, fromClipboardText, textOf, toClipboardText } from './cellText.ts';

// `cellText.ts` picks its locale while loading; Vitest hoists this mock above the imports, so the
// flag is set by then.
vi.mock('#shared/decimalComma.ts', async (original) => ({
  ...(await original<object>()),
  REGION_HAS_DECIMAL_COMMA: true,
}));

test.each([
  ['1.234,56', 1234.56],
  ['1.234', 1234],
  ['1,234', 1.234],
  ['-12,5', -12.5],
  ['(1.200,00)', -1200],
  ['€ 45,00', 45],
  ['1 234,50 €', 1234.5],
  ['8,25 %', 0.0825],
  ['12.5', 12.5],
  ['3.10.2026', '2026-10-03'],
  ['007', '007'],
  ["'1.234", '1.234'],
])('where the comma parts off decimals, %s is typed, shown and opened again as one value', (typed, cell) => {
  expect(cellOfEntry(typed)).toBe(cell);
  expect(cellOfEntry(entryOf(cell))).toBe(cell);
  expect(cellOfTyped(entryOf(cell, 'percent'), 'percent')).toBe(cell);
  // Text has no grouped form to read back.
  if (typeof cell !== 'number') return;
  expect(cellOfEntry(textOf(cell, 'number'))).toBe(cell);
  expect(fromClipboardText(toClipboardText([[cell]]))).toEqual([[cell]]);
});

test('a pasted or written table tells how its own numbers are meant', () => {
  expect(fromClipboardText('1,200\t12.50')).toEqual([[1200, 12.5]]);
  const rowsOf = (text: string) => spreadsheetOfText(text).sheets[0]?.rows;
  expect(rowsOf('| A | B |\n|---|---|\n| 1.200 | 12,50 € |')).toEqual([{ A: 1200, B: 12.5 }]);
  expect(rowsOf('| A | B |\n|---|---|\n| 1,200 | 1.234 |')).toEqual([{ A: 1200, B: 1.234 }]);
});
