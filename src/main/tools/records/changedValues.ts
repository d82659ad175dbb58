import { isRecord } from '#shared/isRecord.ts';
import { keyAsText } from './recordInputs.ts';

export type Fields = Readonly<Record<string, unknown>>;

const AMOUNT = /^([a-z]{3}|\p{Sc})?\s*([-+]?)(\d[\d.,'\s]*)([a-z]{3}|\p{Sc})?$/u;
const GROUPED = /^\d+$|^\d{1,3}(?:[.,'\s]\d{2,3})*[.,'\s]\d{3}$/;
/** "Sep 5" is none. */
const isCurrency = (sign = ''): boolean =>
  !/^[a-z]/.test(sign) || Intl.supportedValuesOf('currency').includes(sign.toUpperCase());

interface Reading {
  text: string;
  /** As it stands there: "$", "usd", or nothing. */
  currency?: string | undefined;
}

/** "1.250,00" and 1250 are one value, and so are "In stock" and "in  stock": each run reads anew. */
function reading(value: unknown): Reading {
  const text = keyAsText(value).trim().replace(/\s+/g, ' ').toLowerCase();
  const [, before, sign = '', figure = '', after] = AMOUNT.exec(text)?.map((part) => part?.trim()) ?? [];
  const [, whole = figure, decimals = ''] = /^(.*)[.,](\d{1,2})$/.exec(figure) ?? [];
  // "5.12.26" is a day.
  if (!GROUPED.test(whole) || !isCurrency(before) || !isCurrency(after)) return { text };
  return {
    text: String(Number(`${sign}${whole.replace(/\D/g, '')}.${decimals}`)),
    currency: before || after,
  };
}

function symbolOf(currency: string): string {
  if (!/^[a-z]/.test(currency)) return currency;
  const style = { style: 'currency', currency, currencyDisplay: 'narrowSymbol' } as const;
  const parts = new Intl.NumberFormat('en', style).formatToParts(0);
  return parts.find(({ type }) => type === 'currency')?.value.toLowerCase() ?? currency;
}

/** "$5" may be "5 USD" as well as "5 CAD", and 5 anything. */
function isSameCurrency(one?: string, other?: string): boolean {
  if (!one || !other || one === other) return true;
  const symbols = [symbolOf(one), symbolOf(other)];
  return symbols[0] === symbols[1] && symbols.some((symbol) => symbol === one || symbol === other);
}

function saysTheSame(one: unknown, other: unknown): boolean {
  const [was, is] = [reading(one), reading(other)];
  return was.text === is.text && isSameCurrency(was.currency, is.currency);
}

const isRead = (value: unknown): boolean => keyAsText(value).trim() !== '';

/** What a run could not read says nothing of it: the value before that one still counts. */
const lastKnown = (fields: Fields, field: string): unknown =>
  isRead(fields[field]) || !isRecord(fields.before) ? fields[field] : fields.before[field];

/** The earlier values of those fields that say something else now. Undefined when none does. */
export function earlierValues(earlier: Fields, now: Fields, fields: readonly string[]): Fields | undefined {
  const read = fields.filter((field) => isRead(now[field]));
  const changed = read.filter((field) => !saysTheSame(lastKnown(earlier, field), now[field]));
  if (changed.length === 0) return undefined;
  const unread = fields.filter((field) => !read.includes(field) && isRead(lastKnown(earlier, field)));
  return Object.fromEntries(
    [...changed, ...unread].map((field) => [field, lastKnown(earlier, field) ?? null]),
  );
}
