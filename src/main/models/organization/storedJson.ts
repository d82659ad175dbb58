import type { z } from 'zod';

/** A value stored as JSON text; null when it is missing or damaged. */
export function parseStored<Value>(schema: z.ZodType<Value>, text: string | null): Value | null {
  if (text === null) return null;
  try {
    return schema.parse(JSON.parse(text));
  } catch {
    return null;
  }
}
