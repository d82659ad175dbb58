import { isRecord } from '#shared/isRecord.ts';
import { textList } from '../support/inputText.ts';

function hasType(value: unknown, type: string): boolean {
  if (type === 'object') return isRecord(value);
  if (type === 'array') return Array.isArray(value);
  if (type === 'integer') return Number.isInteger(value);
  return type === 'null' ? value === null : typeof value === type;
}

const JSON_TYPES = new Set(['object', 'array', 'integer', 'null', 'string', 'number', 'boolean']);

/**
 * Where a value departs from the types and required members of a JSON Schema: what later steps rely on. A model
 * may have written the schema, so its patterns are not run and nothing in it can fail this.
 */
export function shapeProblems(value: unknown, schema: unknown, path = 'answer'): string[] {
  if (!isRecord(schema)) return [];
  const types = textList([schema.type].flat()).filter((type) => JSON_TYPES.has(type));
  if (types.length > 0 && !types.some((type) => hasType(value, type))) {
    return [`${path} must be of the type ${types.join(' or ')}`];
  }
  if (Array.isArray(value)) {
    return value.flatMap((item, index) => shapeProblems(item, schema.items, `${path}[${index}]`));
  }
  if (!isRecord(value)) return [];
  const members = isRecord(schema.properties) ? Object.entries(schema.properties) : [];
  return [
    ...textList(schema.required)
      .filter((name) => value[name] === undefined)
      .map((name) => `${path}.${name} is missing`),
    // Null is the honest answer for a fact that the data does not hold.
    ...members.flatMap(([name, member]) =>
      value[name] == null ? [] : shapeProblems(value[name], member, `${path}.${name}`),
    ),
  ];
}
