import { keyAsText } from './recordInputs.ts';

type Fields = Readonly<Record<string, unknown>>;

const AMOUNT = /^([a-z]{3}|\p{Sc})?\s*([-+]?\d[\d.,'\s]*)([a-z]{3}|\p{Sc})?$/u;
/** "Sep 5" is none. */
const isCurrency = (sign = ''): boolean =>
  !/^[a-z]/.test(sign) || Intl.supportedValuesOf('currency').includes(sign.toUpperCase());

/** "$1,250.00", "1250 USD" and 1250 are one value, and so are "In stock" and "in  stock": each run reads anew. */
function reading(value: unknown): string {
  const text = keyAsText(value).trim().replace(/\s+/g, ' ').toLowerCase();
  const [, before, figure = '', after] = AMOUNT.exec(text)?.map((part) => part?.trim()) ?? [];
  if (!figure || !isCurrency(before) || !isCurrency(after)) return text;
  const [, whole = figure, decimals = ''] = /^(.*)[.,](\d{1,2})$/.exec(figure) ?? [];
  return String(Number(`${whole.replace(/[^\d-]/g, '')}.${decimals}`));
}

/** The earlier values of those fields that say something else now. Undefined when none does. */
export function earlierValues(earlier: Fields, now: Fields, fields: readonly string[]): Fields | undefined {
  const changed = fields.filter((field) => reading(earlier[field]) !== reading(now[field]));
  return changed.length > 0
    ? Object.fromEntries(changed.map((field) => [field, earlier[field] ?? null]))
    : undefined;
}
