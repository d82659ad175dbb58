import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, time } from './columns.ts';

/**
 * A writer has to give `id`, `workspaceId`, `title` and `createdAt`; the other columns are
 * nullable or have a default. Null and an empty list stay distinct in `quickTaskSkillIds`, which
 * has no default, unlike `quickTaskAutoApprovedToolNames`. The first index yields the rows of one
 * workspace already sorted by `sortOrder`, and the second finds the rows that share a parent
 * without a scan.
 */
export const todos = sqliteTable(
  'todos',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    title: text('title').notNull(),
    description: text('description').notNull().default(''),
    status: text('status')
      .$type<'pending' | 'in_progress' | 'awaiting_review' | 'done' | 'cancelled'>()
      .notNull()
      .default('pending'),
    priority: text('priority').$type<'low' | 'medium' | 'high'>().notNull().default('medium'),
    /** A day or a time. */
    dueDate: text('due_date'),
    sortOrder: integer('sort_order').notNull().default(0),
    source: text('source').notNull().default('manual'),
    accepted: flag('accepted').notNull().default(true),
    createdAt: time('created_at').notNull(),
    completedAt: time('completed_at'),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
    parentTaskId: text('parent_task_id'),
    assigneeType: text('assignee_type').$type<'human' | 'agent'>().notNull().default('human'),
    assignedAgentId: text('assigned_agent_id'),
    playbookId: text('playbook_id'),
    // JSON that its writers and readers handle as text.
    tags: text('tags').notNull().default('[]'),
    suggestionContext: text('suggestion_context'),
    playbookInputs: text('playbook_inputs').notNull().default('{}'),
    scheduledAt: time('scheduled_at'),
    recurrenceHookId: text('recurrence_hook_id'),
    kind: text('kind').$type<'quick' | 'playbook'>().notNull().default('playbook'),
    quickPrompt: text('quick_prompt'),
    outputDestination: text('output_destination').$type<'brief_card'>(),
    silenceWhenUnchanged: flag('silence_when_unchanged').notNull().default(false),
    notifyOnBrief: flag('notify_on_brief').notNull().default(false),
    quickTaskAutoApprovedToolNames: jsonList('quick_task_auto_approved_tool_names').notNull().default([]),
    quickTaskReadOnly: flag('quick_task_read_only').notNull().default(false),
    quickTaskSkillIds: jsonList('quick_task_skill_ids'),
    failurePauseThreshold: integer('failure_pause_threshold'),
    consecutiveFailures: integer('consecutive_failures').notNull().default(0),
    recurrencePausedAt: time('recurrence_paused_at'),
  },
  (table) => [
    index('idx_todos_workspace').on(table.workspaceId, table.sortOrder),
    index('idx_todos_parent').on(table.parentTaskId),
  ],
);
