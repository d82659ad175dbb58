/*
 * Computes a formula over the form's values and gives either a plain value or null with an error
 * text. The expression is analyzed first, then normalized into a formula with aliases, and each
 * alias that the evaluator looks up is led back to its dotted path in the values. What parsing or
 * evaluating throws becomes an error text as well.
 */
import { evaluateOverNames, FormulaError, parseFormula } from '#shared/formulas/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { analyzeDerivedExpression } from '#shared/forms/index.ts';
import { normalizeFormula } from '#shared/forms/index.ts';

type DerivedResult = { value: number | string | boolean } | { value: null; error: string };

/** The value at a dotted path. Through a list of rows it gives the column of that name. */
export function getPath(values: Record<string, unknown>, path: string): unknown {
  const [first = '', ...rest] = path.split('.');
  // Own members only, so a path such as "toString" does not find an inherited function.
  const member = (record: unknown, key: string) =>
    isRecord(record) && Object.hasOwn(record, key) ? record[key] : undefined;
  // A row without the key gives undefined rather than being skipped, so two columns of one list
  // stay aligned by row.
  return rest.reduce<unknown>(
    (value, key) => (Array.isArray(value) ? value.map((row) => member(row, key)) : member(value, key)),
    member(values, first),
  );
}

/** Computes a derived value from what the form holds now. */
export function evaluateDerivedExpression(
  expression: string,
  values: Record<string, unknown>,
): DerivedResult {
  const { error } = analyzeDerivedExpression(expression);
  if (error !== undefined) return { value: null, error };
  try {
    const { formula, aliases } = normalizeFormula(expression);
    const result = evaluateOverNames(parseFormula(formula), (alias) => getPath(values, aliases[alias] ?? ''));
    return toResult(result);
  } catch (err) {
    const error = err instanceof FormulaError ? err.code : err instanceof Error ? err.message : '';
    return { value: null, error: error || '#ERROR!' };
  }
}

function toResult(result: unknown): DerivedResult {
  // A formula that comes to nothing counts as 0.
  const plain = result ?? 0;
  if (typeof plain === 'number' && !Number.isFinite(plain)) return { value: null, error: '#NUM!' };
  if (typeof plain === 'number' || typeof plain === 'string' || typeof plain === 'boolean') {
    return { value: plain };
  }
  return { value: null, error: '#VALUE!' };
}
