/*
 * Reads to-dos together with their latest run in a single query. The filter becomes the WHERE
 * clause in matches, and listTodos flattens the result to the id and status of the run, while
 * other callers can take the fuller pairs.
 */
import { and, asc, desc, eq, isNull, type SQL } from 'drizzle-orm';
import { alias } from 'drizzle-orm/sqlite-core';
import { getDb, todos, workflowRuns } from '#main/db/index.ts';
import type { TodoStatus } from '#shared/schemas/todo.ts';

export interface TodoFilter {
  workspaceId: string;
  status?: TodoStatus | undefined;
  accepted?: boolean | undefined;
  /** Only the to-dos right below this one. */
  parentTaskId?: string | undefined;
  /** Otherwise those without a parent. */
  includeSubtasks?: boolean | undefined;
  assignedAgentId?: string | undefined;
  assigneeType?: 'human' | 'agent' | undefined;
}

export const listTodos = (filter: TodoFilter) =>
  todosWithLatestRun(filter).map(({ todo, latestRun }) => ({
    ...todo,
    latestRunId: latestRun?.id ?? null,
    latestRunStatus: latestRun?.status ?? null,
  }));

/** In the owner's order, each with the run that worked on it last. */
export function todosWithLatestRun(filter: TodoFilter) {
  const db = getDb();
  const linked = alias(workflowRuns, 'linked_runs');
  const latestRunId = db
    .select({ id: linked.id })
    .from(linked)
    .where(eq(linked.taskId, todos.id))
    .orderBy(desc(linked.startTime))
    .limit(1);
  return db
    .select({
      todo: todos,
      latestRun: {
        id: workflowRuns.id,
        status: workflowRuns.status,
        cost: workflowRuns.cost,
        startTime: workflowRuns.startTime,
        endTime: workflowRuns.endTime,
        playbookName: workflowRuns.playbookName,
        agentName: workflowRuns.agentName,
        triggeredBy: workflowRuns.triggeredBy,
        stepCursor: workflowRuns.stepCursor,
        error: workflowRuns.error,
      },
    })
    .from(todos)
    .leftJoin(workflowRuns, eq(workflowRuns.id, latestRunId))
    .where(matches(filter))
    .orderBy(asc(todos.sortOrder), desc(todos.createdAt))
    .all();
}

function matches({ parentTaskId, includeSubtasks, ...fields }: TodoFilter): SQL | undefined {
  // Compared with undefined, so accepted: false does filter. and() drops the undefined entries.
  const exact = (['workspaceId', 'status', 'accepted', 'assignedAgentId', 'assigneeType'] as const).map(
    (name) => (fields[name] === undefined ? undefined : eq(todos[name], fields[name])),
  );
  // A given parent wins over includeSubtasks.
  if (parentTaskId) return and(...exact, eq(todos.parentTaskId, parentTaskId));
  return and(...exact, includeSubtasks ? undefined : isNull(todos.parentTaskId));
}
