import { getDb, memoryItems, timestamp } from '#main/db/index.ts';
import { normalizeMemoryContent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { MEMORY_FORMAT_BLOCKNOTE } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { newestMessages } from '../chatMessages.ts';
import { collectText } from '../collectText.ts';
import {
  growMemory,
  maybeExtractFromExchange,
  memoryModel,
  writeConversation,
  type ChatPrivacy,
} from './conversation.ts';
import {
  parseStructuredLearning,
  validCategory,
  type StructuredLearning,
} from './parseStructuredLearning.ts';

const log = createLogger('memory-summarizer');

const MESSAGES = 8;
const MEMORY_CONFIDENCE = 0.8;

const SYSTEM_PROMPT = `You keep the long-term memory of a small business owner's assistant. Read the end of a
conversation and find what will still matter in later conversations: preferences, decisions, facts about the
business and its people, ways of working. Leave out what only this task needed, what can be looked up, and
anything secret such as passwords and keys.

Answer with the single word NO_LEARNING when there is nothing of that kind. Otherwise answer with JSON only:
{"title": "at most 80 characters", "tags": ["up to 5"], "category": "preferences | business | technical | workflows | people | priorities", "bullets": ["up to 5 full sentences"]}`;

/** Remembers what the last messages of a chat hold that lasts. */
export async function summarizeLastExchange(
  sessionId: string,
  workspaceId: string,
  assistantMessageId: string,
  privacy: ChatPrivacy = {},
): Promise<void> {
  const messages = newestMessages(sessionId, MESSAGES);
  if (messages.length < 2) return;
  const model = memoryModel(workspaceId, privacy);
  if (!model) return;

  const conversation = writeConversation(messages);
  // The knowledge base chooses its own model.
  if (!privacy.isPrivate) {
    void maybeExtractFromExchange(workspaceId, sessionId, conversation, assistantMessageId);
  }
  const answer = await collectText(model, SYSTEM_PROMPT, `Conversation:\n\n${conversation}`, workspaceId);
  const learning = answer && answer !== 'NO_LEARNING' ? parseStructuredLearning(answer) : undefined;
  if (!learning || learning.bullets.length === 0) {
    log.debug({ sessionId }, 'Nothing to remember of this exchange');
    return;
  }
  createExchangeMemory(workspaceId, sessionId, learning, assistantMessageId);
  const { title, bullets } = learning;
  log.info({ sessionId, title, bullets: bullets.length }, 'Episodic memory created');
  await growMemory(workspaceId, {
    text: bullets.join(' | '),
    source: `conversation:${sessionId}`,
    time: timestamp(),
  });
}

export function createExchangeMemory(
  workspaceId: string,
  sessionId: string,
  { title, tags, category, bullets }: StructuredLearning,
  sourceMessageId?: string,
): string {
  const id = generateId();
  getDb()
    .insert(memoryItems)
    .values({
      id,
      workspaceId,
      type: 'episodic',
      content: normalizeMemoryContent(bullets.map((bullet) => `• ${bullet}`).join('\n')).json,
      contentFormat: MEMORY_FORMAT_BLOCKNOTE,
      source: `conversation:${sessionId}`,
      confidence: MEMORY_CONFIDENCE,
      createdAt: timestamp(),
      sessionId,
      category: validCategory(category) ?? null,
      title,
      tags: tags.length > 0 ? JSON.stringify(tags) : null,
      sourceMessageId: sourceMessageId ?? null,
    })
    .run();
  return id;
}
