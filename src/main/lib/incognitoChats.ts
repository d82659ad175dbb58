import { eq, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { artifacts, chatSessions, getDb } from '#main/db/index.ts';
import { hasRow } from './countRows.ts';

/** What the documents of a deleted incognito chat name as their chat. */
const DELETED = 'incognito';

/** For what an incognito chat has made: the owner finds it where it lies, and no other work is told of it. */
export const isOfIncognitoChat = (createdBySessionId: SQLiteColumn): SQL =>
  sql`(coalesce(${createdBySessionId} = ${DELETED}, 0) OR EXISTS (SELECT 1 FROM chat_sessions chat WHERE chat.id = ${createdBySessionId} AND chat.incognito))`;

/** Nothing of what is said there is kept elsewhere. */
export const isIncognitoChat = (sessionId: string | undefined): boolean =>
  sessionId !== undefined &&
  hasRow(chatSessions, eq(chatSessions.id, sessionId), eq(chatSessions.incognito, true));

/** For whoever deletes an incognito chat: its documents stay, and stay out of all other work. */
export function keepDocumentsClosed(sessionId: string): void {
  const createdBySessionId = DELETED;
  getDb()
    .update(artifacts)
    .set({ createdBySessionId })
    .where(eq(artifacts.createdBySessionId, sessionId))
    .run();
}
