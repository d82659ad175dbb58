import { and, eq } from 'drizzle-orm';
import { getDb, memoryItems, timestamp } from '#main/db/index.ts';
import { normalizeMemoryContent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { MEMORY_FORMAT_BLOCKNOTE } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { findMemoryTopic } from '#shared/memoryTopics.ts';
import { collectText } from '../collectText.ts';
import {
  distilWhenDue,
  isAnyForgotten,
  maybeExtractFromExchange,
  memoryModel,
  messagesToRemember,
  writeConversation,
  type ChatPrivacy,
} from './conversation.ts';
import { MAX_TITLE_CHARS, readTags, recordIn } from './parseStructuredLearning.ts';

const log = createLogger('memory-summarizer');

/** The summary is written again after each turn: the beginning of a long chat has long been in it. */
const MESSAGES = 60;
const MESSAGE_CHARS = 600;
const MEMORY_CONFIDENCE = 0.8;

const SYSTEM_PROMPT = `You keep a record of what a small business owner's assistant has done. Summarise the
conversation: what the owner wanted, what was done, what came of it, what is still open. Say plainly what failed.
Leave out anything secret such as passwords and keys. Where the assistant only recalled something, name the matter and
do not repeat the fact.

Answer with the single word NO_SUMMARY when nothing was asked for or done. Otherwise answer with JSON only:
{"title": "at most 80 characters", "tags": ["up to 5"], "category": "preferences | business | technical | workflows | people | priorities", "summary": "two to five sentences"}`;

/** Keeps one summary of each chat in the memory, as it stands after its last turn. */
export async function summarizeActionCompletion(
  sessionId: string,
  workspaceId: string,
  privacy: ChatPrivacy = {},
): Promise<void> {
  const messages = messagesToRemember(sessionId, MESSAGES, privacy).filter(({ role }) => role !== 'system');
  const hasRole = (wanted: string) => messages.some(({ role }) => role === wanted);
  if (!hasRole('user') || !hasRole('assistant')) return;
  const model = memoryModel(workspaceId, privacy);
  if (!model) return;

  const conversation = writeConversation(
    messages.map(({ role, content }) => ({
      role,
      content: content.length > MESSAGE_CHARS ? `${content.slice(0, MESSAGE_CHARS)}…` : content,
    })),
  );
  const answer = await collectText(model, SYSTEM_PROMPT, conversation, workspaceId).catch((err: unknown) => {
    log.warn({ err, sessionId }, 'LLM call for action session summary failed');
    return '';
  });
  if (!answer || answer === 'NO_SUMMARY' || isAnyForgotten(messages)) return;

  const given = recordIn(answer) ?? {};
  const title = textOf(given.title)?.slice(0, MAX_TITLE_CHARS) ?? 'Action Session';
  const summary = textOf(given.summary) ?? answer;
  const tags = readTags(given.tags);
  const fields = {
    content: normalizeMemoryContent(summary).json,
    contentFormat: MEMORY_FORMAT_BLOCKNOTE,
    category: findMemoryTopic(given.category)?.id ?? null,
    title,
    tags: tags.length > 0 ? JSON.stringify(tags) : null,
  };
  if (storeSummary(workspaceId, sessionId, { ...fields, private: privacy.isPrivate ?? false })) {
    if (!privacy.isPrivate) void maybeExtractFromExchange(workspaceId, sessionId, conversation);
    await distilWhenDue(workspaceId);
  }
  log.info({ sessionId, title }, 'Action session memory saved');
}

/**
 * True for a chat's first summary. What was done on the private route has one of its own, or the other would be
 * withheld from every other chat.
 */
function storeSummary(
  workspaceId: string,
  sessionId: string,
  fields: Pick<
    typeof memoryItems.$inferSelect,
    'content' | 'contentFormat' | 'category' | 'title' | 'tags' | 'private'
  >,
): boolean {
  const source = `session:${sessionId}`;
  const { changes } = getDb()
    .update(memoryItems)
    .set(fields)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        eq(memoryItems.source, source),
        eq(memoryItems.private, fields.private),
      ),
    )
    .run();
  if (changes > 0) return false;
  getDb()
    .insert(memoryItems)
    .values({
      ...fields,
      id: generateId(),
      workspaceId,
      type: 'episodic',
      source,
      confidence: MEMORY_CONFIDENCE,
      createdAt: timestamp(),
      sessionId,
    })
    .run();
  return true;
}
