/*
 * Summarises a value by its structure alone: types, field names and a count, with none of the
 * field contents copied out. `describeShape` hands lists to `describeList`, lists the fields of a
 * record, and gives the bare type for the rest. Two caps bound the size of the result, and
 * `truncated` tells the reader that one of them was reached.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { ValueShape, ValueType } from '#shared/schemas/valueShape.ts';

const MAX_ITEMS_SAMPLED = 20;
const MAX_FIELDS = 50;

/** "undefined" also for whatever JSON cannot hold. */
export function typeOf(value: unknown): ValueType {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  switch (typeof value) {
    case 'string':
    case 'number':
    case 'boolean':
    case 'object':
      return typeof value as ValueType;
    case 'bigint':
      return 'number';
    default:
      return 'undefined';
  }
}

export function describeShape(value: unknown): ValueShape {
  if (Array.isArray(value)) return describeList(value);
  if (!isRecord(value)) return { type: typeOf(value) };
  const names = Object.keys(value);
  // Cut before sorting, so the first 50 names in the object's own order survive, not the
  // alphabetically first.
  const fields = names.slice(0, MAX_FIELDS).toSorted();
  return {
    type: 'object',
    fields,
    fieldTypes: Object.fromEntries(fields.map((name) => [name, typeOf(value[name])])),
    ...(names.length > fields.length && { truncated: true }),
  };
}

function describeList(list: unknown[]): ValueShape {
  const sample = list.slice(0, MAX_ITEMS_SAMPLED);
  const records = sample.filter(isRecord);
  const names = new Set<string>();
  // A list of 21 items counts as truncated, though `count` still says 21.
  let isTruncated = list.length > sample.length;
  for (const record of records) {
    for (const name of Object.keys(record)) {
      if (names.size === MAX_FIELDS) {
        isTruncated = true;
        break;
      }
      names.add(name);
    }
  }
  return {
    type: 'array',
    count: list.length,
    ...(records.length > 0 && { itemFields: [...names].toSorted() }),
    ...(isTruncated && { truncated: true }),
  };
}
