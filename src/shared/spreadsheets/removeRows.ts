/** Brings the formula lexer with it: load it on first use. */
import { isRange } from '@borgar/fx';
import { isFormulaCell, type Sheet } from './content.ts';
import { parseReference, tokensOf } from './engine/references.ts';

/** Takes rows (from 1) out of one of the sheets, in place. Every formula goes on naming the cells that it named. */
export function removeRows(sheets: Sheet[], sheet: Sheet, rowNumbers: readonly number[]): void {
  const gone = new Set(rowNumbers);
  const goneBefore = (row: number) => [...gone].filter((number) => number < row).length;
  sheet.rows = sheet.rows.filter((_, index) => !gone.has(index + 1));

  const move = (text: string, ownSheet: string): string => {
    const reference = parseReference(text, ownSheet);
    const start = text.lastIndexOf('!') + 1;
    const rows = text.slice(start).match(/\d+/g)?.map(Number);
    if (!reference || !rows || reference.sheet.toLowerCase() !== sheet.name.toLowerCase()) return text;
    const top = reference.from.row - goneBefore(reference.from.row);
    const bottom = reference.to.row - goneBefore(reference.to.row + 1);
    if (bottom < top) return '#REF!';
    const cells = text
      .slice(start)
      .replaceAll(/\d+/g, (row) => String(Number(row) === reference.from.row ? top : bottom));
    return text.slice(0, start) + cells;
  };

  for (const { name, rows } of sheets) {
    for (const cell of rows.flatMap((row) => Object.values(row)).filter(isFormulaCell)) {
      const tokens = tokensOf(cell.formula.replace(/^=/, ''));
      cell.formula = `=${tokens.map((token) => (isRange(token) ? move(token.value, name) : token.value)).join('')}`;
    }
  }
}
