import { isRecord } from '#shared/isRecord.ts';

export type JsonSchema = Record<string, unknown>;

const MAX_FAULTS = 5;
const MAX_REFERENCES = 10;

/**
 * Says to the model what is wrong with a call's arguments: a name that the tool does not know, one that is missing, a
 * value of another kind. Undefined when nothing is, or where the schema leaves it open.
 */
export function checkToolArgs(
  schema: JsonSchema | null | undefined,
  args: Record<string, unknown>,
): string | undefined {
  const faults = schema ? new ArgumentCheck(schema).faultsOf(schema, args) : [];
  return faults.length > 0 ? faults.slice(0, MAX_FAULTS).join(' ') : undefined;
}

/** Whether a value may stand where the schema does. */
export const fitsSchema = (schema: unknown, value: unknown): boolean =>
  new ArgumentCheck({}).faultsOf(schema, value).length === 0;

/** The required members that an object lacks. */
export const missingIn = ({ required, properties }: JsonSchema, value: Record<string, unknown>): string[] =>
  listOf(required)
    .map(String)
    .filter((name) => {
      const property = isRecord(properties) ? properties[name] : undefined;
      // Some servers call required what they fill in themselves.
      const isFilledIn = isRecord(property) && 'default' in property;
      return value[name] == null && !isFilledIn && !(value[name] === null && fitsSchema(property, null));
    });

const KINDS: Readonly<Record<string, { called: string; holds: (value: unknown) => boolean }>> = {
  string: { called: 'a text', holds: (value) => typeof value === 'string' },
  number: { called: 'a number', holds: (value) => typeof value === 'number' },
  integer: { called: 'a whole number', holds: Number.isInteger },
  boolean: { called: 'true or false', holds: (value) => typeof value === 'boolean' },
  array: { called: 'a list', holds: Array.isArray },
  object: { called: 'an object', holds: isRecord },
  null: { called: 'null', holds: (value) => value === null },
};

const listOf = (value: unknown): unknown[] => (value === undefined ? [] : [value].flat());
const alternativesIn = ({ anyOf, oneOf }: JsonSchema): unknown[] => [...listOf(anyOf), ...listOf(oneOf)];

class ArgumentCheck {
  private readonly root: JsonSchema;

  constructor(root: JsonSchema) {
    this.root = root;
  }

  /** `isPart`: the schema only adds to another one of the same value. */
  faultsOf(schema: unknown, value: unknown, path = '', isPart = false): string[] {
    const own = this.resolve(schema);
    const kinds = listOf(own.type).flatMap((type) => KINDS[String(type)] ?? []);
    if (kinds.length > 0 && !kinds.some(({ holds }) => holds(value))) {
      return [`"${path}" must be ${kinds.map(({ called }) => called).join(' or ')}.`];
    }
    const choices = 'const' in own ? [own.const] : listOf(own.enum);
    if (choices.length > 0 && !choices.includes(value)) {
      return [`"${path}" must be ${choices.length > 1 ? 'one of ' : ''}${choices.join(', ')}.`];
    }
    if (own.format === 'date' && !/^\d{4}-\d\d-\d\d$/.test(String(value))) {
      return [`"${path}" must be a date, as YYYY-MM-DD.`];
    }
    if (typeof value === 'string' && !value.trim() && Number(own.minLength) > 0) {
      return [`"${path}" must not be empty.`];
    }
    const ofPart = (one: unknown) => this.faultsOf(one, value, path, isPart || isRecord(own.properties));
    const [closest = []] = alternativesIn(own)
      .map(ofPart)
      .toSorted((a, b) => a.length - b.length);
    const faults = [...closest, ...listOf(own.allOf).flatMap((one) => this.faultsOf(one, value, path, true))];
    if (Array.isArray(value)) {
      faults.push(...value.flatMap((item, index) => this.faultsOf(own.items, item, `${path}[${index}]`)));
    }
    if (isRecord(value)) faults.push(...this.faultsInside(own, value, path, isPart));
    return faults;
  }

  private faultsInside(
    own: JsonSchema,
    value: Record<string, unknown>,
    path: string,
    isPart: boolean,
  ): string[] {
    const properties = isRecord(own.properties) ? own.properties : {};
    const known = this.namesIn(own, isPart);
    const missing = missingIn(own, value).map((name) => `"${within(path, name)}" is missing.`);
    const others = Object.entries(value).flatMap(([name, part]) => {
      // Models write null for what they leave out.
      if (part === null || part === undefined) return [];
      if (Object.hasOwn(properties, name)) return this.faultsOf(properties[name], part, within(path, name));
      return !known || known.includes(name) ? [] : this.unknownName(name, known, properties, path);
    });
    return [...missing, ...others];
  }

  /**
   * All that an object may hold; undefined when it may hold more. Whoever takes more says so, while hardly any server
   * says that it takes nothing else: it just drops it.
   */
  private namesIn(own: JsonSchema, isPart: boolean): string[] | undefined {
    const { properties, additionalProperties: others = isPart, patternProperties } = own;
    if (!isRecord(properties) || others !== false || patternProperties) return undefined;
    const parts = [...alternativesIn(own), ...listOf(own.allOf)].map((part) => this.resolve(part).properties);
    return [properties, ...parts].filter(isRecord).flatMap(Object.keys);
  }

  private unknownName(name: string, known: string[], properties: JsonSchema, path: string): string {
    const holder = known.find((outer) => {
      const inner = this.resolve(properties[outer]).properties;
      return isRecord(inner) && Object.hasOwn(inner, name);
    });
    if (holder) return `"${name}" belongs inside "${within(path, holder)}".`;
    const taken = known.length > 0 ? `known are ${known.join(', ')}` : 'it takes none';
    return `There is no argument "${within(path, name)}": ${taken}.`;
  }

  private resolve(schema: unknown, depth = 0): JsonSchema {
    if (!isRecord(schema)) return {};
    const { $ref: reference } = schema;
    if (typeof reference !== 'string') return schema;
    if (depth > MAX_REFERENCES || !reference.startsWith('#')) return {};
    let target: unknown = this.root;
    for (const name of reference.split('/').slice(1)) target = isRecord(target) ? target[name] : undefined;
    return this.resolve(target, depth + 1);
  }
}

const within = (path: string, name: string): string => (path ? `${path}.${name}` : name);
