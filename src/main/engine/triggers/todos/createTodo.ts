import { eq, max } from 'drizzle-orm';
import { getDb, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { TodoCreate } from '#shared/schemas/todo.ts';

export type TodoRow = typeof todos.$inferSelect;

/** Puts a to-do at the end of the workspace's list. What is left out gets the table's default. */
export function createTodo(
  { sessionId, runId, tags, playbookInputs, suggestionContext, quickTaskSkillIds, ...fields }: TodoCreate,
  id = generateId(),
): TodoRow {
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
  eventBus.emit({ type: 'todo.created', todoId: todo.id });
  return todo;
}

/** No skills at all are stored as none chosen. */
export const filled = (skillIds: string[] | null | undefined): string[] | null =>
  skillIds?.length ? skillIds : null;
