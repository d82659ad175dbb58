import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import type { TodoStatus } from '#shared/schemas/todo.ts';
import { todoHref, type Todo } from '../widgets/openTodos.ts';

export type FeedCard = inferRouterOutputs<AppRouter>['feed']['get']['cards'][number];

export interface NeedsRow {
  key: string;
  dot: string;
  title: string;
  sub: string;
  href: string;
  /** The chat that it waits in, where that has no address of its own. */
  chatId?: string;
  /** Only a to-do can be handed over or closed from its row. */
  todo?: Todo;
}

const NEEDS_TODO_STATUSES: ReadonlySet<TodoStatus> = new Set([
  'awaiting_review',
  'pending',
  'in_progress',
] as const);
const PRIORITIES = ['high', 'medium', 'low'] as const;
const DOTS = { high: 'bg-failed', medium: 'bg-needs-ink', low: 'bg-done' };

/** The sooner due first, and what has no date last. */
function byDueDate({ dueDate: one }: Todo, { dueDate: other }: Todo): number {
  if (!one || !other) return Number(!one) - Number(!other);
  return Date.parse(one) - Date.parse(other) || 0;
}

function chatOf(actions: FeedCard['actions']): Pick<NeedsRow, 'chatId'> {
  const chat = actions.map(({ resolves }) => resolves).find(({ via }) => via === 'chats.open');
  return chat && 'sessionId' in chat ? { chatId: chat.sessionId } : {};
}

/** What only the owner can do: the decisions that agents wait for, then the to-dos. */
export function needsRows(cards: readonly FeedCard[], todos: readonly Todo[]): NeedsRow[] {
  const decisions = cards
    .filter(({ type }) => type === 'decision_approval' || type === 'decision_input')
    .map(({ id, headline, body, href, actions }) => ({
      key: id,
      dot: 'bg-failed',
      title: headline,
      sub: body.split('\n', 1)[0]?.trim() || 'Waiting on your approval',
      href: href ?? '/operations',
      ...chatOf(actions),
    }));
  const open = todos
    .filter(({ status }) => NEEDS_TODO_STATUSES.has(status))
    .toSorted(
      (one, other) =>
        PRIORITIES.indexOf(one.priority) - PRIORITIES.indexOf(other.priority) || byDueDate(one, other),
    )
    .map((todo) => ({
      key: `todo-${todo.id}`,
      dot: DOTS[todo.priority],
      title: todo.title,
      sub:
        todo.status === 'awaiting_review'
          ? 'Awaiting your review'
          : `Your must-do · ${todo.priority} priority`,
      href: todoHref(todo.id),
      todo,
    }));
  return [...decisions, ...open];
}
