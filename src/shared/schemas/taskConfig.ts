import { z } from 'zod';

/** Messages that a workflow sends unasked: with this tool, to exactly these people. */
export const AllowedMessagesSchema = z.object({
  /** With its connection. */
  tool: z.string(),
  people: z.array(z.string()),
  /** The workflow as the owner knew it. Changed by anybody else, it asks again. */
  version: z.number(),
});
export type AllowedMessages = z.infer<typeof AllowedMessagesSchema>;

/** How a quick task, or a playbook that serves as a task, behaves from run to run. */
export const TaskConfigSchema = z.object({
  kind: z.enum(['playbook', 'quick']).optional(),
  /** A run that finds nothing new says so in silence instead of writing a brief. */
  silenceWhenUnchanged: z.boolean().optional(),
  notifyOnBrief: z.boolean().optional(),
  outputDestination: z.literal('brief_card').nullable().optional(),
  autoApprovedToolNames: z.array(z.string()).optional(),
  allowedMessages: z.array(AllowedMessagesSchema).optional(),
  /** The only tools that a run may use. */
  allowedToolNames: z.array(z.string()).optional(),
  /** Knowledge that a run has no use for. */
  excludeContextIds: z.array(z.string()).optional(),
  readOnly: z.boolean().optional(),
  skillIds: z.array(z.string()).optional(),
  maxRunMinutes: z.number().nullable().optional(),
  retryPolicy: z.enum(['none', 'retry_once']).optional(),
  /** Failed runs in a row after which the schedule is paused; null: never. */
  failurePauseThreshold: z.number().nullable().optional(),
  inputs: z.record(z.string(), z.unknown()).optional(),
  successCriteria: z.array(z.string()).optional(),
});
export type TaskConfig = z.infer<typeof TaskConfigSchema>;
