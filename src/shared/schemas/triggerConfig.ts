import { z } from 'zod';

/** When a playbook runs. */
export const TriggerConfigSchema = z.object({
  type: z.enum(['manual', 'schedule', 'webhook']),
  enabled: z.boolean().default(false),
  /** A cron expression. */
  schedule: z.string().optional(),
  timezone: z.string().optional(),
  /** The schedule was learned and stays off until a first run without the owner has passed. */
  pendingVerification: z.boolean().optional(),
  verifyRunId: z.string().optional(),
  verifyAttempts: z.number().optional(),
});
export type TriggerConfig = z.infer<typeof TriggerConfigSchema>;

/** Runs start by the clock, with nobody there to answer a question. */
export function isUnattendedTrigger(
  trigger: { type?: unknown; enabled?: unknown } | null | undefined,
): boolean {
  return trigger?.type === 'schedule' && trigger.enabled === true;
}
