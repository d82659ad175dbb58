import { REGION_HAS_DECIMAL_COMMA, withDecimalPoint } from '../decimalComma.ts';
import { isMonthFirst } from '../isMonthFirst.ts';
import type { Cell } from './content.ts';

/** With a leading zero it is a code, and with more digits than a number can hold, too. */
const AMOUNT =
  /^(-?)(?:[$€£] ?)?((?:0|[1-9]\d{0,2}(?:,\d{3})+|[1-9]\d*)(?:\.\d+)?|\.\d+)(?: ?[€£])?(?:\s?(%))?$/;
/** As accountants write what was spent or given back: (200.00), $(50.00). */
const NEGATIVE = /^([$€£]?)\((.+)\)$/;
const MAX_DIGITS = 15;
const DAY = /^(\d{1,2})([./-])(\d{1,2})\2(\d{4})$/;

/**
 * What a typed text means. A leading apostrophe keeps it as it is. 250.000 is a quarter of a million where the comma
 * parts off the decimals, as in the owner's region or in the table that the text comes from.
 */
export function cellOfEntry(text: string, hasDecimalComma = REGION_HAS_DECIMAL_COMMA): Cell {
  if (text === '') return null;
  if (text.startsWith("'")) return text.slice(1);
  if (text.startsWith('=') && text.length > 1) return { formula: text, value: null };
  const trimmed = text.trim().replace(NEGATIVE, '-$1$2');
  if (/^(?:true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true';
  const day = dayOf(trimmed);
  if (day) return day;
  const [, sign, digits, percent] = AMOUNT.exec(hasDecimalComma ? withDecimalPoint(trimmed) : trimmed) ?? [];
  if (!digits || digits.replace(/\..*/, '').replaceAll(',', '').length > MAX_DIGITS) return text;
  return Number(`${sign}${digits.replaceAll(',', '')}${percent ? 'e-2' : ''}`);
}

/** As formulas know days, 2026-03-10; undefined for a text that is none. With dots the day always comes first. */
function dayOf(text: string): string | undefined {
  const [, first, separator, second, year] = DAY.exec(text) ?? [];
  if (!first || !second || !year) return undefined;
  const monthFirst = separator !== '.' && isMonthFirst() ? Number(first) <= 12 : Number(second) > 12;
  const [month, day] = monthFirst ? [first, second] : [second, first];
  const written = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  const date = new Date(`${written}T00:00:00Z`);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(written) ? written : undefined;
}
