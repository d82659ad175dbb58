/** What kind of number a formula gives: a sum of money, or a share of one. Columns of such formulas are shown so. */
import type { FormulaNode } from '../../formulas/index.ts';
import type { Sheet, SheetColumn } from '../content.ts';
import { isFormulaCell } from '../content.ts';
import { parseSheetFormula } from './references.ts';
import { plainName, rangeOf } from './sheetScope.ts';

type Unit = Extract<SheetColumn['type'], 'currency' | 'percent'> | undefined;

/** Functions that give back what they are given, and the arguments that count. */
const SOURCES = new Map(
  Object.entries({ IF: [1, 2], IFERROR: [0], ROUND: [0], SUM: [0], AVERAGE: [0], MIN: [0], MAX: [0] }),
);

function unitOf(node: FormulaNode, sheets: Sheet[], own: Sheet): Unit {
  const unit = (part: FormulaNode) => unitOf(part, sheets, own);
  if (node?.type === 'BinaryExpression') {
    const [left, right] = node.arguments.map(unit);
    if (node.operator === '/') return left === 'currency' && right === 'currency' ? 'percent' : left;
    if (node.operator === '*') return [left, right].includes('currency') ? 'currency' : undefined;
    return ['+', '-'].includes(node.operator) && left === right ? left : undefined;
  }
  if (node?.type === 'CallExpression') {
    const name = plainName(node.callee.name);
    if (name === 'VLOOKUP') return undefined;
    return (SOURCES.get(name) ?? []).map((at) => unit(node.arguments[at])).find(Boolean);
  }
  const range = rangeOf(node, own.name);
  const type = range && sheets.find(({ name }) => name === range.sheet)?.columns[range.from.col - 1]?.type;
  return type === 'currency' || type === 'percent' ? type : undefined;
}

/** Gives a type to columns without one whose formulas all agree. From left to right, as formulas build on each other. */
export function typeColumnsByFormulas(sheets: Sheet[]): void {
  for (const sheet of sheets) {
    for (const column of sheet.columns) {
      if (column.type) continue;
      const cells = sheet.rows.map((row) => row[column.field]);
      if (cells.some((cell) => typeof cell === 'number')) continue;
      const units = () =>
        cells.filter(isFormulaCell).map(({ formula }) => unitOfText(formula, sheets, sheet));
      const [unit] = units();
      if (!unit) continue;
      // The column's own total names it.
      column.type = unit;
      if (units().some((other) => other !== unit)) delete column.type;
    }
  }
}

function unitOfText(formula: string, sheets: Sheet[], own: Sheet): Unit {
  try {
    return unitOf(parseSheetFormula(formula), sheets, own);
  } catch {
    return undefined;
  }
}
