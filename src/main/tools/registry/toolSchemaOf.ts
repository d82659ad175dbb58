import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';

/** The JSON Schema of a tool's arguments, without what only costs tokens. */
export function toolSchemaOf(schema: z.ZodType): Record<string, unknown> {
  const { $schema: _, additionalProperties: others, ...emitted } = z.toJSONSchema(schema, { io: 'input' });
  // Only among the arguments themselves is a name refused that no schema tells of.
  return { ...(slim(emitted) as object), ...(isAnything(others) && { additionalProperties: others }) };
}

function slim(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(slim);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key, part]) => !isNoise(key, part))
      .map(([key, part]) => [key, key === 'properties' && isRecord(part) ? slimEach(part) : slim(part)]),
  );
}

const slimEach = (properties: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, slim(part)]));

/** Bounds that every whole number has, and what holds without saying. */
const isNoise = (key: string, part: unknown): boolean =>
  (key === 'default' && Array.isArray(part) && part.length === 0) ||
  (key === 'minimum' && part === Number.MIN_SAFE_INTEGER) ||
  (key === 'maximum' && part === Number.MAX_SAFE_INTEGER) ||
  (key === 'propertyNames' && JSON.stringify(part) === '{"type":"string"}') ||
  (key === 'additionalProperties' && (part === false || isAnything(part)));

const isAnything = (part: unknown): boolean => isRecord(part) && Object.keys(part).length === 0;
