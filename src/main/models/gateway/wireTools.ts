import { isRecord } from '#shared/isRecord.ts';
import type { LLMTool } from './types.ts';
import type { WireToolNames } from './wireToolNames.ts';

type Schema = Record<string, unknown>;

/** Below these stand schemas under names of their own. */
const NAMED_SCHEMAS = new Set([
  'properties',
  'patternProperties',
  'dependentSchemas',
  '$defs',
  'definitions',
]);
/** Below these stand values. */
const VALUES = new Set(['const', 'default', 'enum', 'examples']);

const LEGAL_PROPERTY = /^[A-Za-z0-9_.-]{1,64}$/;

/**
 * The tools in a form that every vendor takes, and in the same words for all. Vendors refuse the whole request for one
 * schema that they dislike, and the servers of connections write theirs as they like. What may not stand in a schema is
 * told in the description; the server checks the arguments in any case.
 */
export const toWireTools = (tools: readonly LLMTool[], names: WireToolNames): LLMTool[] =>
  tools.map(({ name, description, inputSchema }) => {
    const { schema, rule } = splitSchema(modernize(inputSchema) as Schema);
    const told = JSON.stringify(rule);
    const hint = told !== '{}' && `The arguments must also fit this JSON Schema: ${told}`;
    return {
      name: names.toWire(name),
      description: [description, hint].filter(Boolean).join('\n\n'),
      inputSchema: schema,
    };
  });

/** Apart from the schema stands what none may say at its top: alternatives, and properties with unusual names. */
function splitSchema(whole: Schema): { schema: Schema; rule: Schema } {
  const { allOf, anyOf, oneOf, not, enum: values, ...own } = whole;
  const branches = [allOf, anyOf, oneOf].map((parts) => branchesOf(parts, whole));
  const forms = formsOfProperties([own, ...branches.flat()]);
  const [all, any, one] = branches.map((parts) => withoutShared(parts, forms));
  const names = [...forms.keys()];
  const unusual = names.filter((name) => !LEGAL_PROPERTY.test(name));
  const declare = (chosen: string[]): Schema =>
    Object.fromEntries(
      chosen.map((name) => {
        const found = forms.get(name) ?? [];
        return [name, found.length > 1 ? { anyOf: found } : found[0]];
      }),
    );
  return {
    schema: {
      type: 'object',
      ...own,
      properties: declare(names.filter((name) => !unusual.includes(name))),
      ...(unusual.length > 0 && {
        required: listOf(own.required).filter((name) => !unusual.includes(String(name))),
        additionalProperties: true,
      }),
    },
    rule: {
      ...(unusual.length > 0 && { properties: declare(unusual), required: own.required }),
      allOf: all,
      anyOf: any,
      oneOf: one,
      not,
      enum: values,
    },
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const branchesOf = (parts: unknown, whole: Schema): Schema[] =>
  listOf(parts)
    .filter(isRecord)
    .map(({ $ref, ...part }) => ({ ...lookUp($ref, whole), ...part }));

/** What a reference within the same schema stands for. */
function lookUp(reference: unknown, whole: Schema): Schema {
  const [start, ...path] = typeof reference === 'string' ? reference.split('/') : [];
  if (start !== '#') return {};
  const found = path.reduce<unknown>((at, name) => (isRecord(at) ? at[name] : undefined), whole);
  return isRecord(found) ? found : {};
}

/** All that the parts say of each property, without repetitions: the model looks for a property in one place. */
function formsOfProperties(parts: readonly Schema[]): Map<string, unknown[]> {
  const forms = new Map<string, unknown[]>();
  for (const [name, form] of parts.flatMap(({ properties }) => Object.entries(properties ?? {}))) {
    const known = forms.get(name) ?? [];
    const isKnown = known.some((other) => JSON.stringify(other) === JSON.stringify(form));
    forms.set(name, isKnown ? known : [...known, form]);
  }
  return forms;
}

/** What sets each alternative apart from the others; undefined when nothing does. */
function withoutShared(branches: readonly Schema[], forms: Map<string, unknown[]>): Schema[] | undefined {
  const apart = branches.map((branch) => {
    const { type: _, additionalProperties: __, properties, ...rest } = branch;
    const own = Object.entries(properties ?? {}).filter(([name]) => (forms.get(name)?.length ?? 0) > 1);
    return own.length > 0 ? { ...rest, properties: Object.fromEntries(own) } : rest;
  });
  return apart.some((branch) => Object.keys(branch).length > 0) ? apart : undefined;
}

/** In the words of the newest draft, since older ones are refused, and with the items that OpenAI misses in a list. */
function modernize(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(modernize);
  if (!isRecord(schema)) return schema;
  const copy: Schema = Object.fromEntries(
    Object.entries(schema).map(([key, value]) => {
      if (VALUES.has(key)) return [key, value];
      if (!NAMED_SCHEMAS.has(key) || !isRecord(value)) return [key, modernize(value)];
      return [
        key,
        Object.fromEntries(Object.entries(value).map(([name, named]) => [name, modernize(named)])),
      ];
    }),
  );
  if (Array.isArray(copy.items)) Object.assign(copy, { prefixItems: copy.items, items: {} });
  if (listOf([copy.type].flat()).includes('array')) copy.items ??= {};
  for (const [exclusive, limit] of [
    ['exclusiveMinimum', 'minimum'],
    ['exclusiveMaximum', 'maximum'],
  ] as const) {
    // It once said that the limit beside it is meant.
    if (copy[exclusive] === true) Object.assign(copy, { [exclusive]: copy[limit], [limit]: undefined });
    if (copy[exclusive] === false) delete copy[exclusive];
  }
  if (copy.required !== undefined && !Array.isArray(copy.required)) delete copy.required;
  return copy;
}
