/** Brings large libraries with it: load it on first use, or in a worker. */
import {
  asWritten,
  evaluateFormula,
  FormulaError,
  type FormulaNode,
  single,
  UnknownNameError,
  walk,
} from '../formulas/index.ts';
import { columnLetter, type FormulaCell, type PlainCell, type SpreadsheetContent } from './content.ts';
import { cellsOf, fail, gridOf, isStoredDate, storedDateOfSerial } from './engine/cellValues.ts';
import { evaluationOrder, treeOf } from './engine/evaluationOrder.ts';
import { givesDate } from './engine/givesDate.ts';
import type { CellReference, RangeReference } from './engine/references.ts';
import { MAX_TEXT_LENGTH } from './engine/sheetFunctions.ts';
import { covers, rangeOf, sheetScope } from './engine/sheetScope.ts';
import { cellAt, storedValueOf, Workbook } from './engine/Workbook.ts';

type FormulaResult = Pick<FormulaCell, 'value' | 'error'>;

/** 1 March 1900 and the day after 31 December 9999. A smaller number is a count or the 0 of an empty cell. */
const FIRST_DATE = 61;
const END_OF_DATES = 2_958_466;

export type Evaluation = Generator<undefined, SpreadsheetContent, undefined>;

function toTheEnd(evaluation: Evaluation): SpreadsheetContent {
  for (;;) {
    const { done, value } = evaluation.next();
    if (done) return value;
  }
}

/** Evaluates the formulas of the very content that it is given. */
export class TavrinFormulaEngine {
  #content: SpreadsheetContent;

  constructor(content: SpreadsheetContent) {
    this.#content = content;
  }

  setData(content: SpreadsheetContent): void {
    this.#content = content;
  }

  /** The place counts from 0. Never fails. */
  evaluateFormula(formula: string, sheetIndex: number, row: number, col: number): FormulaResult {
    const workbook = new Workbook(this.#content);
    const place = { sheet: workbook.sheets[sheetIndex]?.name ?? 'Sheet1', row: row + 1, col: col + 1 };
    return evaluateAt(treeOf(workbook.byPlace(formula, place.sheet)), workbook, place, false);
  }

  /** Writes `value` and `error` of every formula cell, but for an imported result that has nothing to replace it. */
  evaluateAll(): SpreadsheetContent {
    return toTheEnd(this.evaluateInSteps());
  }

  /** For a workbook just read: what cannot be computed here keeps the result that the workbook had stored. */
  evaluateImported(): SpreadsheetContent {
    return toTheEnd(this.evaluateInSteps(true));
  }

  /** Formula by formula, for a thread that somebody types in meanwhile. */
  evaluateInSteps(isImported = false): Evaluation {
    return this.#evaluate(
      (cell, { value, error }) =>
        isImported && cell.value !== null && !cell.error && (Boolean(error) || Array.isArray(value)),
    );
  }

  lookupCell({ sheet, row, col }: CellReference): FormulaCell['value'] {
    return storedValueOf(cellAt(new Workbook(this.#content).sheetNamed(sheet), row, col));
  }

  /** A whole column or row ends with its sheet. */
  lookupRange(range: RangeReference): FormulaCell['value'][][] {
    return new Workbook(this.#content).map(range, storedValueOf);
  }

  expandRange(range: RangeReference): CellReference[] {
    const { sheet, from } = range;
    return this.lookupRange(range).flatMap((cells, down) =>
      cells.map((_, across) => ({ sheet, row: from.row + down, col: from.col + across })),
    );
  }

  *#evaluate(keepsStored: (cell: FormulaCell, result: FormulaResult) => boolean): Evaluation {
    const store = (cell: FormulaCell, result: FormulaResult) => {
      if (keepsStored(cell, result)) return;
      if ('isFrozen' in cell) delete cell.isFrozen;
      if ('restsOn' in cell) delete cell.restsOn;
      cell.value = result.value;
      if (result.error) cell.error = result.error;
      else if ('error' in cell) delete cell.error;
    };
    const workbook = new Workbook(this.#content);
    const { order, circular } = evaluationOrder(workbook);
    const frozen: { place: CellReference; name: string }[] = [];
    for (const { cell } of circular) store(cell, { value: null, error: '#CIRCULAR!' });
    for (const { cell, tree, place, isInDateColumn } of order) {
      const result = evaluateAt(tree, workbook, place, isInDateColumn || isStoredDate(cell.value));
      // A formula that is entered here starts without a value, so this one has it from elsewhere.
      if ((!tree || result.error === '#NAME?') && cell.value !== null && !cell.error) {
        cell.isFrozen = true;
        frozen.push({ place, name: `${columnLetter(place.col - 1)}${place.row}` });
      } else {
        store(cell, result);
        const source = frozen.length > 0 && frozen.find((one) => reads(tree, place.sheet, one.place));
        if (source) {
          cell.restsOn = source.name;
          frozen.push({ place, name: source.name });
        }
      }
      yield;
    }
    return this.#content;
  }
}

function reads(tree: FormulaNode, ownSheet: string, cell: CellReference): boolean {
  for (const node of tree ? walk(tree) : []) {
    const range = rangeOf(node, ownSheet);
    if (range && covers(range, cell)) return true;
  }
  return false;
}

function evaluateAt(
  tree: FormulaNode,
  workbook: Workbook,
  place: CellReference,
  showsDate: boolean,
): FormulaResult {
  if (!tree) return { value: null, error: '#ERROR!' };
  try {
    const result = evaluateFormula(tree, sheetScope(workbook, place));
    if (cellsOf(result).length > 1) return { value: gridOf(result).map((row) => row.map(toPlainCell)) };
    const value = toPlainCell(result);
    const mayBeDate = typeof value === 'number' && value >= FIRST_DATE && value < END_OF_DATES;
    const isDate = mayBeDate && (showsDate || givesDate(tree, workbook, place.sheet));
    return { value: isDate ? storedDateOfSerial(value) : value };
  } catch (err) {
    if (err instanceof FormulaError) return { value: null, error: err.code };
    return { value: null, error: err instanceof UnknownNameError ? '#NAME?' : '#ERROR!' };
  }
}

function toPlainCell(result: unknown): PlainCell {
  const value = single(result);
  // Adding 0 turns -0 into 0.
  if (typeof value === 'number') return Number.isFinite(value) ? asWritten(value) + 0 : fail('#NUM!');
  if (typeof value === 'string' && value.length <= MAX_TEXT_LENGTH) return value;
  // An empty cell that a formula names counts as 0.
  if (value === null) return 0;
  return typeof value === 'boolean' ? value : fail('#VALUE!');
}
