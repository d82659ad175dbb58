import type { DatasetRow } from '#shared/schemas/dataset.ts';

/** A database's value as JSON can carry it. A number that JSON would round or lose becomes text. */
export function jsonSafe(value: unknown): unknown {
  if (value === null || value === undefined) return null;
  if (typeof value === 'bigint') return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  if (typeof value === 'number') return Number.isFinite(value) ? value : String(value);
  if (value instanceof Date) return value.toJSON();
  if (value instanceof Uint8Array) return `\\x${Buffer.from(value).toString('hex')}`;
  if (Array.isArray(value)) return value.map(jsonSafe);
  return typeof value === 'object' ? jsonSafeRow(value) : value;
}

export const jsonSafeRow = (row: object): DatasetRow =>
  Object.fromEntries(Object.entries(row).map(([name, value]) => [name, jsonSafe(value)]));
