/*
 * Checks two things: that references in a formula move to the columns and rows of the exported
 * file, and that names the file will lack are told apart from functions and LET's own variables.
 */
import { expect, test } from 'vitest';
import { exportedFormula, namesMissingThings, placeSheets } from './workbookFormulas.ts';

test('a letter that is a field becomes the place of that column in the file', () => {
  const columns = ['name', 'Q'].map((field) => ({ field, headerName: field, width: 120 }));
  const sheets = placeSheets([{ name: 'S', columns, rows: [] }]);
  // Q stands second, so it becomes B, and the header "name" differs from "A", so the sheet gets a
  // header line and every row goes down by one.
  expect(exportedFormula('=SUM(Q1:$Q$3)+A1', sheets[0]!, sheets)).toBe('SUM(B2:$B$4)+A2');
});

test.each([
  ['=SUM(Jan:Mar!B3)', true],
  ['=SUM(Costs[Net])', true],
  ['=[1]Prices!B2*2', true],
  ['=Rate*2', true],
  ['=XIRR(A1:A9,S!B1:B9)', false],
  ['=LET(_xlpm.x,A1,_xlpm.x*2)', false],
])('%s names what an exported file has not: %s', (formula, isMissing) => {
  const columns = ['A', 'B'].map((field) => ({ field, headerName: field, width: 120 }));
  const sheets = placeSheets([{ name: 'S', columns, rows: [] }]);
  expect(namesMissingThings(formula, sheets[0]!, sheets)).toBe(isMissing);
});
