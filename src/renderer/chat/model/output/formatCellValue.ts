import { isRecord } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';

/** Words that make a column one of money. A "total" is as often a count. */
const CURRENCY_KEYS = /\b(?:amount|amt|price|cost|balance|revenue|salary|budget|fee|spend|owed|usd)s?\b/i;
const MAX_TEXT = 200;
const MAX_JSON = 100;

export const cut = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text;

/** One cell of a table. Small numbers stand as they came: they are often no money at all. */
export function formatCellValue(value: unknown, key: string): string {
  if (value === null || value === undefined) return '—';
  if (typeof value === 'string') return cut(value, MAX_TEXT);
  if (typeof value === 'number') {
    const isLarge = Math.abs(value) >= 1000;
    if (isLarge && CURRENCY_KEYS.test(readableName(key))) {
      return value.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
    }
    return isLarge && Number.isInteger(value) ? value.toLocaleString('en-US') : String(value);
  }
  return typeof value === 'boolean' ? String(value) : cut(JSON.stringify(value) ?? '', MAX_JSON);
}

/** A small input in one line; null for one that needs more room. */
export function formatSimpleInput(input: unknown): string | null {
  if (!isRecord(input)) return null;
  const entries = Object.entries(input);
  const isSimple = entries.every(([, value]) => typeof value !== 'object' || value === null);
  if (entries.length < 1 || entries.length > 2 || !isSimple) return null;
  return entries.map(([key, value]) => `${readableName(key)}: ${String(value)}`).join(', ');
}

/** The query that an input carries, which is then shown in place of the whole input. */
export function extractSqlQuery(input: unknown): string | null {
  const query = isRecord(input) && typeof input.query === 'string' ? input.query.trim() : '';
  return query === '' ? null : query;
}

/** More than half of the first rows hold a number. */
export function isNumericColumn(rows: Record<string, unknown>[], key: string): boolean {
  const sample = rows.slice(0, 10);
  return sample.filter((row) => typeof row[key] === 'number').length > sample.length / 2;
}
