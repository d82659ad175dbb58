import { type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';

/** For what an incognito chat has made: the owner finds it where it lies, and no other work is told of it. */
export const isOfIncognitoChat = (createdBySessionId: SQLiteColumn): SQL =>
  sql`EXISTS (SELECT 1 FROM chat_sessions chat WHERE chat.id = ${createdBySessionId} AND chat.incognito)`;
