/*
 * Removes a to-do and its subtree in one transaction, along with the recurrence hooks of the rows
 * it deletes, and unlinks their runs. The ids come from childrenFirst, so the rows below go before
 * the one above. The scheduler is told afterwards, and only if a hook row really went.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, hooks, todos, workflowRuns } from '#main/db/index.ts';
import { reloadScheduler } from '../hooks/hookRows.ts';

/** Deletes a to-do with everything below it. The runs that worked on them stay, without their link. */
export function deleteTodo(workspaceId: string, id: string): void {
  const todo = readTodo(workspaceId, id);
  if (!todo) throw new Error(`Task ${id} not found`);
  // Only the to-do named by the caller is checked; one below it that is in progress goes along.
  if (todo.status === 'in_progress' || todo.status === 'awaiting_review') {
    throw new Error('Cannot delete a task that is in flight — cancel the run or wait for it to finish');
  }
  const deletedHooks = getDb().transaction((tx) =>
    childrenFirst(id).reduce((count, each) => {
      const row = readTodo(workspaceId, each);
      if (!row) return count;
      const hook = row.recurrenceHookId
        ? tx.delete(hooks).where(eq(hooks.id, row.recurrenceHookId)).run().changes
        : 0;
      tx.update(workflowRuns).set({ taskId: null }).where(eq(workflowRuns.taskId, each)).run();
      tx.delete(todos).where(eq(todos.id, each)).run();
      return count + hook;
    }, 0),
  );
  if (deletedHooks > 0) reloadScheduler();
}

export const readTodo = (workspaceId: string, id: string) =>
  getDb()
    .select()
    .from(todos)
    .where(and(eq(todos.id, id), eq(todos.workspaceId, workspaceId)))
    .get();

/** The to-do last, and each once, even where parents form a circle. */
function childrenFirst(id: string, seen = new Set<string>()): string[] {
  if (seen.has(id)) return [];
  // Marked before going down: if A is above B and B above A, starting at A gives B, A.
  seen.add(id);
  const children = getDb().select({ id: todos.id }).from(todos).where(eq(todos.parentTaskId, id)).all();
  return [...children.flatMap((child) => childrenFirst(child.id, seen)), id];
}
