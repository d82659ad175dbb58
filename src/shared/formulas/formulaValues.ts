import { isRecord } from '../isRecord.ts';

/** A failure with a spreadsheet's own name for it, such as "#DIV/0!". */
export class FormulaError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.name = 'FormulaError';
    this.code = code;
  }
}

/** A function, name or notation that is not known here. IFERROR does not hide it behind a plausible value. */
export class UnknownNameError extends Error {}

/** More cells than any sheet here has: two crossed ranges could ask for billions. */
const MAX_CALCULATED_CELLS = 4_000_000;

/** An amount with a unit counts as its number. */
const amountOf = (value: unknown): unknown => (isRecord(value) && 'value' in value ? value.value : value);

/** The one value that is meant where a whole column stands; a column of several rows means none. */
export function single(value: unknown): unknown {
  if (value instanceof FormulaError) throw value;
  if (!Array.isArray(value)) return amountOf(value) ?? null;
  if (value.length > 1) throw new FormulaError('#VALUE!');
  return single(value[0]);
}

/** What is left empty counts as 0, as an empty cell does. */
export function toNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  const plain = single(value) ?? 0;
  const number = typeof plain === 'string' ? Number(plain) : plain;
  if (typeof number === 'boolean') return number ? 1 : 0;
  if (typeof number !== 'number' || Number.isNaN(number)) throw new FormulaError('#VALUE!');
  return number;
}

export function toTruth(value: unknown): boolean {
  const plain = single(value);
  return typeof plain === 'string' && /^(?:true|false)$/i.test(plain)
    ? plain.toLowerCase() === 'true'
    : toNumber(plain) !== 0;
}

export function toText(value: unknown): string {
  const plain = single(value) ?? '';
  if (typeof plain === 'boolean') return plain ? 'TRUE' : 'FALSE';
  if (typeof plain === 'number') return String(asWritten(plain));
  if (typeof plain === 'string') return plain;
  throw new FormulaError('#VALUE!');
}

/** The 15 digits that a spreadsheet keeps: 0.1 + 0.2 is 0.3. */
export const asWritten = (number: number): number =>
  Number.isInteger(number) ? number : Number(number.toPrecision(15));

/** All numbers in a value, whatever it is nested in. Truth values and other texts are no numbers. */
export function flattenToNumbers(argument: unknown): number[] {
  const numbers: number[] = [];
  const collect = (value: unknown): void => {
    if (Array.isArray(value)) return value.forEach(collect);
    if (value instanceof FormulaError) throw value;
    if (isRecord(value)) return collect(value.value);
    const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
    if (typeof number === 'number' && Number.isFinite(number)) numbers.push(number);
  };
  collect(argument);
  return numbers;
}

/** The value, or the failure in its place. */
export function attempt(calculate: () => unknown): unknown {
  try {
    return calculate();
  } catch (err) {
    if (err instanceof FormulaError) return err;
    throw err;
  }
}

/**
 * A column or a range in a calculation stands for each of its cells: `SUM(lines.price * 1.2)` adds up all of
 * them. A cell that fails holds its failure, which is thrown when the cell is used.
 */
export function eachCell(
  operands: unknown[],
  calculate: (...cells: unknown[]) => unknown,
  allowance = MAX_CALCULATED_CELLS,
): unknown {
  if (!operands.some(Array.isArray)) return calculate(...operands);
  const length = Math.max(...operands.map((operand) => (Array.isArray(operand) ? operand.length : 0)));
  if (length > allowance) throw new RangeError('Too many cells');
  return Array.from({ length }, (_, index) => {
    const cells = operands.map((operand): unknown =>
      Array.isArray(operand) ? operand[operand.length === 1 ? 0 : index] : operand,
    );
    return attempt(() => eachCell(cells, calculate, allowance / length));
  });
}
