/** Sums, conditions and look-ups. The library's own heed case, know no patterns, or are missing. */
import {
  eachCell,
  FORMULA_FUNCTIONS,
  FormulaError,
  type FormulaFunction,
  single,
  toNumber,
  toText,
  toTruth,
} from '../../formulas/index.ts';
import { cellsOf, compareCells, fail, type Grid, gridOf, isBlank, perRange } from './cellValues.ts';
import { lastPositionUpTo, positionsMeeting, positionsOf } from './matching.ts';

const { SUM, AVERAGE, MIN, MAX, AND, OR } = FORMULA_FUNCTIONS;

/**
 * Texts, blanks and truth values are passed over, but the first error among the cells is thrown in
 * place of a result.
 */
function numbersAmong(cells: unknown[]): number[] {
  const numbers: number[] = [];
  for (const cell of cells) {
    if (typeof cell === 'number') numbers.push(cell);
    else if (cell instanceof FormulaError) throw cell;
  }
  return numbers;
}

/**
 * Kept per list of cells, which works because cellsOf hands out the same list for the same grid.
 */
const numbersOfCells = perRange(numbersAmong);

/** A text in a range is no number, even when it looks like one. */
export const numbersOf = (value: unknown): unknown =>
  Array.isArray(value) ? numbersOfCells(cellsOf(value)) : value;

const allCells = (args: unknown[]): unknown[] => ([] as unknown[]).concat(...args.map(cellsOf));

const truthValues = (args: unknown[]) =>
  allCells(args).filter((cell) => !isBlank(cell) && typeof cell !== 'string');

/** `pairs` are range, condition, range, condition. A list of conditions gives a list of answers. */
function where(pairs: unknown[], answer: (positions: number[]) => unknown): unknown {
  const ranges = pairs.filter((_, index) => index % 2 === 0).map(cellsOf);
  const conditions = pairs.filter((_, index) => index % 2 === 1);
  if (ranges.length === 0 || ranges.length !== conditions.length) fail('#VALUE!');
  return eachCell(conditions, (...each) => {
    const met = ranges.map((cells, at) => positionsMeeting(cells, each[at]));
    // Starting from the smallest set keeps the checks few: with sets of 3 and 5000 positions, 3
    // are tested. The answer stays in rising order because the sets were filled that way.
    const [fewest = new Set<number>(), ...others] = met.toSorted((a, b) => a.size - b.size);
    return answer([...fewest].filter((position) => others.every((positions) => positions.has(position))));
  });
}

/**
 * Positions found in the condition ranges are applied to `values` by the same count. One past the
 * end reads as undefined, which numbersAmong skips, and an error in a value that is not matched
 * has no effect.
 */
function overMatches(aggregate: FormulaFunction): FormulaFunction {
  return (values, ...pairs) => {
    const cells = cellsOf(values);
    if (!Array.isArray(values) && cellsOf(pairs[0]).length > 1) fail('#VALUE!');
    return where(pairs, (positions) => aggregate(numbersAmong(positions.map((position) => cells[position]))));
  };
}

const countMatches: FormulaFunction = (...pairs) => where(pairs, (positions) => positions.length);

/**
 * Must give the same list for the same table: positionsOf keeps its index by value under that
 * list, so a fresh one for each VLOOKUP would have to be indexed again.
 */
const firstColumn = perRange((grid: Grid) => grid.map((row) => row[0]));
const transposed = perRange((grid: Grid): Grid =>
  (grid[0] ?? []).map((_, col) => grid.map((row) => row[col])),
);

/**
 * Gives a position from 0. Among 10, 20, 30 a wanted 25 gives 1 with order 1, which expects rising
 * cells, and #N/A with order 0. A negative order expects falling cells.
 */
function match(wanted: unknown, cells: unknown[], order: number): number {
  const value = single(wanted);
  const position =
    order === 0 ? positionsOf(cells, value)[0] : lastPositionUpTo(cells, value, order > 0 ? 1 : -1);
  return position ?? fail('#N/A');
}

function lookUpInRows(table: Grid, wanted: unknown, column: unknown, sorted: unknown[]): unknown {
  // Without a last argument the first column is taken as sorted, and the last value not beyond the
  // wanted one is accepted.
  const order = sorted.length === 0 || toTruth(sorted[0]) ? 1 : 0;
  return eachCell([wanted, column], (value, number) => {
    const index = Math.trunc(toNumber(number)) - 1;
    if (index < 0) fail('#VALUE!');
    const row = table[match(value, firstColumn(table), order)] ?? [];
    return index < row.length ? row[index] : fail('#REF!');
  });
}

const unwrapped = (grid: Grid): unknown => (grid.length === 1 && grid[0]?.length === 1 ? grid[0][0] : grid);

function index(range: unknown, first: unknown, second: unknown): unknown {
  const grid = gridOf(range);
  // In a range of one row a lone number counts columns: INDEX(A1:E1, 3) becomes row 1, column 3.
  const places = grid.length === 1 && isBlank(second) ? [1, first] : [first, second];
  return eachCell(places, (rowNumber, colNumber) => {
    const [row, col] = [Math.trunc(toNumber(rowNumber)), Math.trunc(toNumber(colNumber))];
    if (row < 0 || col < 0 || row > grid.length || col > (grid[0]?.length ?? 0)) fail('#REF!');
    // 0 stands for all.
    const rows = row === 0 ? grid : grid.slice(row - 1, row);
    return unwrapped(col === 0 ? rows : rows.map((cells) => [cells[col - 1]]));
  });
}

/** `mode`: 0 equal, -1 or else the next smaller, 1 or else the next larger, 2 a pattern. */
function findAnywhere(
  wanted: unknown,
  cells: unknown[],
  mode: number,
  isFromEnd: boolean,
): number | undefined {
  const value = single(wanted);
  let best = positionsOf(cells, value, mode === 2).at(isFromEnd ? -1 : 0);
  if (best !== undefined || Math.abs(mode) !== 1) return best;
  // The cells need not be sorted, so the whole list is gone through. For 25 among 30, 10, 20 with
  // mode -1, 30 is skipped, 10 is taken, and 20 replaces it as the closer one.
  for (const [position, cell] of cells.entries()) {
    if (typeof cell !== typeof value || compareCells(cell, value) * mode < 0) continue;
    if (best === undefined || compareCells(cell, cells[best]) * mode < 0) best = position;
  }
  return best;
}

export const RANGE_FUNCTIONS = {
  SUM: (...args) => SUM(args.map(numbersOf)),
  AVERAGE: (...args) => AVERAGE(args.map(numbersOf)),
  MIN: (...args) => MIN(args.map(numbersOf)),
  MAX: (...args) => MAX(args.map(numbersOf)),
  COUNT: (...args) => allCells(args).filter((cell) => typeof cell === 'number').length,
  COUNTA: (...args) => allCells(args).filter((cell) => !isBlank(cell)).length,
  // The empty condition meets blank cells and the empty text alike, so a formula that gives "" is
  // counted here and by COUNTA too.
  COUNTBLANK: (range) => countMatches(range, ''),
  SUMPRODUCT: (...args) => {
    const [first = [], ...others] = args.map(cellsOf);
    if (others.some((cells) => cells.length !== first.length)) fail('#VALUE!');
    // Anything but a number counts as 0 and wipes out its product: 2, 3 times 10, "x" gives 20 +
    // 0.
    const factor = (cell: unknown) => (typeof single(cell) === 'number' ? (cell as number) : 0);
    return SUM(
      first.map((cell, at) => others.reduce((product, cells) => product * factor(cells[at]), factor(cell))),
    );
  },
  AND: (...args) => AND(truthValues(args)),
  OR: (...args) => OR(truthValues(args)),
  XOR: (...args) => truthValues(args).filter(toTruth).length % 2 === 1,
  CONCAT: (...args) => allCells(args).map(toText).join(''),
  TEXTJOIN: (separator, skipEmpty, ...args) =>
    allCells(args)
      .map(toText)
      .filter((text) => text !== '' || !toTruth(skipEmpty))
      .join(toText(separator)),

  COUNTIF: countMatches,
  COUNTIFS: countMatches,
  // The values come last here but first in overMatches; left out, they are the tested range
  // itself.
  SUMIF: (range, condition, values = range) => overMatches(SUM)(values, range, condition),
  AVERAGEIF: (range, condition, values = range) => overMatches(AVERAGE)(values, range, condition),
  SUMIFS: overMatches(SUM),
  AVERAGEIFS: overMatches(AVERAGE),
  MINIFS: overMatches(MIN),
  MAXIFS: overMatches(MAX),

  VLOOKUP: (wanted, table, column, ...sorted) => lookUpInRows(gridOf(table), wanted, column, sorted),
  HLOOKUP: (wanted, table, row, ...sorted) => lookUpInRows(transposed(gridOf(table)), wanted, row, sorted),
  MATCH: (wanted, range, ...order) =>
    eachCell(
      [wanted],
      (value) => match(value, cellsOf(range), order.length > 0 ? toNumber(order[0]) : 1) + 1,
    ),
  LOOKUP: (wanted, range, results) => {
    const grid = gridOf(range);
    if (results !== undefined) return cellsOf(results)[match(wanted, cellsOf(grid), 1)];
    // A table wider than it is high is searched along its first row and answers from its last;
    // otherwise its first and last columns serve. Transposing 2 rows of 5 gives 5 rows of 2.
    const table = (grid[0]?.length ?? 0) > grid.length ? transposed(grid) : grid;
    return lookUpInRows(table, wanted, table[0]?.length, []);
  },
  XLOOKUP: (wanted, range, results, otherwise, mode, direction) =>
    eachCell([wanted], (value) => {
      const position = findAnywhere(value, cellsOf(range), toNumber(mode), toNumber(direction) === -1);
      if (position === undefined) return otherwise === undefined ? fail('#N/A') : otherwise;
      // Positions count from 0, index from 1. A range of several rows picks that whole row of
      // `results`; a range in one row picks the column.
      return gridOf(range).length > 1 ? index(results, position + 1, 0) : index(results, 0, position + 1);
    }),
  INDEX: index,
  FILTER: (range, conditions, otherwise) => {
    // Conditions in one row choose columns, unless there are as many of them as the range has
    // rows: three beside A1:C5 keep or drop its columns.
    const isByColumn = gridOf(conditions).length === 1 && gridOf(range).length !== cellsOf(conditions).length;
    const lines = isByColumn ? transposed(gridOf(range)) : gridOf(range);
    const kept = lines.filter((_, at) => toTruth(cellsOf(conditions)[at]));
    if (kept.length === 0) return otherwise ?? fail('#CALC!');
    return isByColumn ? transposed(kept) : kept;
  },
  TRANSPOSE: (range) => transposed(gridOf(range)),
  ROWS: (range) => gridOf(range).length,
  COLUMNS: (range) => gridOf(range)[0]?.length ?? 0,
} satisfies Record<string, FormulaFunction>;
