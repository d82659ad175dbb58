import { and, asc, desc, eq, gte, notInArray } from 'drizzle-orm';
import { chatMessages, chatSessions, getDb, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { todoRunPrompt } from '#shared/todoRunPrompt.ts';

/** A to-do that is handed to an agent and its chat know each other by the message that handed it over. */
const { id, title, description, dueDate, createdAt } = todos;
const asked = { id, title, description, dueDate, createdAt };

/** The open to-do that a chat was begun for. */
export function todoOfChat(
  workspaceId: string,
  sessionId: string,
): { id: string; title: string } | undefined {
  const db = getDb();
  const first = db
    .select({ content: chatMessages.content, sentAt: chatMessages.createdAt })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), eq(chatMessages.role, 'user')))
    .orderBy(asc(chatMessages.createdAt))
    .limit(1)
    .get();
  if (!first) return undefined;
  const isOpen = and(eq(todos.workspaceId, workspaceId), notInArray(todos.status, ['done', 'cancelled']));
  return db
    .select(asked)
    .from(todos)
    .where(isOpen)
    .all()
    .find((todo) => todo.createdAt <= first.sentAt && todoRunPrompt(todo) === first.content);
}

/** The latest chat in which an agent was asked to do a to-do. Its work is not begun a second time. */
export function chatOfTodo(workspaceId: string, todoId: string): string | null {
  const db = getDb();
  const todo = db
    .select(asked)
    .from(todos)
    .where(and(eq(todos.id, todoId), eq(todos.workspaceId, workspaceId)))
    .get();
  if (!todo) return null;
  const chat = db
    .select({ id: chatSessions.id })
    .from(chatMessages)
    .innerJoin(chatSessions, eq(chatSessions.id, chatMessages.sessionId))
    .where(
      and(
        eq(chatSessions.workspaceId, workspaceId),
        eq(chatMessages.role, 'user'),
        eq(chatMessages.content, todoRunPrompt(todo)),
        gte(chatMessages.createdAt, todo.createdAt),
      ),
    )
    .orderBy(desc(chatMessages.createdAt))
    .limit(1)
    .get();
  return chat?.id ?? null;
}

/** To-dos as the agents close them that were asked to do them. The owner is told, and can take it back. */
export async function* followDoneInChats(signal: AbortSignal): AsyncGenerator<{ id: string; title: string }> {
  const done: string[] = [];
  let woken = Promise.withResolvers<void>();
  const wake = () => woken.resolve();
  const note = ({ todoId, doneInChat }: { todoId: string; doneInChat?: boolean }) => {
    if (!doneInChat) return;
    done.push(todoId);
    wake();
  };
  eventBus.on('todo.updated', note);
  signal.addEventListener('abort', wake, { once: true });
  try {
    while (!signal.aborted) {
      await woken.promise;
      woken = Promise.withResolvers();
      for (const todoId of done.splice(0)) {
        const todo = getDb().select({ id, title }).from(todos).where(eq(id, todoId)).get();
        if (todo) yield todo;
      }
    }
  } finally {
    signal.removeEventListener('abort', wake);
    eventBus.off('todo.updated', note);
  }
}
