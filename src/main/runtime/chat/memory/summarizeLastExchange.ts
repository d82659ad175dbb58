import { insertMemoryItem } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findMemoryTopic } from '#shared/memoryTopics.ts';
import { collectText } from '../collectText.ts';
import {
  distilWhenDue,
  isAnyForgotten,
  maybeExtractFromExchange,
  memoryModel,
  messagesToRemember,
  splitIntoExchanges,
  writeConversation,
  type ChatPrivacy,
} from './conversation.ts';
import { parseStructuredLearning, type StructuredLearning } from './parseStructuredLearning.ts';

const log = createLogger('memory-summarizer');

const MESSAGES = 8;
const MEMORY_CONFIDENCE = 0.8;

const SYSTEM_PROMPT = `You keep the long-term memory of a small business owner's assistant. Read the end of a
conversation and find what will still matter in later conversations: preferences, decisions, facts about the
business and its people, ways of working. Leave out what only this task needed, what can be looked up, and
anything secret such as passwords and keys. Note only what the last exchange adds: the earlier ones are there to help you
understand it, and what the assistant merely recalled is known already.

Answer with the single word NO_LEARNING when there is nothing of that kind. Otherwise answer with JSON only:
{"title": "at most 80 characters", "tags": ["up to 5"], "category": "preferences | business | technical | workflows | people | priorities", "bullets": ["up to 5 full sentences"]}`;

/** Remembers what the last messages of a chat hold that lasts. */
export async function summarizeLastExchange(
  sessionId: string,
  workspaceId: string,
  assistantMessageId: string,
  privacy: ChatPrivacy = {},
): Promise<void> {
  const messages = messagesToRemember(sessionId, MESSAGES, privacy);
  if (messages.length < 2) return;
  const model = memoryModel(workspaceId, privacy);
  if (!model) return;

  const conversation = writeConversation(messages);
  const exchange = splitIntoExchanges(messages).at(-1) ?? [];
  // The knowledge base chooses its own model. It gets one exchange, so that a claim belongs to one reply.
  if (!privacy.isPrivate) {
    void maybeExtractFromExchange(workspaceId, sessionId, writeConversation(exchange), assistantMessageId);
  }
  const answer = await collectText(model, SYSTEM_PROMPT, `Conversation:\n\n${conversation}`, workspaceId);
  const learning = answer && answer !== 'NO_LEARNING' ? parseStructuredLearning(answer) : undefined;
  if (!learning || learning.bullets.length === 0 || isAnyForgotten(exchange)) {
    log.debug({ sessionId }, 'Nothing to remember of this exchange');
    return;
  }
  createExchangeMemory(workspaceId, sessionId, learning, assistantMessageId, privacy);
  const { title, bullets } = learning;
  log.info({ sessionId, title, bullets: bullets.length }, 'Episodic memory created');
  await distilWhenDue(workspaceId);
}

export function createExchangeMemory(
  workspaceId: string,
  sessionId: string,
  { title, tags, category, bullets }: StructuredLearning,
  sourceMessageId?: string,
  { isPrivate }: ChatPrivacy = {},
): string {
  return insertMemoryItem({
    workspaceId,
    type: 'episodic',
    content: bullets.map((bullet) => `• ${bullet}`).join('\n'),
    source: `conversation:${sessionId}`,
    confidence: MEMORY_CONFIDENCE,
    sessionId,
    category: findMemoryTopic(category)?.id,
    title,
    tags,
    sourceMessageId,
    private: isPrivate,
  }).id;
}
