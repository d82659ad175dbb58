import { and, eq, isNotNull, notExists, sql } from 'drizzle-orm';
import { chatMessages, getDb, memoryItems, timestamp } from '#main/db/index.ts';
import { insertMemoryItem, memoryText } from '#main/knowledge/index.ts';
import { hasWorkReadOutside, markOutsideText, normalizeMemoryContent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { MEMORY_FORMAT_BLOCKNOTE } from '#shared/documents/index.ts';
import { distilWhenDue, type ChatPrivacy } from './conversation.ts';
import type { StructuredLearning } from './parseStructuredLearning.ts';

const log = createLogger('memory-summarizer');

const MEMORY_CONFIDENCE = 0.8;

const sourceOf = (sessionId: string): string => `session:${sessionId}`;

/**
 * What was done on the private route has a summary of its own, or the other would be withheld from every other chat.
 */
const isSummaryOf = (sessionId: string, workspaceId: string, { isPrivate = false }: ChatPrivacy) =>
  and(
    eq(memoryItems.workspaceId, workspaceId),
    eq(memoryItems.source, sourceOf(sessionId)),
    eq(memoryItems.private, isPrivate),
  );

/** What the chat's summary says so far, unless something was forgotten of which it may tell. */
export function summarySoFar(
  sessionId: string,
  workspaceId: string,
  privacy: ChatPrivacy,
): string | undefined {
  const forgotten = getDb()
    .select({ id: chatMessages.id })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), isNotNull(chatMessages.forgottenAt)));
  const item = getDb()
    .select()
    .from(memoryItems)
    .where(and(isSummaryOf(sessionId, workspaceId, privacy), notExists(forgotten)))
    .get();
  return item && memoryText(item);
}

/** Keeps one summary of each chat in which something was done, as it stands after its last turn. */
export async function summarizeActionCompletion(
  sessionId: string,
  workspaceId: string,
  { title, summary }: Pick<StructuredLearning, 'title' | 'summary'>,
  privacy: ChatPrivacy = {},
): Promise<void> {
  if (!summary) return;
  const known = title || 'Action Session';
  const now = timestamp();
  const { createdAt } = memoryItems;
  const stored = getDb()
    .update(memoryItems)
    .set({
      // Whoever reads it goes by its day: a later memory may say otherwise.
      createdAt: sql`iif(substr(${createdAt}, 1, 10) = ${now.slice(0, 10)}, ${createdAt}, ${now})`,
      title: known,
      content: normalizeMemoryContent(summary).json,
      contentFormat: MEMORY_FORMAT_BLOCKNOTE,
    })
    .where(isSummaryOf(sessionId, workspaceId, privacy))
    .returning({ id: memoryItems.id })
    .get();
  const { id } =
    stored ??
    insertMemoryItem({
      workspaceId,
      type: 'episodic',
      title: known,
      content: summary,
      source: sourceOf(sessionId),
      confidence: MEMORY_CONFIDENCE,
      sessionId,
      private: privacy.isPrivate,
    });
  if (hasWorkReadOutside(sessionId)) markOutsideText(workspaceId, { type: 'memory', id });
  if (!stored) await distilWhenDue(workspaceId);
  log.info({ sessionId, title: known }, 'Action session memory saved');
}
