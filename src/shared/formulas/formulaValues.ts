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

/** An amount with a unit counts as its number. */
const amountOf = (value: unknown): unknown => (isRecord(value) && 'value' in value ? value.value : value);

/** The one value that is meant where a whole column stands; a column of several rows means none. */
export function single(value: unknown): unknown {
  if (!Array.isArray(value)) return amountOf(value) ?? 0;
  if (value.length > 1) throw new FormulaError('#VALUE!');
  return single(value[0]);
}

/** What is left empty counts as 0, as an empty cell does. */
export function toNumber(value: unknown): number {
  const plain = single(value);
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
  const plain = Array.isArray(value) && value.length === 0 ? '' : single(value);
  if (typeof plain === 'boolean') return plain ? 'TRUE' : 'FALSE';
  if (typeof plain === 'string' || typeof plain === 'number') return String(plain);
  throw new FormulaError('#VALUE!');
}

/** All numbers in a value, whatever it is nested in. Truth values and other texts are no numbers. */
export function flattenNumbers(value: unknown): number[] {
  if (Array.isArray(value)) return value.flatMap(flattenNumbers);
  if (isRecord(value)) return 'value' in value ? flattenNumbers(value.value) : [];
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? [number] : [];
}
