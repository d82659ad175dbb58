import { z } from 'zod';
import { HookActionSchema } from './hookAction.ts';

export const HookTypeSchema = z.enum(['manual', 'schedule', 'event', 'chat', 'post-execution', 'webhook']);
export type HookType = z.infer<typeof HookTypeSchema>;

/** Hooks of room responsibilities are stored with a source of their own, which nobody may send. */
const SourceSchema = z.enum(['manual', 'playbook_trigger']);

/** What starts work by itself, and the work that it starts. */
export const HookSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  type: HookTypeSchema,
  /** Of an `event` hook: the type of the domain event that fires it. */
  triggerEvent: z.string().nullish(),
  /** A copy from the action, for lookups. */
  playbookId: z.string().nullish(),
  active: z.boolean(),
  /** Of a schedule: `cron`, `timezone` and `catchUpMissed`. */
  config: z.record(z.string(), z.unknown()),
  action: HookActionSchema.nullish(),
  source: z.string(),
  lastTriggeredAt: z.string().nullish(),
  createdAt: z.string(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
});

export const HookCreateSchema = HookSchema.omit({
  id: true,
  createdAt: true,
  lastTriggeredAt: true,
  createdBySessionId: true,
  createdByRunId: true,
}).extend({
  playbookId: z.string().nullish().default(''),
  active: z.boolean().default(true),
  config: z.record(z.string(), z.unknown()).default({}),
  source: SourceSchema.default('manual'),
});
export type HookCreate = z.infer<typeof HookCreateSchema>;

export const HookUpdateSchema = HookSchema.extend({ source: SourceSchema }).partial().required({ id: true });
export type HookUpdate = z.infer<typeof HookUpdateSchema>;

/** What a hook can be set to wait for. */
export const HOOK_EVENTS = [
  'artifact.created',
  'artifact.updated',
  'artifact.lifecycle_changed',
  'chat.turn_completed',
  'connection.connected',
  'context_file.created',
  'knowledge.extracted',
  'memory.saved',
  'run.completed',
  'run.failed',
  'todo.created',
  'todo.updated',
  'todo.awaiting_review',
  'todo.completed',
] as const;

/** Each as what then starts the work. */
export const HOOK_EVENT_WORDS: Readonly<Record<string, string>> = {
  'artifact.created': 'A document is created',
  'artifact.updated': 'A document is changed',
  'artifact.lifecycle_changed': "A document's status changes",
  'chat.turn_completed': 'An agent has answered in a chat',
  'connection.connected': 'A service is connected',
  'context_file.created': 'A knowledge file is added',
  'knowledge.extracted': 'New knowledge is found',
  'memory.saved': 'A memory is saved',
  'run.completed': 'A run completes',
  'run.failed': 'A run fails',
  'todo.created': 'A to-do is created',
  'todo.updated': 'A to-do is changed',
  'todo.awaiting_review': 'A to-do awaits review',
  'todo.completed': 'A to-do is completed',
} satisfies Record<(typeof HOOK_EVENTS)[number], string>;
