/*
 * Builds the work queue: reads the workspace's to-dos with their latest run, keeps those of one
 * tab and adds whether each can be worked on. The readiness rule stands by itself, so that
 * starting a run can apply the same one.
 */
import { timestamp } from '#main/db/index.ts';
import type { TodoStatus } from '#shared/schemas/todo.ts';
import type { TodoRow } from './todoChanges.ts';
import { todosWithLatestRun } from './listTodos.ts';

/** Whether everything is there for somebody to work on a to-do. */
export type TodoReadiness = 'ready' | 'needs-config' | 'unassigned';

export interface QueueItem {
  kind: 'task';
  todo: TodoRow;
  latestRun: ReturnType<typeof todosWithLatestRun>[number]['latestRun'];
  readiness: TodoReadiness;
}

const ACTIVE_TASK_STATUSES: ReadonlySet<TodoStatus> = new Set(['in_progress', 'awaiting_review']);
const FINISHED_TASK_STATUSES: ReadonlySet<TodoStatus> = new Set(['done', 'cancelled']);

/** The to-dos of one tab of the work queue: "inbox", "active", or else what is finished. */
export function queueItems(workspaceId: string, tab: string): QueueItem[] {
  const now = timestamp();
  const isOnTab = (todo: TodoRow): boolean => {
    switch (tab) {
      case 'inbox':
        // A to-do without a scheduled time is due at once; a later time keeps it off all tabs
        // until then, as a recurrence hook does while it is pending.
        return todo.status === 'pending' && !todo.recurrenceHookId && (todo.scheduledAt ?? '') <= now;
      case 'active':
        return ACTIVE_TASK_STATUSES.has(todo.status);
      default:
        return FINISHED_TASK_STATUSES.has(todo.status);
    }
  };
  // Without includeSubtasks, only to-dos that have no parent reach the queue.
  return todosWithLatestRun({ workspaceId })
    .filter(({ todo }) => isOnTab(todo))
    .map(({ todo, latestRun }) => ({ kind: 'task', todo, latestRun, readiness: readinessOf(todo) }));
}

export function readinessOf({
  kind,
  assigneeType,
  assignedAgentId,
  playbookId,
  quickPrompt,
}: Pick<TodoRow, 'kind' | 'assigneeType' | 'assignedAgentId' | 'playbookId' | 'quickPrompt'>): TodoReadiness {
  // A quick task is judged by its agent and prompt alone; assigneeType plays no part.
  if (kind === 'quick') {
    if (!assignedAgentId) return 'unassigned';
    return quickPrompt?.trim() ? 'ready' : 'needs-config';
  }
  if (assigneeType !== 'agent') return 'unassigned';
  // A playbook is enough, even with no agent chosen.
  if (playbookId) return 'ready';
  return assignedAgentId ? 'needs-config' : 'unassigned';
}
