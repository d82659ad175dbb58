import { z } from 'zod';

/** What may be repeated automatically in a run, by the tools that it may use. */
export const RunRetryPolicySchema = z.object({
  profile: z.string(),
  /** After a failure that passes, and after a restart. */
  autoRetryAllowed: z.boolean(),
  /** How often an answer that fails its checks may send the agent back. */
  maxVerifierRetries: z.number().int().min(0),
  /** For the owner: why the run was not resumed. */
  autoRetrySkipReason: z.string().optional(),
});
export type RunRetryPolicy = z.infer<typeof RunRetryPolicySchema>;

/** The run's input that holds its policy. Inputs with a leading underscore are never shown to the agent. */
export const RETRY_POLICY_INPUT_KEY = '_retryPolicy';

export function readRunRetryPolicy(inputs: Record<string, unknown>): RunRetryPolicy | undefined {
  return RunRetryPolicySchema.safeParse(inputs[RETRY_POLICY_INPUT_KEY]).data;
}
