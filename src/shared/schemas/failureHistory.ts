import { z } from 'zod';

/** `compile_miss`: the plan left an input open, which the planner can mend; the others it can't. */
export const AuthoringFailureClassSchema = z.enum([
  'compile_miss',
  'runtime_quota',
  'runtime_rate_limit',
  'runtime_auth',
  'runtime_external',
]);
export type AuthoringFailureClass = z.infer<typeof AuthoringFailureClassSchema>;

/** One failed test of a step. A failure without a message has neither class nor code. */
export const FailureHistoryEntrySchema = z.object({
  runId: z.string(),
  failedAt: z.string(),
  class: AuthoringFailureClassSchema.optional(),
  code: z.string().optional(),
  message: z.string().optional(),
});
export type FailureHistoryEntry = z.infer<typeof FailureHistoryEntrySchema>;
