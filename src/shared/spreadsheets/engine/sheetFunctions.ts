/** Every function that a spreadsheet's formula may call with the values of its arguments. */
import * as library from '@formulajs/formulajs';
import { format, parseValue } from 'numfmt';
import {
  eachCell,
  FORMULA_FUNCTIONS,
  type FormulaFunction,
  single,
  toNumber,
  toText,
  toTruth,
} from '../../formulas/index.ts';
import { DAY_MS, fail, isBlank, serialOfLocalDate, storedDateOfSerial } from './cellValues.ts';
import { patternTest } from './matching.ts';
import { numbersOf, RANGE_FUNCTIONS } from './rangeFunctions.ts';

/** What a cell holds at most in other spreadsheets too. */
export const MAX_TEXT_LENGTH = 32_767;
/** The library counts these one by one, so the arguments that say how many have an end. */
const MOST_COUNTED = 100_000;
const COUNTS_UP_TO: Record<string, number[]> = {
  WORKDAY: [1],
  'WORKDAY.INTL': [1],
  CUMIPMT: [1, 4],
  CUMPRINC: [1, 4],
};

/** A number, also from a text such as "$1,200", "15%" or "2024-03-01". The empty text is none. */
export function numberIn(value: unknown): number {
  const plain = single(value);
  if (plain === '') fail('#VALUE!');
  const parsed = typeof plain === 'string' ? parseValue(plain)?.value : undefined;
  return typeof parsed === 'number' ? parsed : toNumber(plain);
}

/** How an argument is handed to the library: as number, text, value, or the list of a range's numbers. */
const KINDS: Record<string, (value: unknown) => unknown> = {
  n: numberIn,
  t: toText,
  v: single,
  // A copy: the library sorts in place.
  l: (value) => [numbersOf(value) ?? []].flat(),
};

/**
 * The library's functions by the kinds of their arguments; the last kind serves for all further ones. Only
 * these, since others can be made to run for ever.
 */
const LIBRARY_FUNCTIONS = {
  n: `CEILING CEILING.MATH FLOOR FLOOR.MATH MROUND TRUNC EVEN ODD SIGN SQRT POWER EXP LN LOG LOG10 PI QUOTIENT SIN
    COS TAN ASIN ACOS ATAN RADIANS DEGREES RAND RANDBETWEEN ISEVEN ISODD CHAR UNICHAR
    PMT IPMT PPMT CUMIPMT CUMPRINC PV FV NPER RATE EFFECT NOMINAL RRI SLN SYD
    DATE TIME YEAR MONTH DAY HOUR MINUTE SECOND WEEKDAY WEEKNUM ISOWEEKNUM EDATE EOMONTH DAYS360 YEARFRAC TODAY NOW`,
  t: 'UPPER LOWER TRIM CLEAN LEN EXACT CODE UNICODE NUMBERVALUE',
  tn: 'LEFT RIGHT MID',
  ttn: 'FIND',
  tnnt: 'REPLACE',
  v: 'TRUE FALSE NA N T',
  l: 'PRODUCT MEDIAN SUMSQ STDEV.S STDEV.P VAR.S VAR.P MODE.SNGL CORREL SLOPE INTERCEPT GEOMEAN HARMEAN',
  ln: 'LARGE SMALL PERCENTILE.INC QUARTILE.INC IRR MIRR TRIMMEAN',
  lln: 'XIRR',
  nl: 'NPV FORECAST XNPV',
  nln: 'RANK.EQ',
  nnl: 'NETWORKDAYS WORKDAY',
  nnvl: 'NETWORKDAYS.INTL WORKDAY.INTL',
};

/** The older names, which most workbooks use. */
const ALIASES = {
  STDEV: 'STDEV.S',
  STDEVP: 'STDEV.P',
  VAR: 'VAR.S',
  VARP: 'VAR.P',
  MODE: 'MODE.SNGL',
  PERCENTILE: 'PERCENTILE.INC',
  QUARTILE: 'QUARTILE.INC',
  RANK: 'RANK.EQ',
};

function libraryFunction(name: string, kinds: string): FormulaFunction {
  const member = (owner: unknown, key: string) => (owner as Record<string, unknown>)[key];
  const call = name.split('.').reduce(member, library) as FormulaFunction;
  const withValues: FormulaFunction = (...args) => {
    const given = args.map((value, at) => KINDS[kinds[at] ?? kinds.slice(-1)]?.(value));
    if (COUNTS_UP_TO[name]?.some((at) => Math.abs(Number(given[at])) > MOST_COUNTED)) fail('#NUM!');
    const result = call(...given);
    if (result instanceof Error) fail(result.message);
    // The library's own serial numbers depend on the time zone.
    return result instanceof Date ? serialOfLocalDate(result) : result;
  };
  return kinds.includes('l') ? withValues : forEachCell(withValues);
}

const forEachCell =
  (call: FormulaFunction): FormulaFunction =>
  (...args) =>
    eachCell(args, call);

function search(pattern: unknown, within: unknown, start: unknown = 1): number {
  const [wanted, text, from] = [toText(pattern), toText(within), Math.trunc(toNumber(start)) - 1];
  if (from < 0) fail('#VALUE!');
  if (!/[*?~]/.test(wanted))
    return text.toLowerCase().indexOf(wanted.toLowerCase(), from) + 1 || fail('#VALUE!');
  const begins = patternTest(`${wanted}*`);
  for (let at = from; at < text.length; at++) if (begins(text.slice(at))) return at + 1;
  return fail('#VALUE!');
}

function substitute(within: unknown, old: unknown, replacement: unknown, occurrence: unknown): string {
  const [text, from, to] = [toText(within), toText(old), toText(replacement)];
  let seen = 0;
  const isMeant = () => isBlank(occurrence) || ++seen === toNumber(occurrence);
  return from === '' ? text : text.replaceAll(from, () => (isMeant() ? to : from));
}

/** In whole years, months or days; "YM", "YD" and "MD" give what is left over by the larger unit. */
function timeBetween(start: unknown, end: unknown, unit: unknown): number {
  const dateOf = (value: unknown) => new Date(storedDateOfSerial(Math.floor(numberIn(value))));
  const [from, to] = [dateOf(start), dateOf(end)];
  if (to < from) fail('#NUM!');
  const monthOf = (date: Date) => date.getUTCFullYear() * 12 + date.getUTCMonth();
  const months = monthOf(to) - monthOf(from) - (to.getUTCDate() < from.getUTCDate() ? 1 : 0);
  const years = Math.floor(months / 12);
  const daysAfter = (monthsPassed: number) =>
    (to.getTime() - Date.UTC(from.getUTCFullYear(), from.getUTCMonth() + monthsPassed, from.getUTCDate())) /
    DAY_MS;
  const answers: Record<string, number> = {
    Y: years,
    M: months,
    D: daysAfter(0),
    YM: months % 12,
    YD: daysAfter(years * 12),
    MD: daysAfter(months),
  };
  return answers[toText(unit).toUpperCase()] ?? fail('#NUM!');
}

const { ABS, INT, MOD, ROUND, ROUNDUP, ROUNDDOWN, NOT } = FORMULA_FUNCTIONS;

const decimals = (places: unknown): string => {
  const count = Math.min(Math.trunc(toNumber(places)), 30);
  return count > 0 ? `.${'0'.repeat(count)}` : '';
};

function ofNumbers(call: FormulaFunction): FormulaFunction {
  return (...args) => call(...args.map(numberIn));
}

/** Given a range, each of these answers for every cell. */
const CELL_FUNCTIONS: Record<string, FormulaFunction> = {
  ...Object.fromEntries(
    Object.entries({ ABS, INT, MOD, ROUND, ROUNDUP, ROUNDDOWN }).map(([name, call]) => [
      name,
      ofNumbers(call),
    ]),
  ),
  NOT,
  CONCATENATE: (...texts) => texts.map(toText).join(''),
  PROPER: (text) =>
    toText(text)
      .toLowerCase()
      .replace(/(?<!\p{L})\p{L}/gu, (letter) => letter.toUpperCase()),
  REPT: (text, times) => {
    const [piece, count] = [toText(text), Math.trunc(toNumber(times))];
    return count < 0 || piece.length * count > MAX_TEXT_LENGTH ? fail('#VALUE!') : piece.repeat(count);
  },
  SEARCH: search,
  SUBSTITUTE: substitute,
  TEXT: (value, pattern) => {
    const plain = single(value) ?? 0;
    return format(toText(pattern), typeof plain === 'string' ? (parseValue(plain)?.value ?? plain) : plain);
  },
  FIXED: (value, places = 2, isPlain = false) => {
    const number = numberIn(value);
    const pattern = `${toTruth(isPlain) ? '0' : '#,##0'}${decimals(places)}`;
    return format(pattern, toNumber(ROUND(number, places)));
  },
  DOLLAR: (value, places = 2) =>
    format(`$#,##0${decimals(places)};-$#,##0${decimals(places)}`, toNumber(ROUND(numberIn(value), places))),
  HYPERLINK: (address, label = address) => single(label),
  VALUE: numberIn,
  DATEVALUE: (text) => Math.floor(numberIn(text)),
  TIMEVALUE: (text) => numberIn(text) % 1,
  DATEDIF: timeBetween,
  DAYS: (end, start) => Math.floor(numberIn(end)) - Math.floor(numberIn(start)),
};

const functions = new Map<string, FormulaFunction>([
  ...Object.entries(LIBRARY_FUNCTIONS).flatMap(([kinds, names]) =>
    names.split(/\s+/).map((name) => [name, libraryFunction(name, kinds)] as const),
  ),
  ...Object.entries(CELL_FUNCTIONS).map(([name, call]) => [name, forEachCell(call)] as const),
  ...Object.entries(RANGE_FUNCTIONS),
]);

export const findFunction = (name: string): FormulaFunction | undefined =>
  functions.get(Object.hasOwn(ALIASES, name) ? ALIASES[name as keyof typeof ALIASES] : name);
