import {
  createExchangeMemory,
  factsAbout,
  isDrawnFrom,
  memoryText,
  retireFact,
  shareSaidIn,
} from '#main/knowledge/index.ts';
import { hasWorkReadOutside } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { decisionsIn } from '../../turn/ownerChanges.ts';
import { getChatMessageTrace } from '../chatMessages.ts';
import { askAboutExchange } from './askAboutExchange.ts';
import {
  isAnyForgotten,
  memoryModel,
  messagesToRemember,
  splitIntoExchanges,
  writeConversation,
  type ChatPrivacy,
  type Message,
} from './conversation.ts';
import { nameChat } from './nameChat.ts';
import { summarizeActionCompletion, summarySoFar } from './summarizeActionCompletion.ts';

const log = createLogger('memory-summarizer');

/** A summary tells what came before. */
const MESSAGES_AFTER_SUMMARY = 4;
const MESSAGES = 20;
const MAX_KNOWN_FACTS = 8;
/** A longer message is none that one fact rests on. */
const MAX_KEPT_CHARS = 400;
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

  const isOwnersAlone = !hasWorkReadOutside(sessionId);
  // Whoever has misled the chat would take back what the owner has laid down. What he says anew stands before it.
  const isOutdated = (index: number) => isOwnersAlone && learning.outdated.includes(index + 1);
  const outdated = known.filter((_, index) => isOutdated(index));
  const still = known.filter((_, index) => !isOutdated(index)).map(memoryText);
  const facts = learning.facts
    .flatMap((fact) => {
      if (isOwnersAlone) return fact;
      // Else all that he has said is kept as he said it: a part of it may be a quotation or the opposite.
      const isHis = said.length <= MAX_KEPT_CHARS && isDrawnFrom(said, fact.statement);
      return isHis ? { ...fact, statement: oneLine(said) } : [];
    })
    // The agent may have kept it already, together with another.
    .filter(({ statement }) => !still.some((text) => shareSaidIn(text, statement) === 1));
  for (const item of outdated) retireFact(item);
  createExchangeMemory(
    {
      workspaceId,
      sessionId,
      messageId: assistantMessageId,
      text: writeConversation(exchange),
      private: privacy.isPrivate,
    },
    facts,
  );
  await summarizeActionCompletion(sessionId, workspaceId, learning, privacy);
  log.info({ sessionId, facts: facts.length }, 'Episodic memory created');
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
