import { expect, test } from 'vitest';
import { exportedFormula, placeSheets } from './workbookFormulas.ts';

test('a letter that is a field becomes the place of that column in the file', () => {
  const columns = ['name', 'Q'].map((field) => ({ field, headerName: field, width: 120 }));
  const sheets = placeSheets([{ name: 'S', columns, rows: [] }]);
  expect(exportedFormula('=SUM(Q1:$Q$3)+A1', sheets[0]!, sheets)).toBe('SUM(B2:$B$4)+A2');
});
