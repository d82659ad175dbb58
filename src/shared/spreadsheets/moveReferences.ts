/** Formulas that follow their cells. Brings the formula lexer with it: load it on first use. */
import { fromCol, isRange } from '@borgar/fx';
import { columnLetter, isFormulaCell, type Sheet } from './content.ts';
import { parseReference, tokensOf } from './engine/references.ts';

export type Axis = 'row' | 'col';

/** One end of a reference, from 1. A whole column has no row, a whole row no column. */
type End = Partial<Record<Axis, number>> & { isFixed: Record<Axis, boolean> };

/** Changes the ends in place. False when the cells that they named are gone. */
type Move = (ends: End[], sheetName: string) => boolean | void;

export const isLetterField = (field: string): boolean => /^[A-Z]{1,3}$/.test(field);

function readEnd(text: string): End {
  const [, colMark, letters, rowMark, digits] = /^(?:(\$?)([A-Z]+))?(?:(\$?)(\d+))?$/i.exec(text) ?? [];
  return {
    col: letters ? fromCol(letters) + 1 : undefined,
    row: digits ? Number(digits) : undefined,
    isFixed: { col: colMark === '$', row: rowMark === '$' },
  };
}

const writeEnd = ({ col, row, isFixed }: End) =>
  (col === undefined ? '' : (isFixed.col ? '$' : '') + columnLetter(col - 1)) +
  (row === undefined ? '' : (isFixed.row ? '$' : '') + row);

function moveReferences(formula: string, ownSheet: string, move: Move): string {
  const pieces = tokensOf(formula.replace(/^=/, '')).map((token) => {
    const reference = isRange(token) && parseReference(token.value, ownSheet);
    if (!reference) return token.value;
    const start = token.value.lastIndexOf('!') + 1;
    const ends = token.value.slice(start).split(':').map(readEnd);
    if (move(ends, reference.sheet) === false) return '#REF!';
    const isOutside = ends.some(({ col = 1, row = 0 }) => col < 1 || row < 0);
    return isOutside ? '#REF!' : token.value.slice(0, start) + ends.map(writeEnd).join(':');
  });
  return `=${pieces.join('')}`;
}

export function rewriteFormulas(
  sheets: Sheet[],
  rewrite: (formula: string, ownSheet: string) => string,
): void {
  for (const { name, rows } of sheets) {
    for (const cell of rows.flatMap((row) => Object.values(row)).filter(isFormulaCell)) {
      cell.formula = rewrite(cell.formula, name);
    }
  }
}

/** A formula as it reads when copied that far. What is marked with "$" stays. */
export const copiedFormula = (formula: string, distance: Record<Axis, number>): string =>
  moveReferences(formula, '', (ends) => {
    for (const end of ends) {
      for (const axis of ['row', 'col'] as const) {
        if (end[axis] === undefined || end.isFixed[axis]) continue;
        end[axis] += distance[axis];
        if (distance[axis] < 0 && end[axis] < 1) return false;
      }
    }
    return true;
  });

/** For `count` rows or columns that were put in before number `at`, or, below zero, taken out from there on. */
export function followShift(sheets: Sheet[], sheet: Sheet, axis: Axis, at: number, count: number): void {
  const move: Move = (ends, sheetName) => {
    if (sheetName !== sheet.name) return true;
    const numbers = ends.map((end) => end[axis]).filter((number) => number !== undefined);
    const isOpen = numbers.length < ends.length;
    const isGone = (number: number) => number >= at && number < at - count;
    if (!isOpen && numbers.every(isGone)) return false;
    for (const end of ends) {
      const number = end[axis];
      if (number === undefined || number < at) continue;
      if (isGone(number)) end[axis] = number === Math.min(...numbers) ? at : at - 1;
      else end[axis] = number + count;
    }
    return true;
  };
  rewriteFormulas(sheets, (formula, own) => moveReferences(formula, own, move));
}

/** For columns that were put in another order or taken out. Both numbers count from 1. */
export function followColumns(
  sheets: Sheet[],
  sheet: Sheet,
  placeOf: (column: number) => number | undefined,
): void {
  const move: Move = (ends, sheetName) => {
    if (sheetName !== sheet.name) return true;
    for (const end of ends) {
      if (end.col === undefined) continue;
      const place = placeOf(end.col);
      if (place === undefined) return false;
      end.col = place;
    }
    return true;
  };
  rewriteFormulas(sheets, (formula, own) => moveReferences(formula, own, move));
}

/** Takes rows (from 1) out of a sheet, wherever they stand. Every formula goes on naming the cells that it named. */
export function removeRows(sheets: Sheet[], sheet: Sheet, rowNumbers: readonly number[]): void {
  const gone = new Set(rowNumbers);
  const goneUpTo = (row: number) => [...gone].filter((number) => number <= row).length;
  sheet.rows = sheet.rows.filter((_, index) => !gone.has(index + 1));

  const move: Move = (ends, sheetName) => {
    if (sheetName !== sheet.name) return true;
    const rows = ends.map(({ row }) => row).filter((row) => row !== undefined);
    const first = Math.min(...rows);
    const last = Math.max(...rows);
    const top = first - goneUpTo(first - 1);
    const bottom = last - goneUpTo(last);
    if (rows.length === ends.length && bottom < top) return false;
    for (const end of ends) if (end.row !== undefined) end.row = end.row === first ? top : bottom;
    return true;
  };
  rewriteFormulas(sheets, (formula, own) => moveReferences(formula, own, move));
}

/** For a sheet that is gone: what named it must fail, not read as empty. */
export const dropReferencesTo = (sheets: Sheet[], name: string): void =>
  rewriteFormulas(sheets, (formula, own) =>
    moveReferences(formula, own, (_, sheetName) => sheetName !== name),
  );

/**
 * A letter names the column whose field it is, else the column at its place. The function that this gives
 * spells a formula so that places alone count.
 */
export function lettersByPlace(sheets: Sheet[]): (formula: string, ownSheet: string) => string {
  const displaced = sheets.map(({ columns }) =>
    columns.flatMap(({ field }, at) =>
      isLetterField(field) && field !== columnLetter(at) ? [{ field, at }] : [],
    ),
  );
  const letters = displaced.flat().map(({ field }) => field);
  const move: Move = (ends, sheetName) => {
    const columns = displaced[sheets.findIndex(({ name }) => name === sheetName)];
    for (const end of ends) {
      const column = columns?.find(({ field }) => fromCol(field) + 1 === end.col);
      if (column) end.col = column.at + 1;
    }
  };
  return (formula, ownSheet) =>
    letters.some((letter) => formula.toUpperCase().includes(letter))
      ? moveReferences(formula, ownSheet, move)
      : formula;
}
