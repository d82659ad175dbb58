import { z } from 'zod';

/** A check of a result: a plain text to find, or an expression between slashes; alone or with its label. */
export const SuccessCriterionSchema = z.union([
  z.string(),
  z.object({
    pattern: z.string(),
    label: z.string().optional(),
    blocking: z.boolean().optional(),
  }),
]);
export type SuccessCriterion = z.infer<typeof SuccessCriterionSchema>;
