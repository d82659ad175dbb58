import { type SQL, sql } from 'drizzle-orm';
import { customType, integer, text } from 'drizzle-orm/sqlite-core';

/** Stored as 1 or 0, read as a boolean. */
export const flag = <Name extends string>(name: Name) => integer(name, { mode: 'boolean' });

/** ISO-8601 in UTC with milliseconds (see `timestamp()`), so that text order is time order. */
export const time = <Name extends string>(name: Name) => text(name);

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** A JSON list. Whatever else stands in the column reads as the empty list; NULL stays NULL. */
export function jsonList<Item = string>(name: string) {
  return customType<{ data: Item[]; driverData: string }>({
    dataType: () => 'text',
    toDriver: (list) => JSON.stringify(list),
    fromDriver(json) {
      const value = parse(json);
      return Array.isArray(value) ? (value as Item[]) : [];
    },
  })(name);
}

const record = <Fields>(name: string) =>
  customType<{ data: Fields; driverData: string }>({
    dataType: () => 'text',
    toDriver: (fields) => JSON.stringify(fields),
    fromDriver(json) {
      const value = parse(json);
      return (typeof value === 'object' && value !== null && !Array.isArray(value) ? value : {}) as Fields;
    },
  })(name);

interface JsonRecord {
  // On its own: as the default of a type parameter, the table that the column stands in would replace it.
  (name: string): ReturnType<typeof record<Record<string, unknown>>>;
  <Fields extends object>(name: string): ReturnType<typeof record<Fields>>;
}

/** A JSON record. Whatever else stands in the column reads as the empty record; NULL stays NULL. */
export const jsonRecord: JsonRecord = record;

/** Any JSON value, for a column that holds more than one shape. Text that is no JSON reads as null. */
export function jsonValue<Value = unknown>(name: string) {
  return customType<{ data: Value; driverData: string }>({
    dataType: () => 'text',
    toDriver: (value) => JSON.stringify(value),
    fromDriver: (json) => (parse(json) ?? null) as Value,
  })(name);
}

/** Rows whose text is not yet a block document: looked for at every start, so they have indexes of their own. */
export const isUnconverted = (formatColumn: string): SQL =>
  sql.raw(`${formatColumn} IS NULL OR ${formatColumn} NOT IN ('blocknote', 'markdown_legacy')`);
