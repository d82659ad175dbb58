/*
 * Checks that a to-do and the chat begun for it find each other, and that closing this to-do, and
 * no other, ends the chat's turn. The link is nothing but the text of the first message and the
 * order of times, so two to-dos of the same title are set a month apart.
 */
import { expect, it } from 'vitest';
import { chatMessages, chatSessions, getDb, timestamp, todos } from '#main/db/index.ts';
import { todoRunPrompt } from '#shared/todoRunPrompt.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { chatOfTodo, todoOfChat } from './todoOfChat.ts';
import { updateTodo } from './updateTodo.ts';

useTestDatabase();

const TITLE = 'Remind Harbour Café';
const addTodo = (id: string, createdAt: string) =>
  getDb().insert(todos).values({ id, workspaceId: 'w', title: TITLE, createdAt }).run();
/**
 * One id serves for both the chat and its only message.
 */
function addChat(id: string, content: string, at: string) {
  const chat = { id, workspaceId: 'w', createdAt: at, updatedAt: at };
  getDb().insert(chatSessions).values(chat).run();
  getDb().insert(chatMessages).values({ id, sessionId: id, role: 'user', content, createdAt: at }).run();
}

it('knows the chat that does a to-do, but not that of last month, and ends its work with it', async () => {
  const [march, asked, april] = ['2026-03-01', '2026-03-02', '2026-04-01'].map((day) =>
    timestamp(new Date(day)),
  );
  addTodo('march', march!);
  addChat('chat', todoRunPrompt({ title: TITLE }), asked!);
  addChat('other', 'What is due?', asked!);
  // Its prompt would read like that of March, but it was created after the message was sent, so
  // the chat cannot be its own.
  addTodo('april', april!);
  expect([chatOfTodo('w', 'march'), chatOfTodo('w', 'april'), chatOfTodo('elsewhere', 'march')]).toEqual([
    'chat',
    null,
    null,
  ]);
  expect([todoOfChat('w', 'chat')?.id, todoOfChat('w', 'other')]).toEqual(['march', undefined]);

  const context = toolContext();
  const inChat = {
    ...context,
    workspaceId: 'w',
    task: { ...context.task, workspaceId: 'w', sessionId: 'chat' },
  };
  // The update is carried out first, and endsTurn then judges its output.
  const end = async (id: string, status: string) => {
    const input = { id, status };
    return updateTodo.endsTurn?.('The reminder is sent.', {
      input,
      output: await updateTodo.execute(input, inChat),
    });
  };
  // The order counts: the to-do of March must stay open until the last call, as a closed one is no
  // longer found for its chat.
  expect(await end('april', 'done')).toBeUndefined();
  expect(await end('march', 'in_progress')).toBeUndefined();
  expect(await end('march', 'done')).toBe('The reminder is sent.');
  expect(todoOfChat('w', 'chat')).toBeUndefined();
});
