import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { assignmentRefusal } from '../permissions/agentLimits.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { TODO_PRIORITIES, TODO_STATUSES } from '../support/fieldValues.ts';
import { trimmedText } from '../support/inputText.ts';
import { oneOf, parseInput, requiredText } from '../support/parseInput.ts';

const TodoChanges = z.object({
  title: requiredText.optional(),
  description: z.string().optional(),
  priority: oneOf(TODO_PRIORITIES).optional(),
  status: oneOf(TODO_STATUSES).optional(),
});

const isOver = (status: string | undefined): boolean => status === 'done' || status === 'cancelled';

export const updateTodo: ToolDefinition = {
  name: 'update_todo',
  description:
    'Change a to-do: its status, priority, title or description. Find its id with search_workspace.',
  inputSchema: {
    type: 'object',
    properties: {
      id: { type: 'string' },
      title: { type: 'string' },
      description: { type: 'string' },
      priority: { type: 'string', enum: TODO_PRIORITIES },
      status: { type: 'string', enum: TODO_STATUSES },
    },
    required: ['id'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  mockResponse: {
    id: 'todo-mock',
    entityType: 'todo',
    name: 'Sample to-do',
    updated: ['status', 'completedAt'],
  },
  async execute(input, context) {
    const id = trimmedText(input.id);
    if (!id) return { error: 'id is required' };
    const isTodo = and(eq(todos.id, id), eq(todos.workspaceId, context.workspaceId));
    const todo = getDb().select().from(todos).where(isTodo).get();
    if (!todo) return { error: `Todo not found: ${id}` };

    const { data, error } = parseInput(TodoChanges, input);
    if (error !== undefined) return { error };
    if (Object.keys(data).length === 0) {
      return {
        error: 'No fields to update. Provide at least one of: status, priority, title, description.',
      };
    }
    const { status } = data;
    const wasResting = isOver(todo.status) || todo.status === 'awaiting_review';
    const isReopened = wasResting && status !== undefined && status !== todo.status && !isOver(status);
    const givesWork = isReopened || data.title !== undefined || data.description !== undefined;
    const isOwn = todo.assignedAgentId === context.task.agentId && !isReopened && !todo.playbookId;
    const refusal = givesWork && !isOwn && assignmentRefusal(context.task, todo);
    if (refusal) return { error: refusal };
    const completedAt = isOver(status) ? timestamp() : null;
    const changes = { ...data, ...(status && { completedAt }) };
    getDb().update(todos).set(changes).where(isTodo).run();
    if (status === 'awaiting_review') eventBus.emit({ type: 'todo.awaiting_review', todoId: id });
    eventBus.emit({ type: 'todo.updated', todoId: id });
    return announceEntity(context, {
      id,
      entityType: 'todo',
      name: todo.title,
      updated: Object.keys(changes),
    });
  },
};
