import { parse, tokenize, type AstExpression } from '@borgar/fx';

const OPERATORS: ReadonlySet<string> = new Set([
  '+', '-', '*', '/', '^', '&', '%', '=', '<>', '<', '>', '<=', '>=',
]); // prettier-ignore

/**
 * Reads a spreadsheet formula over names. Whatever would need a sheet around it (cells, ranges, array
 * braces) is refused here, so that the owner hears of it before a value is asked for.
 */
export function parseFormula(formula: string): AstExpression {
  const root = parse(tokenize(formula));
  for (const node of walk(root)) {
    const isKnown =
      node.type === 'Literal' ||
      (node.type === 'ReferenceIdentifier' && node.kind === 'name') ||
      node.type === 'CallExpression' ||
      ((node.type === 'UnaryExpression' || node.type === 'BinaryExpression') && OPERATORS.has(node.operator));
    if (!isKnown) throw new Error('Invalid expression');
  }
  return root;
}

/** Every part of a formula, in the order in which it is written. */
export function* walk(node: AstExpression): Generator<AstExpression> {
  yield node;
  if (!('arguments' in node)) return;
  for (const argument of node.arguments) {
    // An argument may be left empty: IF(a,,1).
    if (argument as AstExpression | null) yield* walk(argument);
  }
}
