import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import type { FieldSourcePolicy } from '#shared/schemas/toolContract.ts';
import type { CatalogTool } from './context/toolCatalog.ts';

/** `unknown` never causes an error. */
export type FieldShape = 'array' | 'object' | 'string' | 'number' | 'boolean' | 'unknown';

const PLAIN_SHAPES: readonly FieldShape[] = ['array', 'object', 'string', 'number', 'boolean'];
const MAX_WRAPPERS = 4;

const plainShape = (type: unknown): FieldShape => PLAIN_SHAPES.find((shape) => shape === type) ?? 'unknown';

const isWrapper = (type: unknown): type is z.ZodOptional | z.ZodNullable | z.ZodDefault =>
  type instanceof z.ZodOptional || type instanceof z.ZodNullable || type instanceof z.ZodDefault;

function classifyZodType(validator: unknown): FieldShape {
  let inner = validator;
  for (let layer = 0; layer < MAX_WRAPPERS && isWrapper(inner); layer++) inner = inner.unwrap();
  return inner instanceof z.ZodType ? plainShape(inner.def.type) : 'unknown';
}

function classifyJsonType(type: unknown): FieldShape {
  const first: unknown = Array.isArray(type) ? type[0] : type;
  return first === 'integer' ? 'number' : plainShape(first);
}

/** A schema never changes once it is declared, and many checks ask for the same few. */
const knownFields = new WeakMap<object, ReadonlyMap<string, FieldShape>>();

/** The top-level fields of a validator or a JSON Schema, in their order; none where they can't be read. */
export function readFields(schema: unknown): ReadonlyMap<string, FieldShape> {
  if (!isRecord(schema)) return new Map();
  const known = knownFields.get(schema);
  if (known) return known;
  const fields = new Map(
    isRecord(schema.shape)
      ? Object.entries(schema.shape).map(([name, validator]) => [name, classifyZodType(validator)])
      : propertiesOf(schema).map(([name, property]) => [name, classifyJsonType(property.type)]),
  );
  knownFields.set(schema, fields);
  return fields;
}

/** The properties of a JSON Schema; one that is no object, such as `true`, says nothing of its type. */
export const propertiesOf = ({ properties }: Record<string, unknown>): [string, Record<string, unknown>][] =>
  Object.entries(isRecord(properties) ? properties : {}).map(([name, property]) => [
    name,
    isRecord(property) ? property : {},
  ]);

export const readFieldShape = (schema: unknown, field: string): FieldShape =>
  readFields(schema).get(field) ?? 'unknown';

export const getOutputFieldNames = (tool: CatalogTool | undefined): Set<string> =>
  new Set(readFields(tool?.outputSchema).keys());

export function getRequiredInputFields({ inputSchema: { required } }: CatalogTool): Set<string> {
  return new Set(Array.isArray(required) ? required.filter((name) => typeof name === 'string') : []);
}

/** A guessed schema never raises an error and never decides a wire. */
export const hasTrustedSchema = (tool: CatalogTool | undefined): tool is CatalogTool =>
  tool !== undefined && (tool.schemaConfidence ?? 'declared') === 'declared';

/** Where a plan must take this input from, if the tool says. */
export const sourcePolicyOf = (
  { requiredInputSources: policies = {} }: CatalogTool,
  field: string,
): FieldSourcePolicy | undefined => (Object.hasOwn(policies, field) ? policies[field] : undefined);
