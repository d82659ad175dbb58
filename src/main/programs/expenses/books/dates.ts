/** The days that a receipt names, as YYYY-MM-DD. */

const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
/**
 * Three letters and whatever letters follow, so "Sept" and "January" fit as well as "Jan.".
 */
const MONTH = String.raw`(${MONTHS.join('|')})[a-z]*\.?`;
const ISO_DATE = /\b(\d{4})-(\d{2})-(\d{2})\b/g;
/**
 * The groups are month, day, last month, last day and year; the last month and last day are filled
 * only for a range.
 */
const NAMED_DATE = new RegExp(
  String.raw`\b${MONTH}\s+(\d{1,2})(?:\s*(?:[-\u2013\u2014]|to)\s*(?:${MONTH}\s+)?(\d{1,2}))?,?\s+(\d{4})\b`,
  'gi',
);
const NUMERIC_DATE = /\b(\d{1,2})\/(\d{1,2})\/(\d{4})\b/g;

type Part = string | number | undefined;

/** Undefined for a day that no calendar has. */
function iso(year: Part, month: Part, day: Part): string | undefined {
  const text = [year, month, day].map((part) => String(part).padStart(2, '0')).join('-');
  // An impossible day such as 2026-02-30 either fails to parse or rolls over into March, and in
  // both cases the text no longer matches.
  return isoOf(`${text}T00:00:00Z`) === text ? text : undefined;
}

export function isoOf(time: string): string | undefined {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString().slice(0, 10);
}

export function datesInText(text: string): string[] {
  const monthOf = (name = '') => MONTHS.indexOf(name.toLowerCase()) + 1;
  // In "Jan 30 - 31, 2026" the last month falls back to the first. Without a range the last day is
  // undefined, which `iso` turns into undefined and the filter below removes.
  const found = [
    ...[...text.matchAll(ISO_DATE)].map(([, year, month, day]) => iso(year, month, day)),
    ...[...text.matchAll(NAMED_DATE)].flatMap(([, month, day, lastMonth = month, lastDay, year]) => [
      iso(year, monthOf(month), day),
      iso(year, monthOf(lastMonth), lastDay),
    ]),
    ...[...text.matchAll(NUMERIC_DATE)].map(([, month, day, year]) => iso(year, month, day)),
  ];
  // The order is by notation, ISO before named before numeric, and not by place in the text.
  return [...new Set(found.filter((date) => date !== undefined))];
}

/** "Mar 2, 2026". */
export const dateLabel = (date: string): string =>
  new Date(`${date}T00:00:00Z`).toLocaleDateString('en-US', { dateStyle: 'medium', timeZone: 'UTC' });
