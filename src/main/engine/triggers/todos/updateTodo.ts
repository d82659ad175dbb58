/*
 * Changes the given columns of one to-do, then emits the events that follow from its new status.
 * The write comes first, because the completion event is filled from the stored row. A call
 * without changes ends before both.
 */
import { eq } from 'drizzle-orm';
import { getDb, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import type { TodoUpdate } from '#shared/schemas/todo.ts';
import { filled } from './createTodo.ts';

export function updateTodo({
  id,
  status,
  tags,
  playbookInputs,
  quickTaskSkillIds,
  ...fields
}: TodoUpdate): void {
  const isOver = status === 'done' || status === 'cancelled';
  // An empty tags list is still written, as "[]", whereas an empty skill list becomes null.
  const changes = {
    ...fields,
    ...(status && { status, completedAt: isOver ? timestamp() : null }),
    ...(tags && { tags: JSON.stringify(tags) }),
    ...(playbookInputs && { playbookInputs: JSON.stringify(playbookInputs) }),
    ...(quickTaskSkillIds !== undefined && { quickTaskSkillIds: filled(quickTaskSkillIds) }),
  };
  // Null doesn't count as missing here, so a call that only clears dueDate goes through.
  if (Object.values(changes).every((value) => value === undefined)) return;
  getDb().update(todos).set(changes).where(eq(todos.id, id)).run();
  if (status === 'awaiting_review') eventBus.emit({ type: 'todo.awaiting_review', todoId: id });
  if (status === 'done') announceCompletion(id);
  eventBus.emit({ type: 'todo.updated', todoId: id });
}

function announceCompletion(id: string): void {
  const { title, assigneeType, assignedAgentId } = todos;
  const todo = getDb()
    .select({ title, assigneeType, assignedAgentId })
    .from(todos)
    .where(eq(todos.id, id))
    .get();
  // No completion is announced for an id that has no row.
  if (todo) eventBus.emit({ type: 'todo.completed', todoId: id, ...todo });
}
