/** Puts every formula behind the formulas that it reads, and finds those that go round in a circle. */
import { type FormulaNode, walk } from '../../formulas/index.ts';
import { cellOf, type FormulaCell, isFormulaCell, type Sheet } from '../content.ts';
import { type CellReference, isOneCell, keyOf, parseSheetFormula } from './references.ts';
import { covers, rangeOf } from './sheetScope.ts';
import type { Workbook } from './Workbook.ts';

export interface PlacedFormula {
  cell: FormulaCell;
  place: CellReference;
  isInDateColumn: boolean;
  /** Null when the formula cannot be read. */
  tree: FormulaNode;
  state: 'waiting' | 'open' | 'ordered' | 'circular';
}

/** A sheet's formulas by column and row, both from 1. */
type FormulaColumns = (PlacedFormula | undefined)[][];

export function treeOf(formula: string): FormulaNode {
  try {
    return parseSheetFormula(formula);
  } catch {
    return null;
  }
}

/** `circular` are the cells on a circle and those that depend on one. A cell may read itself. */
export function evaluationOrder(workbook: Workbook): { order: PlacedFormula[]; circular: PlacedFormula[] } {
  const bySheet = new Map(workbook.sheets.map((sheet) => [sheet, formulasOf(sheet, workbook)]));
  const formulas = [...bySheet.values()].flat(2).filter((formula) => formula !== undefined);
  // Ranges whose formulas are all in the order: thousands of rows name the same column.
  const settled = new Set<string>();

  function* unorderedInputs(formula: PlacedFormula): Generator<PlacedFormula, undefined> {
    for (const node of formula.tree ? walk(formula.tree) : []) {
      const range = rangeOf(node, formula.place.sheet);
      const sheet = range && workbook.sheetNamed(range.sheet);
      if (!range || !sheet) continue;
      const key = isOneCell(range) || covers(range, formula.place) ? null : keyOf(range);
      if (key && settled.has(key)) continue;
      for (const column of bySheet.get(sheet)?.slice(range.from.col, range.to.col + 1) ?? []) {
        const lastRow = Math.min(range.to.row, column.length - 1);
        for (let row = range.from.row; row <= lastRow; row++) {
          const input = column[row];
          if (input && input !== formula && input.state !== 'ordered') yield input;
        }
      }
      if (key) settled.add(key);
    }
  }

  // Depth first, with a list in place of recursion: a balance is carried through tens of thousands of rows.
  const order: PlacedFormula[] = [];
  const path: { formula: PlacedFormula; inputs: ReturnType<typeof unorderedInputs> }[] = [];
  const open = (formula: PlacedFormula) => {
    formula.state = 'open';
    path.push({ formula, inputs: unorderedInputs(formula) });
  };
  for (const start of formulas) {
    if (start.state === 'waiting') open(start);
    for (let step = path.at(-1); step; step = path.at(-1)) {
      const input = step.inputs.next().value;
      if (!input) {
        step.formula.state = 'ordered';
        order.push(step.formula);
        path.pop();
      } else if (input.state === 'waiting') {
        open(input);
      } else {
        for (const { formula } of path.splice(0)) formula.state = 'circular';
      }
    }
  }
  return { order, circular: formulas.filter(({ state }) => state === 'circular') };
}

function formulasOf({ name, columns, rows }: Sheet, { byPlace }: Workbook): FormulaColumns {
  const placed = columns.map((column, colIndex) => {
    const formulas = rows.map((row, rowIndex): PlacedFormula | undefined => {
      const cell = cellOf(row, column);
      if (!isFormulaCell(cell)) return undefined;
      const place = { sheet: name, row: rowIndex + 1, col: colIndex + 1 };
      return {
        cell,
        place,
        isInDateColumn: column.type === 'date',
        tree: treeOf(byPlace(cell.formula, name)),
        state: 'waiting',
      };
    });
    return formulas.some(Boolean) ? [undefined, ...formulas] : [];
  });
  return [[], ...placed];
}
