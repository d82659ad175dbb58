import { z } from 'zod';

/** A choice that the compiler made, with its reason. */
export const CompileDecisionSchema = z.object({
  kind: z.enum(['tool_selected', 'approval_set', 'binder_fit_checked', 'archetype_fit_scored']),
  operationId: z.string().optional(),
  stepId: z.string().optional(),
  detail: z.string(),
  /** Recorded, but not shown as a notable choice. */
  silent: z.boolean(),
  overridable: z.boolean(),
  overrideAction: z.literal('specify_search_tool').optional(),
});
export type CompileDecision = z.infer<typeof CompileDecisionSchema>;
