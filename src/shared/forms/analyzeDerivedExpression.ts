import { FORMULA_FUNCTIONS, parseFormula, walk } from '../formulas/index.ts';
import { normalizeFormula } from './normalizeFormula.ts';

/** What a derived expression may call. */
export const RICH_FORM_FUNCTIONS: ReadonlySet<string> = new Set([
  ...Object.keys(FORMULA_FUNCTIONS),
  'IF',
  'IFERROR',
]);

export interface ExpressionAnalysis {
  /** The names that it uses, each once. Empty when it cannot be used. */
  references: string[];
  functions: string[];
  error?: string;
}

/** Checks an expression before anybody has to answer for it. */
export function analyzeDerivedExpression(expression: string): ExpressionAnalysis {
  if (expression.trim() === '') return { references: [], functions: [], error: 'Expression is empty' };
  const { formula, aliases, functions } = normalizeFormula(expression);
  const unknown = functions.find((name) => !RICH_FORM_FUNCTIONS.has(name));
  if (unknown) return { references: [], functions: [], error: `Unsupported function: ${unknown}` };
  try {
    const names = [...walk(parseFormula(formula))].flatMap((node) =>
      node.type === 'ReferenceIdentifier' ? (aliases[node.value] ?? []) : [],
    );
    return { references: [...new Set(names)], functions };
  } catch (err) {
    const message = err instanceof Error && err.message ? err.message : 'Invalid expression';
    return { references: [], functions, error: message };
  }
}
