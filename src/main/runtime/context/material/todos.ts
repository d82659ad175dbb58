/*
 * Picks the few open to-dos of a workspace that bear on a message. The newest open rows are read,
 * their titles are matched against the query, and the choice is filtered by permission.
 */
import { and, desc, eq, inArray } from 'drizzle-orm';
import { getDb, todos } from '#main/db/index.ts';
import { choose, type Chosen } from './choose.ts';
import { matchNames } from './nameMatcher.ts';
import type { PromptRequest } from './PromptRequest.ts';

export type TurnTodo = Chosen<typeof todos.$inferSelect>;

const NEWEST = 200;
const MOST = 8;

/** The open to-dos that the message is about. */
export function chooseTodos({ task, query, mayUse }: PromptRequest): TurnTodo[] {
  const open = getDb()
    .select()
    .from(todos)
    .where(
      and(
        eq(todos.workspaceId, task.workspaceId),
        inArray(todos.status, ['pending', 'in_progress', 'awaiting_review']),
      ),
    )
    .orderBy(desc(todos.createdAt))
    .limit(NEWEST)
    .all();
  const relevant = matchNames(
    query,
    open.map(({ id, title }) => ({ id, name: title })),
  );
  // Permission is checked before the cut, so a row that may not be used takes none of the 8
  // places.
  return choose(open, { relevant })
    .filter((row) => mayUse('todo', row))
    .slice(0, MOST);
}
