/*
 * Checks which tables get their amounts rewritten as plain decimals, and which come back as they
 * were.
 */
import { expect, test } from 'vitest';
import { withPlainNumbers } from './withPlainNumbers.ts';

test.each([
  [
    'cents after a comma',
    ';',
    ['03.04.2026 1.234,56', '15.04.2026 -45,50€'],
    ['03.04.2026 1234.56', '15.04.2026 -45.50'],
  ],
  ['whole thousands beside them', ';', ['12,50 1.200', '3,00 3'], ['12.50 1200', '3.00 3']],
  ['thousands alone, between semicolons', ';', ['a 1.234', 'b 2.500'], ['a 1234', 'b 2500']],
  ['a code and an amount in brackets', ';', ['01234 (1.234,50)'], ['01234 -1234.50']],
  ['decimal points between semicolons', ';', ['12.50 1.234', '3 2.5'], undefined],
  ['thousands after a comma', ',', ['12.50 1,234', '3 2,500'], undefined],
  ['a weight with three decimals', ',', ['a 1.234', 'b 2.500'], undefined],
])('%s', (_name, delimiter, lines, read) => {
  // A space parts the cells here, so no cell of a case may contain one; `delimiter` is just passed
  // on.
  const rows = lines.map((line) => line.split(' '));
  // Where a case expects `undefined`, the rows must equal the input lines.
  expect(withPlainNumbers(rows, delimiter).rows.map((row) => row.join(' '))).toEqual(read ?? lines);
});
