import { z } from 'zod';

export const ValueTypeSchema = z.enum([
  'null',
  'undefined',
  'array',
  'string',
  'number',
  'boolean',
  'object',
]);
export type ValueType = z.infer<typeof ValueTypeSchema>;

/** The shape of a tool's result: names and types of fields, never a value. */
export const ValueShapeSchema = z.object({
  type: ValueTypeSchema,
  /** For lists: their length, and the fields of those items that were looked at. */
  count: z.number().optional(),
  itemFields: z.array(z.string()).optional(),
  /** For objects. */
  fields: z.array(z.string()).optional(),
  fieldTypes: z.record(z.string(), ValueTypeSchema).optional(),
  /** There was more than is told here. */
  truncated: z.literal(true).optional(),
});
export type ValueShape = z.infer<typeof ValueShapeSchema>;
