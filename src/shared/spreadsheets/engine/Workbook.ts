import { FormulaError } from '../../formulas/index.ts';
import {
  type Cell,
  cellOf,
  columnLetter,
  getCellDisplayValue,
  isFormulaCell,
  type PlainCell,
  type Sheet,
  type SheetRow,
  sheetsOf,
  type SpreadsheetContent,
} from '../content.ts';
import { lettersByPlace } from '../moveReferences.ts';
import { type Grid, isDayText, isStoredDate, serialOfStoredDate } from './cellValues.ts';
import { keyOf, type RangeReference } from './references.ts';

/** A range may reach this far beyond its sheet, so that A1:A500 has 500 rows. Farther ones end with the sheet. */
const SPARE_ROWS = 2000;
const SPARE_COLUMNS = 52;
/** Ranges that overlap, as those of a running total do, would otherwise fill the memory. */
const MAX_KEPT_CELLS = 1_000_000;

/** The cells of a spreadsheet as formulas read them, for the length of one evaluation. */
export class Workbook {
  readonly sheets: Sheet[];
  /** Every formula passes through it before it is read. */
  readonly byPlace: ReturnType<typeof lettersByPlace>;
  readonly #byName = new Map<string, Sheet>();
  readonly #grids = new Map<string, Grid>();
  readonly #sums = new Map<string, number[]>();
  #keptCells = 0;

  constructor(content: SpreadsheetContent) {
    this.sheets = sheetsOf(content);
    this.byPlace = lettersByPlace(this.sheets);
    for (const sheet of this.sheets.toReversed()) this.#byName.set(sheet.name, sheet);
  }

  sheetNamed(name: string): Sheet | undefined {
    return this.#byName.get(name);
  }

  clip({ sheet, from, to }: RangeReference): RangeReference {
    const { rows = [], columns = [] } = this.sheetNamed(sheet) ?? {};
    const end = (first: number, last: number, size: number, spare: number) =>
      last <= size + spare ? last : Math.max(first, size);
    const row = end(from.row, to.row, rows.length, SPARE_ROWS);
    return { sheet, from, to: { row, col: end(from.col, to.col, columns.length, SPARE_COLUMNS) } };
  }

  /** Row by row, each cell through `read`. */
  map<Value>(
    range: RangeReference,
    read: (cell: Cell | undefined, row: SheetRow | undefined) => Value,
  ): Value[][] {
    const { from, to } = this.clip(range);
    const sheet = this.sheetNamed(range.sheet);
    const grid: Value[][] = [];
    for (let row = from.row; row <= to.row; row++) {
      const record = sheet?.rows[row - 1];
      const cells = [read(cellAt(sheet, row, from.col), record)];
      for (let col = from.col + 1; col <= to.col; col++) cells.push(read(cellAt(sheet, row, col), record));
      grid.push(cells);
    }
    return grid;
  }

  /** The same list for all who ask: only for a range whose formulas have all been evaluated. */
  settledGrid(range: RangeReference): Grid {
    const key = keyOf(range);
    let grid = this.#grids.get(key);
    if (grid) return grid;
    if (this.#keptCells > MAX_KEPT_CELLS) {
      this.#grids.clear();
      this.#keptCells = 0;
    }
    grid = this.map(range, operandOf);
    this.#grids.set(key, grid);
    this.#keptCells += grid.length * (grid[0]?.length ?? 0);
    return grid;
  }

  /**
   * The sum of one column's cells, whose formulas have all been evaluated. A running total asks for one row more
   * each time, so the sums on the way are kept.
   */
  sumDown(range: RangeReference): number {
    const { sheet, from, to } = this.clip(range);
    const key = `${from.row},${from.col},${sheet}`;
    const sums = this.#sums.get(key) ?? [0];
    this.#sums.set(key, sums);
    const cells = this.sheetNamed(sheet);
    for (let row = from.row + sums.length - 1; row <= to.row; row++) {
      const value = operandOf(cellAt(cells, row, from.col));
      sums.push((sums.at(-1) ?? 0) + (typeof value === 'number' ? value : 0));
    }
    return sums[to.row - from.row + 1] ?? 0;
  }
}

/** A column is found by its place, whatever its field is called. */
export function cellAt(sheet: Sheet | undefined, row: number, col: number): Cell | undefined {
  const column = sheet?.columns[col - 1];
  if (!sheet || !column) return undefined;
  if (row === 0) {
    // An import names a column by its letter when the workbook's cell was empty, and writes numbers out.
    const { headerName } = column;
    if (headerName === columnLetter(col - 1)) return undefined;
    return String(Number(headerName)) === headerName ? Number(headerName) : headerName;
  }
  const record = sheet.rows[row - 1];
  return record && cellOf(record, column);
}

/** A formula that failed reads as empty. */
export const storedValueOf = (cell: Cell | undefined): PlainCell | PlainCell[][] =>
  isFormulaCell(cell) && cell.error ? null : getCellDisplayValue(cell);

export function operandOf(cell: Cell | undefined): unknown {
  if (typeof cell === 'number') return cell;
  const stored = storedValueOf(cell);
  const value = Array.isArray(stored) ? stored[0]?.[0] : stored;
  if (isStoredDate(value)) return serialOfStoredDate(value);
  // A cleared cell is empty; a formula that gives the empty text is not.
  return cell === '' ? null : (value ?? null);
}

/** A day that was typed or made by TEXT is a date to calculate with, and still its own text. */
export function textOperandOf(cell: Cell | undefined): unknown {
  const stored = storedValueOf(cell);
  return isDayText(stored) ? stored : operandOf(cell);
}

export const operandOrErrorOf = (cell: Cell | undefined): unknown =>
  isFormulaCell(cell) && cell.error ? new FormulaError(cell.error) : operandOf(cell);
