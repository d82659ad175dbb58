import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { assignmentRefusal } from '../permissions/agentLimits.ts';
import { defineTool } from '../registry/defineTool.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { TODO_PRIORITIES, TODO_STATUSES } from '../support/fieldValues.ts';
import { oneOf, requiredText } from '../support/parseInput.ts';
import { todoOfChat } from './todoOfChat.ts';

const TodoChanges = z.object({
  id: requiredText.describe('From search_workspace'),
  title: requiredText.optional(),
  description: z.string().optional(),
  priority: oneOf(TODO_PRIORITIES).optional(),
  status: oneOf(TODO_STATUSES).optional(),
});

const isOver = (status: string | undefined): boolean => status === 'done' || status === 'cancelled';

export const updateTodo = defineTool({
  name: 'update_todo',
  description: 'Change or close a to-do. Give only what changes.',
  input: TodoChanges,
  sideEffects: 'internal_write',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  mockResponse: {
    id: 'todo-mock',
    entityType: 'todo',
    name: 'Sample to-do',
    updated: ['status', 'completedAt'],
  },
  endsTurn: (words, { output }) =>
    isRecord(output) && output.endsWorkOfChat === true ? words || undefined : undefined,
  run({ id, ...data }, context) {
    const isTodo = and(eq(todos.id, id), eq(todos.workspaceId, context.workspaceId));
    const todo = getDb().select().from(todos).where(isTodo).get();
    if (!todo) return { error: `Todo not found: ${id}` };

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
    const { sessionId } = context.task;
    const endsWorkOfChat =
      status === 'done' && sessionId !== undefined && todoOfChat(context.workspaceId, sessionId)?.id === id;
    const completedAt = isOver(status) ? timestamp() : null;
    const changes = { ...data, ...(status && { completedAt }) };
    getDb().update(todos).set(changes).where(isTodo).run();
    if (status === 'awaiting_review') eventBus.emit({ type: 'todo.awaiting_review', todoId: id });
    eventBus.emit({ type: 'todo.updated', todoId: id, ...(endsWorkOfChat && { doneInChat: true }) });
    const entity = announceEntity(context, {
      id,
      entityType: 'todo',
      name: todo.title,
      updated: Object.keys(changes),
    });
    return endsWorkOfChat ? { ...entity, endsWorkOfChat } : entity;
  },
});
