import {
  createExchangeMemory,
  factsAbout,
  memoryText,
  retireFact,
  shareSaidIn,
  type MemoryItem,
  type ToldFact,
} from '#main/knowledge/index.ts';
import { hasWorkReadOutside, outsideTextsAmong } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { decisionsIn } from '../../turn/ownerChanges.ts';
import { getChatMessageTrace } from '../chatMessages.ts';
import { askAboutExchange } from './askAboutExchange.ts';
import { askWhatOwnerTold } from './askWhatOwnerTold.ts';
import {
  isAnyForgotten,
  messagesToRemember,
  splitIntoExchanges,
  writeConversation,
  type ChatPrivacy,
  type Message,
} from './conversation.ts';
import { memoryModel } from './memoryModel.ts';
import { nameChat } from './nameChat.ts';
import type { StructuredLearning } from './parseStructuredLearning.ts';
import { summarizeActionCompletion, summarySoFar } from './summarizeActionCompletion.ts';

const log = createLogger('memory-summarizer');

/** A summary tells what came before. */
const MESSAGES_AFTER_SUMMARY = 4;
const MESSAGES = 20;
const MAX_KNOWN_FACTS = 8;
const MAX_SMALL_TALK_WORDS = 2;
const MAX_SMALL_TALK_CHARS = 200;

interface AfterExchange extends ChatPrivacy {
  /** Takes what the owner could ask next. */
  offer?: ((suggestions: string[]) => void) | undefined;
}

/** Asks once what follows from the last exchange of a chat, and remembers what lasts of it. */
export async function summarizeLastExchange(
  sessionId: string,
  workspaceId: string,
  assistantMessageId: string,
  { offer, ...privacy }: AfterExchange = {},
): Promise<void> {
  const summary = summarySoFar(sessionId, workspaceId, privacy);
  const messages = messagesToRemember(
    sessionId,
    summary === undefined ? MESSAGES : MESSAGES_AFTER_SUMMARY,
    privacy,
  ).filter(({ role }) => role !== 'system');
  const exchange = splitIntoExchanges(messages).at(-1) ?? [];
  const earlier = messages.slice(0, -exchange.length);
  const trace = getChatMessageTrace(assistantMessageId) as AgentEvent[];
  if (messages.length < 2 || isSmallTalk(exchange, earlier, trace)) return;
  const model = memoryModel(workspaceId, privacy);
  if (!model) return;

  const said = wordsOfOwner(exchange);
  const known = factsAbout(workspaceId, said, MAX_KNOWN_FACTS, privacy.isPrivate);
  const learning = await askAboutExchange({
    model,
    workspaceId,
    earlier,
    exchange,
    decisions: decisionsIn(trace),
    facts: known.map((item) => oneLine(memoryText(item))),
    summary,
    offer,
  });
  if (!learning || isAnyForgotten(messages)) return;
  nameChat(sessionId, learning.title);

  const { facts, outdated } = hasWorkReadOutside(sessionId)
    ? await toldInOwnWords({ model, workspaceId, said, known, learning })
    : { facts: learning.facts, outdated: numbered(known, learning.outdated) };
  if (isAnyForgotten(messages)) return;
  const still = known.filter((item) => !outdated.includes(item)).map(memoryText);
  // The agent may have kept it already, together with another.
  const newFacts = facts.filter(({ statement }) => !still.some((text) => shareSaidIn(text, statement) === 1));
  for (const item of outdated) retireFact(item);
  createExchangeMemory(
    {
      workspaceId,
      sessionId,
      messageId: assistantMessageId,
      text: writeConversation(exchange),
      private: privacy.isPrivate,
    },
    newFacts,
  );
  await summarizeActionCompletion(sessionId, workspaceId, learning, privacy);
  log.info({ sessionId, facts: newFacts.length }, 'Episodic memory created');
}

const numbered = (items: readonly MemoryItem[], numbers: readonly unknown[]): MemoryItem[] =>
  items.filter((_, index) => numbers.includes(index + 1));

/**
 * A model that has read a stranger's text, or an answer that follows one, may have been misled by it. What it found is
 * therefore asked again of one that reads only what the owner has said, and only if there seems to be something.
 */
async function toldInOwnWords(exchange: {
  model: string;
  workspaceId: string;
  said: string;
  known: readonly MemoryItem[];
  learning: StructuredLearning;
}): Promise<{ facts: ToldFact[]; outdated: MemoryItem[] }> {
  const { model, workspaceId, said, known, learning } = exchange;
  if (learning.facts.length + learning.outdated.length === 0) return { facts: [], outdated: [] };
  const doubtful = outsideTextsAmong(known.map(({ id }) => id));
  const trusted = known.filter(({ id }) => !doubtful.has(id));
  const facts = trusted.map((item) => oneLine(memoryText(item)));
  const told = await askWhatOwnerTold({ model, workspaceId, said, facts });
  return { facts: told?.facts ?? [], outdated: numbered(trusted, told?.outdated ?? []) };
}

const wordsOfOwner = (messages: readonly Message[]): string =>
  messages.flatMap(({ role, content }) => (role === 'user' ? content : [])).join('\n');

/** Thanks and their like: a word or two that answer no question, and a short reply without any work. */
function isSmallTalk(
  exchange: readonly Message[],
  earlier: readonly Message[],
  trace: readonly AgentEvent[],
): boolean {
  const words = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(wordsOfOwner(exchange))];
  return (
    words.filter(({ isWordLike }) => isWordLike).length <= MAX_SMALL_TALK_WORDS &&
    (exchange.at(-1)?.content.length ?? 0) <= MAX_SMALL_TALK_CHARS &&
    !/[?？؟]/.test(earlier.at(-1)?.content ?? '') &&
    !trace.some(({ type }) => type === 'tool_call')
  );
}
