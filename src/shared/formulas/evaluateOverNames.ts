import type { AstExpression } from '@borgar/fx';
import { evaluateFormula, type FormulaScope } from './evaluateFormula.ts';
import { FORMULA_FUNCTIONS } from './formulaFunctions.ts';
import { asWritten, FormulaError, single, toNumber, toText } from './formulaValues.ts';

const isFunctionName = (name: string): name is keyof typeof FORMULA_FUNCTIONS =>
  Object.hasOwn(FORMULA_FUNCTIONS, name);

/** The value of a formula that was read with `parseFormula`. Fails with a `FormulaError`. */
export function evaluateOverNames(formula: AstExpression, readName: (name: string) => unknown): unknown {
  const scope: FormulaScope = {
    read: ({ value }) => readName(value),
    call(name, args) {
      if (!isFunctionName(name)) throw new FormulaError('#NAME?');
      const values = args.map((argument) => evaluateFormula(argument, scope));
      return FORMULA_FUNCTIONS[name](...(values as [unknown, unknown]));
    },
    compare,
    toNumber,
  };
  return single(evaluateFormula(formula, scope));
}

/** Numbers by size, also one that was typed as a text; everything else by its text without regard to case. */
function compare(left: unknown, right: unknown): number {
  const [a, b] = [single(left), single(right)];
  if (typeof a !== 'string' || typeof b !== 'string') {
    const [x, y] = [Number(a), Number(b)];
    if (!Number.isNaN(x) && !Number.isNaN(y)) return asWritten(x) - asWritten(y);
  }
  const [x, y] = [toText(a).toLowerCase(), toText(b).toLowerCase()];
  return x < y ? -1 : x > y ? 1 : 0;
}
