/** What a formula finds around its cell: other cells, and the functions that need more than values. */
import {
  eachCell,
  evaluateFormula,
  FormulaError,
  type FormulaNode,
  type FormulaScope,
  type ReferenceUse,
  toNumber,
  toTruth,
  UnknownNameError,
  valueAsText,
  valueOrError,
} from '../../formulas/index.ts';
import { type Cell, HIDDEN_ROW, isFormulaCell, type SheetRow } from '../content.ts';
import { compareCells, fail, type Grid, perRange } from './cellValues.ts';
import { type CellReference, isOneCell, parseReference, type RangeReference } from './references.ts';
import { findFunction, numberIn } from './sheetFunctions.ts';
import { cellAt, operandOf, operandOrErrorOf, textOperandOf, type Workbook } from './Workbook.ts';

/**
 * `read` picks one of these by the use that the evaluator asks for, so one reference can be read
 * in three ways.
 */
const OPERANDS = { value: operandOf, error: operandOrErrorOf, text: textOperandOf };

/**
 * For these names `call` reads each argument with `valueAsText` instead of evaluating it as a
 * plain value.
 */
const TAKES_TEXTS = new Set(
  'CONCAT CONCATENATE TEXTJOIN LEFT RIGHT MID LEN TRIM FIND SEARCH SUBSTITUTE REPLACE EXACT'.split(' '),
);

/** In the order of SUBTOTAL's numbers. No others take one place on a run of sheets. */
export const AGGREGATES = 'AVERAGE COUNT COUNTA MAX MIN PRODUCT STDEV STDEVP SUM VAR VARP'.split(' ');

const isMissing = (value: unknown) => value instanceof FormulaError && value.code === '#N/A';

/** The tests that answer for a failed argument instead of failing with it. */
const ERROR_TESTS = new Map<string, (value: unknown) => unknown>([
  ['ISERROR', (value) => value instanceof FormulaError],
  ['ISERR', (value) => value instanceof FormulaError && !isMissing(value)],
  ['ISNA', isMissing],
  ['ISBLANK', (value) => value === null],
  ['ISNUMBER', (value) => typeof value === 'number'],
  ['ISTEXT', (value) => typeof value === 'string'],
  ['ISLOGICAL', (value) => typeof value === 'boolean'],
]);

/** A share of the total in every row must not add the column up every time. */
const resultsOver = perRange<Grid, Map<string, unknown>>(() => new Map());

/** Newer functions carry a prefix in a workbook's file. */
export const plainName = (name: string): string => name.toUpperCase().replace(/^(?:_XL\w\w\.)+/, '');

/**
 * Also null for an absent node, so callers may pass an argument that was never written, as in
 * `SUM()`.
 */
export function rangeOf(node: FormulaNode, ownSheet: string): RangeReference | null {
  const isRange = node?.type === 'ReferenceIdentifier' && (node.kind === 'range' || node.kind === 'beam');
  return isRange ? parseReference(node.value, ownSheet) : null;
}

/**
 * Both ends count as inside. The comparison relies on `from` being the top left corner, which
 * `parseReference` sees to by swapping reversed ends.
 */
export const covers = ({ sheet, from, to }: RangeReference, cell: CellReference): boolean =>
  sheet === cell.sheet &&
  from.row <= cell.row &&
  cell.row <= to.row &&
  from.col <= cell.col &&
  cell.col <= to.col;

/**
 * Nested arguments are evaluated with this same scope, so at any depth they are read as seen from
 * `here`.
 */
export function sheetScope(workbook: Workbook, here: CellReference): FormulaScope {
  const scope: FormulaScope = { read, call, compare: compareCells, toNumber: numberIn };
  const valueOf = (node: FormulaNode) => evaluateFormula(node, scope);
  return scope;

  function read(node: FormulaNode, use: ReferenceUse): unknown {
    const range = rangeOf(node, here.sheet);
    if (!range) throw new UnknownNameError();
    const operand = OPERANDS[use];
    // A single cell gives its bare value, not a grid of one.
    if (isOneCell(range))
      return operand(cellAt(workbook.sheetNamed(range.sheet), range.from.row, range.from.col));
    // `settledGrid` takes no operand, so it serves plain values only. A range that holds the
    // formula's own cell goes through `map` even for those.
    return use !== 'value' || covers(range, here)
      ? workbook.map(range, operand)
      : workbook.settledGrid(range);
  }

  function call(writtenName: string, args: FormulaNode[]): unknown {
    const name = plainName(writtenName);
    const [first, ...rest] = args;
    const test = ERROR_TESTS.get(name);
    // `valueOrError` hands a failure over as a value. Evaluating the argument with `valueOf` would
    // fail the whole formula before the test could answer.
    if (test) return eachCell([valueOrError(first, scope)], test);

    // Arguments arrive unevaluated, so the cases below can leave the branches that they don't
    // choose unread.
    switch (name) {
      case 'IFNA':
        return eachCell([valueOrError(first, scope)], (value) =>
          isMissing(value) ? valueOf(rest[0]) : value,
        );
      case 'IFS':
        return firstCase(args, toTruth);
      case 'SWITCH': {
        const value = valueOf(first);
        return firstCase(rest, (candidate) => compareCells(value, candidate) === 0);
      }
      case 'CHOOSE':
        // The choice counts from 1 and loses its fraction: 2.9 becomes 2 and takes `rest[1]`. Zero
        // or a number past the last choice finds nothing and gives #VALUE!.
        return valueOf(rest[Math.trunc(toNumber(valueOf(first))) - 1] ?? fail('#VALUE!'));
      case 'ROW':
      case 'COLUMN':
        return position(name === 'ROW' ? 'row' : 'col', first);
      case 'SUBTOTAL':
        return subtotal(toNumber(valueOf(first)), rest);
      case 'SUM': {
        const range = rest.length === 0 ? rangeOf(first, here.sheet) : null;
        const isColumn = range && range.from.col === range.to.col && !isOneCell(range);
        // Only a lone range, one column wide and longer than a cell, goes to `sumDown`:
        // `SUM(A1:A9)` standing in B1 does, `SUM(A1:B9)` does not. If the range covers the
        // formula's own cell, the general way is taken.
        return isColumn && !covers(range, here) ? workbook.sumDown(range) : apply(name, args, valueOf);
      }
      default:
        return apply(name, args, TAKES_TEXTS.has(name) ? (node) => valueAsText(node, scope) : valueOf);
    }
  }

  function apply(name: string, args: FormulaNode[], argumentOf: (node: FormulaNode) => unknown): unknown {
    const run = findFunction(name);
    if (!run) throw new UnknownNameError(name);
    const values = args.map(argumentOf);
    // Results are kept by grid and function name alone. A second argument would not show in that
    // key, so such calls are run each time.
    if (values.length !== 1 || !Array.isArray(values[0])) return run(...values);
    const results = resultsOver(values[0] as Grid);
    // `has` lets any stored result count, even an empty one. If `run` throws, nothing is stored.
    if (!results.has(name)) results.set(name, run(...values));
    return results.get(name);
  }

  /** `cases` are test, result, test, result, and perhaps a last result for all else. */
  function firstCase(cases: FormulaNode[], holds: (value: unknown) => boolean): unknown {
    // Stops before an unpaired last node: of five nodes, 0 and 2 are tests, and 4 is left as the
    // result for all else.
    for (let at = 0; at + 1 < cases.length; at += 2)
      if (holds(valueOf(cases[at]))) return valueOf(cases[at + 1]);
    return cases.length % 2 === 1 ? valueOf(cases.at(-1)) : fail('#N/A');
  }

  function position(axis: 'row' | 'col', node: FormulaNode): unknown {
    if (!node) return here[axis];
    // Clipped before the list is built, because `parseReference` ends a whole column at `MAX_ROWS
    // + 1`.
    const { from, to } = workbook.clip(rangeOf(node, here.sheet) ?? fail('#VALUE!'));
    const numbers = Array.from({ length: to[axis] - from[axis] + 1 }, (_, index) => from[axis] + index);
    if (numbers.length === 1) return numbers[0];
    // The list lies the way its axis runs: for B2:C4, `COLUMN` gives [[2, 3]] and `ROW` gives
    // [[2], [3], [4]].
    return axis === 'col' ? [numbers] : numbers.map((number) => [number]);
  }

  /** Above 100 it leaves out hidden rows, and always other subtotals. */
  function subtotal(kind: number, args: FormulaNode[]): unknown {
    // The formula's text decides, so a cell that merely adds something to a `SUBTOTAL(` is left
    // out whole. Otherwise its rows would count twice.
    const isLeftOut = (cell: Cell | undefined, row: SheetRow | undefined) =>
      (kind > 100 && row?.[HIDDEN_ROW] === true) ||
      (isFormulaCell(cell) && /\bSUBTOTAL\(/i.test(cell.formula));
    // 9 and 109 both come to index 8, `SUM`; only the hidden rows differ. 0, 12 or 100 finds no
    // name and gives #VALUE!.
    return apply(AGGREGATES[(kind % 100) - 1] ?? fail('#VALUE!'), args, (node) => {
      const range = rangeOf(node, here.sheet);
      if (!range) return valueOf(node);
      return workbook.map(range, (cell, row) => (isLeftOut(cell, row) ? null : operandOf(cell)));
    });
  }
}
