/** The walk over a formula, which forms and spreadsheets share. */
import type { AstExpression, BinaryOperator, ReferenceIdentifier } from '@borgar/fx';
import { attempt, eachCell, FormulaError, toText, toTruth, UnknownNameError } from './formulaValues.ts';

/** An argument may be left empty: IF(a,,1). */
export type FormulaNode = AstExpression | null | undefined;

/** What the formula wants of a reference: its value, its failure as well, or a text to work on. */
export type ReferenceUse = 'value' | 'error' | 'text';

/** What a formula finds around it: the fields of a form, or the cells of a spreadsheet. */
export interface FormulaScope {
  read: (reference: ReferenceIdentifier, use: ReferenceUse) => unknown;
  /** The name is upper-cased. The arguments are not evaluated yet. */
  call: (name: string, args: FormulaNode[]) => unknown;
  compare: (left: unknown, right: unknown) => number;
  /** What an operand counts as. */
  toNumber: (value: unknown) => number;
}

const SIGNS = { '-': -1, '%': 0.01 };

/** Fails with a `FormulaError` or an `UnknownNameError`. */
export function evaluateFormula(node: FormulaNode, scope: FormulaScope): unknown {
  if (!node) return undefined;
  const valueOf = (part: FormulaNode) => evaluateFormula(part, scope);

  switch (node.type) {
    case 'Literal':
      return node.value;
    case 'ErrorLiteral':
      throw new FormulaError(node.value);
    case 'ArrayExpression':
      return node.elements.map((row) => row.map(valueOf));
    case 'ReferenceIdentifier':
      return scope.read(node, 'value');
    case 'UnaryExpression': {
      const { operator } = node;
      const operand = valueOf(node.arguments[0]);
      if (operator === '+') return operand;
      if (operator !== '-' && operator !== '%') throw new UnknownNameError(operator);
      return eachCell([operand], (value) => scope.toNumber(value) * SIGNS[operator]);
    }
    case 'BinaryExpression': {
      const operands = node.arguments.map((part) =>
        node.operator === '&' ? valueAsText(part, scope) : valueOf(part),
      );
      return eachCell(operands, (left, right) => calculate(node.operator, left, right, scope));
    }
    case 'CallExpression':
      return call(node.callee.name.toUpperCase(), node.arguments, scope);
    default:
      throw new UnknownNameError(node.type);
  }
}

/** The value of a part whose failure the formula expects, or that failure. */
export function valueOrError(node: FormulaNode, scope: FormulaScope): unknown {
  return node?.type === 'ReferenceIdentifier'
    ? scope.read(node, 'error')
    : attempt(() => evaluateFormula(node, scope));
}

/** The value of a part that the formula takes as a text. */
export const valueAsText = (node: FormulaNode, scope: FormulaScope): unknown =>
  node?.type === 'ReferenceIdentifier' ? scope.read(node, 'text') : evaluateFormula(node, scope);

function call(name: string, args: FormulaNode[], scope: FormulaScope): unknown {
  const [first, second, third] = args;
  const once = (node: FormulaNode) => attempt(() => evaluateFormula(node, scope));
  if (name === 'IF') {
    const condition = evaluateFormula(first, scope);
    if (Array.isArray(condition)) {
      const branches = [once(second), args.length > 2 ? once(third) : false];
      return eachCell([condition, ...branches], (test, yes, no) => (toTruth(test) ? yes : no));
    }
    if (toTruth(condition)) return evaluateFormula(second, scope);
    return args.length > 2 ? evaluateFormula(third, scope) : false;
  }
  if (name === 'IFERROR') {
    return eachCell([valueOrError(first, scope)], (value) =>
      value instanceof FormulaError ? evaluateFormula(second, scope) : value,
    );
  }
  return scope.call(name, args);
}

function calculate(
  operator: BinaryOperator,
  left: unknown,
  right: unknown,
  { compare, toNumber }: FormulaScope,
): unknown {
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
      throw new UnknownNameError(operator);
  }
}
