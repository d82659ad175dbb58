import type { AstExpression, BinaryOperator } from '@borgar/fx';
import { FORMULA_FUNCTIONS } from './formulaFunctions.ts';
import { FormulaError, single, toNumber, toText, toTruth } from './formulaValues.ts';

const isFunctionName = (name: string): name is keyof typeof FORMULA_FUNCTIONS =>
  Object.hasOwn(FORMULA_FUNCTIONS, name);

/** The value of a formula that was read with `parseFormula`. Fails with a `FormulaError`. */
export function evaluateFormula(
  node: AstExpression | null | undefined,
  readName: (name: string) => unknown,
): unknown {
  const valueOf = (part: AstExpression | null | undefined) => evaluateFormula(part, readName);
  if (!node) return undefined;

  switch (node.type) {
    case 'Literal':
      return node.value;
    case 'ReferenceIdentifier':
      return readName(node.value);
    case 'UnaryExpression': {
      const factor = { '-': -1, '%': 0.01, '+': 1, '#': 1, '@': 1 }[node.operator];
      return eachRow([valueOf(node.arguments[0])], (value) => toNumber(value) * factor);
    }
    case 'BinaryExpression':
      return eachRow(node.arguments.map(valueOf), (left, right) => calculate(node.operator, left, right));
    case 'CallExpression': {
      const { name } = node.callee;
      const [first, second, third] = node.arguments;
      if (name === 'IF') {
        const isTrue = toTruth(valueOf(first));
        return isTrue ? valueOf(second) : node.arguments.length > 2 ? valueOf(third) : false;
      }
      if (name === 'IFERROR') {
        try {
          return valueOf(first);
        } catch (err) {
          if (err instanceof FormulaError) return valueOf(second);
          throw err;
        }
      }
      if (!isFunctionName(name)) throw new FormulaError('#NAME?');
      return FORMULA_FUNCTIONS[name](...(node.arguments.map(valueOf) as [unknown, unknown]));
    }
    default:
      throw new FormulaError('#VALUE!');
  }
}

/** A column in a calculation stands for each of its rows: `SUM(lines.price * 1.2)` adds up all of them. */
function eachRow(operands: unknown[], calculateRow: (...row: unknown[]) => unknown): unknown {
  const rows = Math.max(0, ...operands.filter(Array.isArray).map(({ length }) => length));
  if (!operands.some(Array.isArray)) return calculateRow(...operands);
  return Array.from({ length: rows }, (_, row) =>
    calculateRow(...operands.map((operand) => (Array.isArray(operand) ? operand[row] : operand))),
  );
}

function calculate(operator: BinaryOperator, left: unknown, right: unknown): unknown {
  switch (operator) {
    case '+':
      return toNumber(left) + toNumber(right);
    case '-':
      return toNumber(left) - toNumber(right);
    case '*':
      return toNumber(left) * toNumber(right);
    case '/': {
      const divisor = toNumber(right);
      if (divisor === 0) throw new FormulaError('#DIV/0!');
      return toNumber(left) / divisor;
    }
    case '^':
      return toNumber(left) ** toNumber(right);
    case '&':
      return toText(left) + toText(right);
    case '=':
      return compare(left, right) === 0;
    case '<>':
      return compare(left, right) !== 0;
    case '<':
      return compare(left, right) < 0;
    case '>':
      return compare(left, right) > 0;
    case '<=':
      return compare(left, right) <= 0;
    case '>=':
      return compare(left, right) >= 0;
    default:
      throw new FormulaError('#VALUE!');
  }
}

/** Numbers by size, everything else by its text without regard to case. */
function compare(left: unknown, right: unknown): number {
  const [a, b] = [single(left), single(right)];
  if (typeof a !== 'string' || typeof b !== 'string') {
    const [x, y] = [Number(a), Number(b)];
    if (!Number.isNaN(x) && !Number.isNaN(y)) return x - y;
  }
  const [x, y] = [toText(a).toLowerCase(), toText(b).toLowerCase()];
  return x < y ? -1 : x > y ? 1 : 0;
}
