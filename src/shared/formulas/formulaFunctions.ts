import { asWritten, flattenToNumbers, FormulaError, toNumber, toTruth } from './formulaValues.ts';

export type FormulaFunction = (...args: unknown[]) => unknown;

const add = (numbers: number[]): number => numbers.reduce((total, number) => total + number, 0);

/** One number for each row: a cell without one counts as 0, or every later row would meet the wrong partner. */
const column = (value: unknown): number[] =>
  (Array.isArray(value) ? value : [value]).map((cell) => flattenToNumbers(cell)[0] ?? 0);

/** Rounds what the owner reads, not its binary form: 2.555 to two places is 2.56. */
function roundTo(round: (value: number) => number): FormulaFunction {
  const shift = (value: number, places: number) => {
    const [digits, exponent = '0'] = String(value).split('e');
    return Number(`${digits}e${Number(exponent) + places}`);
  };
  return (value, digits = 0) => {
    const number = asWritten(toNumber(value));
    const places = Math.trunc(toNumber(digits));
    return Math.sign(number) * shift(round(shift(Math.abs(number), places)), -places);
  };
}

function extreme(pick: (a: number, b: number) => number): FormulaFunction {
  return (...args) => {
    const numbers = flattenToNumbers(args);
    return numbers.reduce((best, number) => pick(best, number), numbers[0] ?? 0);
  };
}

/** What every formula may call, besides IF and IFERROR, which evaluate only the argument that they give. */
export const FORMULA_FUNCTIONS = {
  SUM: (...args) => add(flattenToNumbers(args)),
  MIN: extreme(Math.min),
  MAX: extreme(Math.max),
  SUMPRODUCT: (left, right) => {
    const factors = column(right);
    return add(column(left).map((number, row) => number * (factors[row] ?? 0)));
  },
  AVERAGE: (...args) => {
    const numbers = flattenToNumbers(args);
    if (numbers.length === 0) throw new FormulaError('#DIV/0!');
    return add(numbers) / numbers.length;
  },
  COUNT: (...args) => flattenToNumbers(args).length,
  ABS: (value) => Math.abs(toNumber(value)),
  INT: (value) => Math.floor(asWritten(toNumber(value))),
  MOD: (value, divisor) => {
    const [number, by] = [toNumber(value), toNumber(divisor)];
    if (by === 0) throw new FormulaError('#DIV/0!');
    return number - by * Math.floor(number / by);
  },
  ROUND: roundTo(Math.round),
  ROUNDUP: roundTo(Math.ceil),
  ROUNDDOWN: roundTo(Math.floor),
  AND: (...args) => args.flat().every(toTruth),
  OR: (...args) => args.flat().some(toTruth),
  NOT: (value) => !toTruth(value),
} satisfies Record<string, FormulaFunction>;
