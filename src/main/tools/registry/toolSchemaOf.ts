import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';

/** The JSON Schema of a tool's arguments, without what only costs tokens. */
export function toolSchemaOf(schema: z.ZodType): Record<string, unknown> {
  const { $schema: _, ...emitted } = z.toJSONSchema(schema, { io: 'input' });
  return slim(emitted) as Record<string, unknown>;
}

/** Bounds that every whole number has. */
function slim(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(slim);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key, part]) => !isNoise(key, part, value))
      .map(([key, part]) => [key, key === 'properties' && isRecord(part) ? slimEach(part) : slim(part)]),
  );
}

const slimEach = (properties: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, slim(part)]));

const isNoise = (key: string, part: unknown, whole: Record<string, unknown>): boolean =>
  (key === 'minimum' && part === Number.MIN_SAFE_INTEGER) ||
  (key === 'maximum' && part === Number.MAX_SAFE_INTEGER) ||
  (key === 'propertyNames' && JSON.stringify(part) === '{"type":"string"}') ||
  (key === 'additionalProperties' && (part === false || ('propertyNames' in whole && isAnything(part))));

const isAnything = (part: unknown): boolean => isRecord(part) && Object.keys(part).length === 0;
