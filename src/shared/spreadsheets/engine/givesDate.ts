/** Cells have no number format, so a result that is a date has to be recognised, or it would show as 45382. */
import type { FormulaNode } from '../../formulas/index.ts';
import { isStoredDate } from './cellValues.ts';
import { plainName, rangeOf } from './sheetScope.ts';
import { cellAt, storedValueOf, type Workbook } from './Workbook.ts';

const DATE_FUNCTIONS = new Set(['DATE', 'DATEVALUE', 'EDATE', 'EOMONTH', 'NOW', 'TODAY', 'WORKDAY']);

/** The arguments from which a function takes its answer. */
const SOURCES = new Map(
  Object.entries({
    IF: [1, 2],
    IFERROR: [0],
    IFNA: [0],
    INT: [0],
    MIN: [0, 1],
    MAX: [0, 1],
    MINIFS: [0],
    MAXIFS: [0],
    INDEX: [0],
    XLOOKUP: [2],
  }),
);

/** How far down a range is searched for its first value. */
const SAMPLED_ROWS = 20;

export function givesDate(formula: FormulaNode, workbook: Workbook, ownSheet: string): boolean {
  function holdsDates(node: FormulaNode, columnOffset?: number): boolean {
    const range = rangeOf(node, ownSheet);
    if (!range || (columnOffset === undefined && range.from.col !== range.to.col)) return false;
    const { from, to } = range;
    const sheet = workbook.sheetNamed(range.sheet);
    for (let row = from.row; row <= Math.min(to.row, from.row + SAMPLED_ROWS); row++) {
      const value = storedValueOf(cellAt(sheet, row, from.col + (columnOffset ?? 0)));
      if (typeof value === 'number') return false;
      if (isStoredDate(value)) return true;
    }
    return false;
  }

  function isDate(node: FormulaNode): boolean {
    if (node?.type === 'BinaryExpression') {
      const [left, right] = node.arguments;
      if (node.operator === '+') return isDate(left) !== isDate(right);
      return node.operator === '-' && isDate(left) && !isDate(right);
    }
    if (node?.type !== 'CallExpression') return holdsDates(node);
    const name = plainName(node.callee.name);
    const [, table, column] = node.arguments as FormulaNode[];
    if (name === 'VLOOKUP') return column?.type === 'Literal' && holdsDates(table, Number(column.value) - 1);
    return DATE_FUNCTIONS.has(name) || (SOURCES.get(name) ?? []).some((at) => isDate(node.arguments[at]));
  }

  return isDate(formula);
}
