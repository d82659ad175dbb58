/*
 * Zod schemas for the work a hook sets off, joined into one union. The `type` literal decides
 * which object the input is checked against, so each kind needs a literal of its own.
 */
import { z } from 'zod';

export const RunPlaybookActionSchema = z.object({
  type: z.literal('run_playbook'),
  playbookId: z.string(),
});

/**
 * Parsing fills in `priority` and `assigneeType`, so the inferred type has both even where the
 * input left them out.
 */
export const CreateTaskActionSchema = z.object({
  type: z.literal('create_task'),
  title: z.string(),
  description: z.string().optional(),
  priority: z.enum(['low', 'medium', 'high']).default('medium'),
  assigneeType: z.enum(['human', 'agent']).default('human'),
  assignedAgentId: z.string().optional(),
  playbookId: z.string().optional(),
});

export const RunTaskActionSchema = z.object({ type: z.literal('run_task'), todoId: z.string() });

/** What a hook does when it fires. */
export const HookActionSchema = z.discriminatedUnion('type', [
  RunPlaybookActionSchema,
  CreateTaskActionSchema,
  RunTaskActionSchema,
]);
export type HookAction = z.infer<typeof HookActionSchema>;
export type RunPlaybookAction = z.infer<typeof RunPlaybookActionSchema>;
export type CreateTaskAction = z.infer<typeof CreateTaskActionSchema>;
export type RunTaskAction = z.infer<typeof RunTaskActionSchema>;
