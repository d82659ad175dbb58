/*
 * Reads the owner's to-dos and works out their order, deadline chips and counts for the views on
 * Home. The summary is a plain function of the list and a time, and the hook feeds it the polled
 * list and the current minute, so a chip can change between two polls.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { chipForDeadline, rankFor, todoDeadline } from '#shared/feed/index.ts';
import { localDate } from '#shared/localDate.ts';

const POLL_MS = 15_000;

export const TODOS_PAGE = '/operations?scope=todos';
export const todoHref = (id: string): string => `${TODOS_PAGE}&selected=${encodeURIComponent(id)}`;

export type Todo = inferRouterOutputs<AppRouter>['todos']['list'][number];
type SummarizedTodo = Pick<Todo, 'id' | 'status' | 'priority' | 'dueDate' | 'createdAt' | 'completedAt'>;

/** The open to-dos, the most urgent first, and how many there are of each sort. */
export function summarizeTodos<Listed extends SummarizedTodo>(todos: readonly Listed[], now: number) {
  // A lower rank comes first. Equal ranks are settled by id, so rows do not swap places from one
  // poll to the next.
  const openSorted = todos
    .filter(({ status }) => status === 'pending' || status === 'in_progress')
    .map((todo) => {
      const deadline = todoDeadline(todo.dueDate, now);
      const ageMs = now - Date.parse(todo.createdAt);
      return {
        todo,
        chip: chipForDeadline(deadline, now),
        rank: rankFor({ deadline, ageMs, priority: todo.priority }, now),
      };
    })
    .toSorted((a, b) => a.rank - b.rank || (a.todo.id < b.todo.id ? -1 : 1));
  // Days are compared in local time: a to-do done at 11:50 PM no longer counts as done today at
  // 12:10 AM.
  const today = localDate(new Date(now));
  return {
    openSorted,
    openCount: openSorted.length,
    overdueCount: openSorted.filter(({ chip }) => chip === 'Overdue').length,
    dueTodayCount: openSorted.filter(({ chip }) => chip === 'Due today').length,
    doneTodayCount: todos.filter(
      ({ status, completedAt }) =>
        status === 'done' && completedAt && localDate(new Date(completedAt)) === today,
    ).length,
  };
}

/** The owner's own to-dos; nothing until they are known. */
export function useOpenTodos(workspaceId: string) {
  const now = useMinute();
  const { data } = api.todos.list.useQuery(
    { workspaceId, assigneeType: 'human', accepted: true },
    // Agents and jobs add to them too.
    { refetchInterval: POLL_MS, refetchOnMount: 'always' },
  );
  // Undefined before the first answer, which callers tell apart from a list with nothing open.
  return data && summarizeTodos(data, now);
}
