/*
 * Walks the arguments of a call and their JSON schema side by side and collects, for each number,
 * the schema's description under its dotted path. With `{ order: { amount: 900 } }` and the
 * description "In cents" the result is `{ 'order.amount': 'In cents' }`.
 */
import { isRecord, textOf } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';

/**
 * A longer description is left out, not shortened.
 */
const MOST_TOLD_CHARS = 120;

/** What a schema says of the numbers in the arguments, by the names that lead to them. */
export function toldOfNumbers(value: unknown, schema: unknown, path = ''): Record<string, string> {
  if (!isRecord(schema)) return {};
  if (typeof value === 'number') {
    const told = oneLine(textOf(schema.description) ?? '');
    return told === '' || told.length > MOST_TOLD_CHARS ? {} : { [path]: told };
  }
  // Items of an array keep the path of the array, so all of them share one entry.
  const members: [unknown, unknown, string][] = Array.isArray(value)
    ? value.map((item) => [item, schema.items, path])
    : Object.entries(isRecord(value) ? value : {}).map(([name, member]) => [
        member,
        isRecord(schema.properties) && Object.hasOwn(schema.properties, name)
          ? schema.properties[name]
          : undefined,
        path ? `${path}.${name}` : name,
      ]);
  return Object.assign({}, ...members.map((member) => toldOfNumbers(...member))) as Record<string, string>;
}
