import { and, desc, eq } from 'drizzle-orm';
import { chatMessages, chatSessions, getDb } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';

const MESSAGES_SEARCHED = 30;

/** What the newest answer cost that has a price, in US dollars. */
export function lastTurnCost(workspaceId: string) {
  const newest = getDb()
    .select({
      messageId: chatMessages.id,
      sessionId: chatMessages.sessionId,
      createdAt: chatMessages.createdAt,
    })
    .from(chatMessages)
    .innerJoin(chatSessions, eq(chatSessions.id, chatMessages.sessionId))
    .where(and(eq(chatSessions.workspaceId, workspaceId), eq(chatMessages.role, 'assistant')))
    .orderBy(desc(chatMessages.createdAt))
    .limit(MESSAGES_SEARCHED)
    .all();
  for (const message of newest) {
    // One at a time: a trace can be megabytes long, and the first one nearly always has the price.
    const row = getDb()
      .select({ trace: chatMessages.executionTrace })
      .from(chatMessages)
      .where(eq(chatMessages.id, message.messageId))
      .get();
    const costUsd = extractTraceCost(row?.trace);
    if (costUsd !== null) return { costUsd, ...message };
  }
  return { costUsd: null, messageId: null, sessionId: null, createdAt: null };
}

/** The last price that the events of a turn tell, in US dollars. */
export function extractTraceCost(trace: unknown): number | null {
  if (!Array.isArray(trace)) return null;
  const event: unknown = trace.findLast(
    (entry) => isRecord(entry) && entry.type === 'cost_update' && typeof entry.costUsd === 'number',
  );
  return isRecord(event) ? (event.costUsd as number) : null;
}
