/*
 * Turns the JSON schema of a tool into the flat list of fields an owner may fill in, and applies
 * the owner's edits to the stored arguments. Nested fields are addressed by dotted keys such as
 * `filter.limit`, and every function here relies on that form. An edit goes through
 * patchedToolArgs, which builds a changed copy, and assertToolArgsChange then compares that copy
 * with the stored arguments leaf by leaf. Properties that describeLiteralFields leaves out have no
 * field, so a change to one of them is refused at the comparison.
 */
import { badRequest } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  RESERVED_FIELD_NAMES,
  validateLiteral,
  type ConfigurationField,
} from '#shared/schemas/stepConfiguration.ts';

// The inputs of a tool that the owner may type, and how their changes reach the stored arguments.

type Args = Record<string, unknown>;

/**
 * Matches anywhere in the name and in either case, so `apiKey`, `api_key` and `max_tokens` are all
 * held back from the form.
 */
const SENSITIVE_NAME = /secret|token|password|credential|api.?key/i;
const LITERAL_TYPES = ['string', 'number', 'integer', 'boolean'] as const;

/** Rules that the form could not check. */
const UNSUPPORTED_KEYWORDS =
  'oneOf anyOf allOf $ref pattern format multipleOf exclusiveMinimum exclusiveMaximum minLength maxLength'.split(
    ' ',
  );

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((member) => typeof member === 'string');

/**
 * Calls itself for a nested object with depth 1 and gives up at depth 2, so a key has at most one
 * dot. The unset loop in patchedToolArgs depends on this, since it reads just a parent and a child
 * from a key.
 */
export function describeLiteralFields(schema: unknown, prefix = '', depth = 0): ConfigurationField[] {
  if (!isRecord(schema) || depth > 1 || schema.type !== 'object' || !isRecord(schema.properties)) return [];
  const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
  return Object.entries(schema.properties).flatMap(([name, property]): ConfigurationField[] => {
    if (SENSITIVE_NAME.test(name) || name.includes('.') || RESERVED_FIELD_NAMES.has(name)) return [];
    if (!isRecord(property) || UNSUPPORTED_KEYWORDS.some((keyword) => keyword in property)) return [];
    const key = prefix ? `${prefix}.${name}` : name;
    if (property.type === 'object') return describeLiteralFields(property, key, depth + 1);
    const { enum: options, title, minimum, maximum } = property;
    const type = LITERAL_TYPES.find((each) => each === property.type);
    // Options must all be text. A list that mixes in a number drops the whole field instead of
    // offering part of it.
    if (!type || (options !== undefined && !isTextList(options))) return [];
    return [
      {
        key,
        label: typeof title === 'string' ? title : name.replaceAll('_', ' '),
        type: options ? 'enum' : type,
        required: required.includes(name),
        ...(options && { options }),
        ...(typeof minimum === 'number' && { minimum }),
        ...(typeof maximum === 'number' && { maximum }),
      },
    ];
  });
}

/**
 * Looks at own properties only, so a key like `constructor` gives undefined and not something
 * inherited. A missing parent also ends in undefined.
 */
export const valueAt = (args: Args, key: string): unknown =>
  key
    .split('.')
    .reduce<unknown>(
      (held, name) => (isRecord(held) && Object.hasOwn(held, name) ? held[name] : undefined),
      args,
    );

/**
 * Changes args in place, nested records included, so callers must pass a copy they own.
 */
function mergeInto(args: Args, changes: Args): Args {
  for (const [name, value] of Object.entries(changes)) {
    // A name with a dot would pass for the nested field that is written the same way.
    if (RESERVED_FIELD_NAMES.has(name) || name.includes('.')) throw badRequest('Invalid field name');
    if (isRecord(value)) {
      // A held value that is not a record gives way to a new one. A merge that ends up empty is
      // not stored, so `{ filter: {} }` adds no empty parent.
      const held = args[name];
      const merged = mergeInto(isRecord(held) ? held : {}, value);
      if (Object.keys(merged).length > 0) args[name] = merged;
    } else {
      args[name] = value;
    }
  }
  return args;
}

export function patchedToolArgs(
  stored: Args,
  fields: readonly ConfigurationField[],
  changes: Args,
  unset: readonly string[],
): Args {
  // Finds the first key that is either not offered or required; both are refused before anything
  // is copied.
  const fixed = unset.find((key) => !fields.some((field) => field.key === key && !field.required));
  if (fixed !== undefined) throw badRequest(`Field ${fixed} cannot be unset`);
  // The clone leaves stored as it was, which assertToolArgsChange needs for its comparison.
  // Unsetting comes after the merge, so a key that is both changed and unset ends up unset.
  const args = mergeInto(structuredClone(stored), changes);
  for (const key of unset) {
    const [name = '', child] = key.split('.');
    const parent = args[name];
    if (child !== undefined) {
      if (!isRecord(parent)) continue;
      delete parent[child];
      // A parent goes with its last child: unsetting `a.b` turns `{ a: { b: 1 } }` into `{}`, but
      // `{ a: { b: 1, c: 2 } }` keeps `{ a: { c: 2 } }`.
      if (Object.keys(parent).length > 0) continue;
    }
    delete args[name];
  }
  return args;
}

/**
 * `{ a: { b: 1 }, c: 2 }` becomes `a.b` with 1 and `c` with 2, the same keys that the fields
 * carry. An empty record yields no leaf.
 */
const leavesOf = (args: Args, prefix = ''): [string, unknown][] =>
  Object.entries(args).flatMap(([name, value]) =>
    isRecord(value) ? leavesOf(value, `${prefix}${name}.`) : [[prefix + name, value]],
  );

export function assertLiteral(value: unknown, field: ConfigurationField): void {
  const problem = validateLiteral(value, field);
  if (problem) throw badRequest(problem);
}

/** Only offered fields may differ, and no required one may be missing. */
export function assertToolArgsChange(
  stored: Args,
  patched: Args,
  fields: readonly ConfigurationField[],
): void {
  const before = new Map(leavesOf(stored));
  const after = new Map(leavesOf(patched));
  for (const path of new Set([...before.keys(), ...after.keys()])) {
    // Compared as JSON, so lists with equal content count as unchanged. A path missing on one side
    // gives undefined, which differs even from a stored null.
    if (JSON.stringify(before.get(path)) === JSON.stringify(after.get(path))) continue;
    const field = fields.find(({ key }) => key === path);
    if (!field) throw badRequest(`Field ${path} is bound, sensitive, or uses an unsupported schema`);
    assertLiteral(after.get(path), field);
  }
  // The loop above skips what has not changed, so a required field that was missing before and
  // still is would slip through without this pass.
  for (const field of fields) if (field.required) assertLiteral(after.get(field.key), field);
}
