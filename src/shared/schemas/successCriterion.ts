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

/** The expression of a pattern that stands between slashes; undefined for a plain text. It may not compile. */
export function criterionExpression(pattern: string): { source: string; flags: string } | undefined {
  const [, source, flags = ''] = /^\/(.+)\/([gimsuy]*)$/s.exec(pattern.trim()) ?? [];
  return source === undefined ? undefined : { source, flags };
}

export interface NormalizedCriterion {
  pattern: string;
  label?: string;
  blocking: boolean;
}

/** A criterion blocks unless it says that it does not. */
export function normalizeCriterion(criterion: SuccessCriterion): NormalizedCriterion {
  if (typeof criterion === 'string') return { pattern: criterion, blocking: true };
  const { pattern, label, blocking = true } = criterion;
  return { pattern, ...(label && { label }), blocking };
}
