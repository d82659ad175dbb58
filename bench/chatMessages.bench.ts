/*
 * Measures how long it takes to read a chat whose answers carry long execution traces. A temporary
 * workspace database gets one session with 200 messages, alternately questions and answers, and
 * getChatMessages then loads them in one timed call. The database is closed before its folder is
 * deleted.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chatMessages, chatSessions, closeDb, getDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { getChatMessages } from '#main/runtime/index.ts';
import type { Figure } from './measuring.ts';

const MESSAGES = 200;
const EVENTS = 400;
const NOW = '2026-01-01T00:00:00.000Z';

/** How long it takes to open a chat whose answers were long pieces of work. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    getDb()
      .insert(chatSessions)
      .values({ id: 'chat', workspaceId: 'w', createdAt: NOW, updatedAt: NOW })
      .run();
    const event = { type: 'tool_result', tool: 'search', id: 'a', output: 'x'.repeat(2000) };
    const executionTrace = Array.from({ length: EVENTS }, () => event);
    // Odd indexes are answers, so 100 of the 200 messages have a trace. At 400 events of 2,000
    // characters each trace is about 800 KB, and the chat about 80 MB.
    for (let index = 0; index < MESSAGES; index++) {
      const answer = { role: 'assistant' as const, executionTrace, content: 'An answer. '.repeat(200) };
      getDb()
        .insert(chatMessages)
        .values({
          id: `m${index}`,
          sessionId: 'chat',
          createdAt: NOW,
          ...(index % 2 ? answer : { role: 'user' as const, content: 'A question' }),
        })
        .run();
    }
    const started = performance.now();
    const messages = getChatMessages('chat');
    const value = performance.now() - started;
    // A read that left messages out would look fast, so the count is checked before the figure is
    // reported.
    if (messages.length !== MESSAGES) throw new Error('Messages are missing');
    return [{ name: `open a chat of ${MESSAGES} messages with long traces`, value, unit: 'ms', limit: 150 }];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
