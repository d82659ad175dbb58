import { z } from 'zod';

function isJsonSchema(schema: Record<string, unknown>): boolean {
  try {
    z.fromJSONSchema({ ...schema, type: 'object' });
    return true;
  } catch {
    return false;
  }
}

/** The JSON Schema of a tool's arguments. A broken one would fail every model call that offers the tool. */
export const ToolParametersSchema = z
  .looseObject({
    type: z.literal('object').optional(),
    properties: z.record(z.string(), z.record(z.string(), z.unknown())).optional(),
    required: z.array(z.string()).optional(),
  })
  .refine(isJsonSchema, 'must be a JSON Schema');
