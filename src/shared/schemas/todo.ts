/*
 * Checks what is sent to create a to-do, to change one, or to run a task once. The first two build
 * on one shared table of fields, so a field added there is accepted by both. The one-off task has
 * its own stricter schema, which trims its title and prompt before it measures them: a title of
 * three blanks is refused.
 */
import { z } from 'zod';

export const todoStatusEnum = z.enum(['pending', 'in_progress', 'awaiting_review', 'done', 'cancelled']);
export type TodoStatus = z.infer<typeof todoStatusEnum>;

export const todoPriorityEnum = z.enum(['low', 'medium', 'high']);

const texts = z.array(z.string());
const record = z.record(z.string(), z.unknown());

/** What an owner or a screen says about a to-do. */
const fields = {
  title: z.string(),
  description: z.string(),
  priority: todoPriorityEnum,
  /** A day or a time. */
  dueDate: z.string().nullable(),
  parentTaskId: z.string().nullable(),
  assigneeType: z.enum(['human', 'agent']),
  assignedAgentId: z.string().nullable(),
  playbookId: z.string().nullable(),
  tags: texts,
  playbookInputs: record,
  /** The to-do is not due before this time. */
  scheduledAt: z.string().nullable(),
  kind: z.enum(['quick', 'playbook']),
  quickPrompt: z.string().nullable(),
  outputDestination: z.literal('brief_card').nullable(),
  silenceWhenUnchanged: z.boolean(),
  quickTaskSkillIds: texts.nullable(),
};

/**
 * The order matters: `partial()` makes every shared field optional, and `extend()` then makes
 * `title` required again. A `status` sent here is dropped without an error, as the schema doesn't
 * know it.
 */
export const TodoCreateSchema = z.object(fields).partial().extend({
  workspaceId: z.string(),
  title: z.string(),
  source: z.string().optional(),
  accepted: z.boolean().optional(),
  sessionId: z.string().nullish(),
  runId: z.string().nullish(),
  /** What a suggested to-do was made from. */
  suggestionContext: record.nullish(),
  notifyOnBrief: z.boolean().optional(),
  quickTaskAutoApprovedToolNames: texts.optional(),
});
export type TodoCreate = z.infer<typeof TodoCreateSchema>;

/**
 * Null passes only for nullable fields: `dueDate: null` is accepted, `title: null` is not.
 */
export const TodoUpdateSchema = z.object(fields).partial().extend({
  id: z.string(),
  status: todoStatusEnum.optional(),
});
export type TodoUpdate = z.infer<typeof TodoUpdateSchema>;

/** A task that is run once. */
export const QuickDispatchSchema = z.object({
  workspaceId: z.string(),
  title: z.string().trim().min(1),
  prompt: z.string().trim().min(1, 'Say what should be done first.'),
  agentId: z.string().min(1),
  outputDestination: z.literal('brief_card'),
  quickTaskSkillIds: texts.default([]),
});
/**
 * The parsed form: `quickTaskSkillIds` is always a list here, though the input may omit it.
 */
export type QuickDispatch = z.infer<typeof QuickDispatchSchema>;
