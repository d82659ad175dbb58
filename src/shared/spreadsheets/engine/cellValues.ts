/** Values as formulas see them. A date is its serial number: the days since 30 December 1899. */
import { asWritten, FormulaError, single } from '../../formulas/index.ts';

/** A range: its rows. */
export type Grid = unknown[][];

export const DAY_MS = 86_400_000;
const SERIAL_OF_1970 = 25_569;
const STORED_DATE = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d(?::\d\d(?:\.\d+)?)?Z)?$/;

export const isStoredDate = (value: unknown): value is string =>
  typeof value === 'string' && STORED_DATE.test(value) && !Number.isNaN(Date.parse(value));

/** A day is written like "2024-03-01". */
export const isDayText = (value: unknown): value is string => isStoredDate(value) && !value.includes('T');

export const serialOfStoredDate = (text: string): number => Date.parse(text) / DAY_MS + SERIAL_OF_1970;

/** A day written into a formula must meet the same day in a cell. */
export const withDayAsSerial = (value: unknown): unknown =>
  isDayText(value) ? serialOfStoredDate(value) : value;

export const storedDateOfSerial = (serial: number): string =>
  new Date(Math.round((serial - SERIAL_OF_1970) * DAY_MS)).toISOString();

/** What the clock on the wall shows, wherever it hangs. */
export function serialOfLocalDate(date: Date): number {
  const day = Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
  const seconds = (date.getHours() * 60 + date.getMinutes()) * 60 + date.getSeconds();
  return (day + seconds * 1000) / DAY_MS + SERIAL_OF_1970;
}

export const gridOf = (value: unknown): Grid => (Array.isArray(value) ? (value as Grid) : [[value]]);

/** Keeps what was worked out from a range for as long as the engine keeps the range. */
export function perRange<Range extends object, Result>(
  work: (range: Range) => Result,
): (range: Range) => Result {
  const results = new WeakMap<Range, Result>();
  return (range) => {
    const result = results.get(range) ?? work(range);
    results.set(range, result);
    return result;
  };
}

const cellsOfGrid = perRange((grid: Grid) => {
  const cells: unknown[] = [];
  for (const row of grid) for (const cell of row) cells.push(cell);
  return cells;
});

/** Row by row. */
export const cellsOf = (value: unknown): unknown[] =>
  Array.isArray(value) ? cellsOfGrid(value as Grid) : [value];

export const isBlank = (value: unknown): value is null | undefined => value === null || value === undefined;

const KIND_ORDER = ['number', 'string', 'boolean'];

/** Numbers come before texts, texts before truth values. An empty cell is the nothing of the other's kind. */
export function compareCells(left: unknown, right: unknown): number {
  const nothing = (other: unknown) =>
    typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0;
  const a = withDayAsSerial(single(left)) ?? nothing(single(right));
  const b = withDayAsSerial(single(right)) ?? nothing(a);
  if (typeof a !== typeof b) return KIND_ORDER.indexOf(typeof a) - KIND_ORDER.indexOf(typeof b);
  if (typeof a === 'string' && typeof b === 'string') {
    const [x, y] = [a.toLowerCase(), b.toLowerCase()];
    return x === y ? 0 : x.localeCompare(y, 'en') || 1;
  }
  const difference = Number(a) - Number(b);
  // Writing numbers out is slow, and matters only when they are close.
  return Math.abs(difference) > Math.abs(Number(a)) * 1e-13
    ? difference
    : asWritten(Number(a)) - asWritten(Number(b));
}

export function fail(code: string): never {
  throw new FormulaError(code);
}
