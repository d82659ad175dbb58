/*
 * Holds the writes to the to-do table and the read by workspace that deleting relies on. Creating
 * and changing write the row first and emit afterwards, so a listener that reads it back finds the
 * new state. Tags and playbook inputs are stored as JSON text. Deleting emits nothing here, but
 * reloads the scheduler if hooks went along.
 */
import { and, eq, max } from 'drizzle-orm';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { eventBus, markOutsideText } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { TodoCreate, TodoUpdate } from '#shared/schemas/todo.ts';

export type TodoRow = typeof todos.$inferSelect;

/** Puts a to-do at the end of the workspace's list. What is left out gets the table's default. */
export function createTodo(
  { sessionId, runId, tags, playbookInputs, suggestionContext, quickTaskSkillIds, ...fields }: TodoCreate,
  id = generateId(),
): TodoRow {
  // The maximum counts subtasks too and is null for a workspace without to-dos, whose first one
  // then gets 1. With 1, 2 and 4 taken the next is 5: gaps aren't filled.
  const last = getDb()
    .select({ sortOrder: max(todos.sortOrder) })
    .from(todos)
    .where(eq(todos.workspaceId, fields.workspaceId))
    .get();
  const todo = getDb()
    .insert(todos)
    .values({
      ...fields,
      id,
      sortOrder: (last?.sortOrder ?? 0) + 1,
      createdAt: timestamp(),
      createdBySessionId: sessionId,
      createdByRunId: runId,
      tags: JSON.stringify(tags ?? []),
      playbookInputs: JSON.stringify(playbookInputs ?? {}),
      suggestionContext: suggestionContext ? JSON.stringify(suggestionContext) : null,
      quickTaskSkillIds: filled(quickTaskSkillIds),
    })
    .returning()
    .get();
  // Whoever sent the invitation wrote its title.
  if (fields.source === 'calendar') markOutsideText(fields.workspaceId, { type: 'todo', id: todo.id });
  // Emitted after the calendar mark, so a listener already finds the to-do marked.
  eventBus.emit({ type: 'todo.created', todoId: todo.id });
  return todo;
}

/** No skills at all are stored as none chosen. */
const filled = (skillIds: string[] | null | undefined): string[] | null =>
  skillIds?.length ? skillIds : null;

export function updateTodo({
  id,
  status,
  tags,
  playbookInputs,
  quickTaskSkillIds,
  ...fields
}: TodoUpdate): void {
  const isOver = status === 'done' || status === 'cancelled';
  // A key is present only if the caller gave it. Null is a value and clears a column, while
  // undefined leaves it alone. Any status rewrites completedAt too, so reopening a finished to-do
  // clears its time.
  const changes = {
    ...fields,
    ...(status && { status, completedAt: isOver ? timestamp() : null }),
    ...(tags && { tags: JSON.stringify(tags) }),
    ...(playbookInputs && { playbookInputs: JSON.stringify(playbookInputs) }),
    ...(quickTaskSkillIds !== undefined && { quickTaskSkillIds: filled(quickTaskSkillIds) }),
  };
  // Drizzle refuses an update that sets nothing, and without a change there is nothing to
  // announce.
  if (Object.values(changes).every((value) => value === undefined)) return;
  getDb().update(todos).set(changes).where(eq(todos.id, id)).run();
  if (status === 'awaiting_review') eventBus.emit({ type: 'todo.awaiting_review', todoId: id });
  if (status === 'done') announceCompletion(id);
  eventBus.emit({ type: 'todo.updated', todoId: id });
}

/**
 * Reads the row after the update, so a title changed in the same call is the one announced.
 */
function announceCompletion(id: string): void {
  const { title, assigneeType, assignedAgentId } = todos;
  const todo = getDb()
    .select({ title, assigneeType, assignedAgentId })
    .from(todos)
    .where(eq(todos.id, id))
    .get();
  if (todo) eventBus.emit({ type: 'todo.completed', todoId: id, ...todo });
}

/** Deletes a to-do with everything below it. The runs that worked on them stay, without their link. */
export function deleteTodo(workspaceId: string, id: string): void {
  const todo = readTodo(workspaceId, id);
  if (!todo) throw new Error(`Task ${id} not found`);
  if (todo.status === 'in_progress' || todo.status === 'awaiting_review') {
    throw new Error('Cannot delete a task that is in flight — cancel the run or wait for it to finish');
  }
  // Hooks, links and rows change together or not at all. The sum counts the hook rows that were
  // really deleted.
  const deletedHooks = getDb().transaction((tx) =>
    childrenFirst(id).reduce((count, each) => {
      const row = readTodo(workspaceId, each);
      // Passes over a row below that belongs to another workspace.
      if (!row) return count;
      // Where several to-dos share a hook, the first one deletes it and the later ones add 0.
      const hook = row.recurrenceHookId
        ? tx.delete(hooks).where(eq(hooks.id, row.recurrenceHookId)).run().changes
        : 0;
      tx.update(workflowRuns).set({ taskId: null }).where(eq(workflowRuns.taskId, each)).run();
      tx.delete(todos).where(eq(todos.id, each)).run();
      return count + hook;
    }, 0),
  );
  // Runs after the transaction, so a rollback leaves the scheduler alone.
  if (deletedHooks > 0) scheduler.reload();
}

export const readTodo = (workspaceId: string, id: string) =>
  getDb()
    .select()
    .from(todos)
    .where(and(eq(todos.id, id), eq(todos.workspaceId, workspaceId)))
    .get();

/** The to-do last, and each once, even where parents form a circle. */
function childrenFirst(id: string, seen = new Set<string>()): string[] {
  // Ends the walk where a circle comes back to a to-do already visited.
  if (seen.has(id)) return [];
  seen.add(id);
  const children = getDb().select({ id: todos.id }).from(todos).where(eq(todos.parentTaskId, id)).all();
  return [...children.flatMap((child) => childrenFirst(child.id, seen)), id];
}
