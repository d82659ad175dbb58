import { and, eq, gt, inArray, isNull, ne, or } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, memoryItems, rowCount } from '#main/db/index.ts';
import { createExchangeMemory, factsNumbered, type Told } from '#main/knowledge/index.ts';
import { hasWorkReadOutside } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { answersIn, decisionsIn, declinedIn } from '../../turn/ownerChanges.ts';
import { getChatMessageTrace } from '../chatMessages.ts';
import { askAboutExchange } from './askAboutExchange.ts';
import { askWhatOwnerTold, factsInQuestion, tellsAnything, toldInTurn } from './askWhatOwnerTold.ts';
import {
  isAnyForgotten,
  messagesToRemember,
  questionBefore,
  splitIntoExchanges,
  whenSaid,
  wordsOfOwner,
  writeConversation,
  type ChatPrivacy,
  type Message,
} from './conversation.ts';
import { memoryModel } from './memoryModel.ts';
import { nameChat } from './nameChat.ts';
import { summarizeActionCompletion, summarySoFar } from './summarizeActionCompletion.ts';

const log = createLogger('memory-summarizer');

/** A summary tells what came before. */
const MESSAGES_AFTER_SUMMARY = 4;
const MESSAGES = 20;
const MAX_SMALL_TALK_WORDS = 2;
const MAX_SMALL_TALK_CHARS = 200;

interface AfterExchange extends ChatPrivacy {
  /** Takes what the owner could ask next. */
  offer?: ((suggestions: string[]) => void) | undefined;
  /** What the turn was asked to do. */
  task?: AgentTask | undefined;
  /** What the owner told in it was kept already, and he has said otherwise since. */
  isOvertaken?: boolean;
  /** It is asked about long after: the chat may have gone on, and the owner have told something newer elsewhere. */
  isLate?: boolean;
}

/**
 * Asks once what follows from the last exchange of a chat, and remembers what lasts of it. False when no model may be
 * asked now.
 */
export async function summarizeLastExchange(
  sessionId: string,
  workspaceId: string,
  assistantMessageId: string,
  { offer, task, isOvertaken = false, isLate = false, ...privacy }: AfterExchange = {},
): Promise<boolean> {
  const summary = summarySoFar(sessionId, workspaceId, privacy);
  const newest = messagesToRemember(
    sessionId,
    summary === undefined || isLate ? MESSAGES : MESSAGES_AFTER_SUMMARY,
    privacy,
  ).filter(({ role }) => role !== 'system');
  const messages = isLate
    ? newest.slice(0, newest.findIndex(({ id }) => id === assistantMessageId) + 1)
    : newest;
  const exchange = splitIntoExchanges(messages).at(-1) ?? [];
  const earlier = messages.slice(0, -exchange.length);
  const trace = getChatMessageTrace(assistantMessageId) as AgentEvent[];
  if (messages.length < 2 || isSmallTalk(exchange, earlier, trace)) return true;
  const model = memoryModel(workspaceId, privacy);
  if (!model) return false;

  const said = wordsOfOwner(exchange);
  const answers = answersIn(trace);
  const declined = declinedIn(trace);
  // Before he was asked back he had not told all, and some of it may hold no more.
  const inTurn = answers.length > 0 || isOvertaken ? undefined : await toldInTurn(task, said);
  // A model that reads a stranger's text, or an answer that follows one, may be misled by it. It says only whether the
  // owner has told anything. What that is, one is asked that reads nothing but his words.
  const hasSpoken = !isOvertaken && (said !== '' || answers.length > 0);
  const ofWords = !hasSpoken ? 'nothing' : hasWorkReadOutside(sessionId) ? 'whether' : 'facts';
  // "Yes, please" may change what only the question names.
  const matter = [
    questionBefore(earlier),
    ...answers.map(({ question }) => question),
    wordsOfOwner(messages),
  ];
  const lastWords = exchange.findLast(({ role }) => role === 'user')?.createdAt;
  const isOlder =
    lastWords !== undefined && answers.length === 0 && hasToldElsewhere(workspaceId, sessionId, lastWords);
  const toldAt = isLate ? whenSaid(exchange).toISOString() : isOlder ? lastWords : undefined;
  const known =
    ofWords === 'facts' ? factsInQuestion(workspaceId, matter.join('\n'), privacy.isPrivate, toldAt) : [];
  const learning = await askAboutExchange({
    model,
    workspaceId,
    earlier,
    exchange,
    decisions: decisionsIn(trace),
    hasDeclined: declined.length > 0,
    ofWords,
    known,
    summary,
    offer,
  });
  if (!learning || isAnyForgotten(messages)) return true;
  nameChat(sessionId, learning.title);

  const keep = (told: Told) =>
    createExchangeMemory(
      {
        workspaceId,
        sessionId,
        messageId: assistantMessageId,
        text: writeConversation(exchange),
        private: privacy.isPrivate,
        toldAt,
      },
      told,
    );
  const { days, refers } = learning;
  let told = inTurn;
  if (ofWords === 'facts')
    told = { facts: learning.facts, outdated: factsNumbered(known, learning.outdated) };
  else if (
    ofWords === 'whether' &&
    ((declined.length > 0 && (tellsAnything(inTurn) || keptOf(exchange).size > 0)) ||
      (learning.told && (!tellsAnything(inTurn) || (refers && !questionBefore(earlier)) || days.length > 0)))
  ) {
    // What was read in the turn has not shown all that he decided. What it has shown is known to the next question.
    if (tellsAnything(inTurn)) keep(inTurn);
    const saidAt = whenSaid(exchange);
    const before = earlier.at(-1);
    const referredTo = refers && before?.role === 'assistant' ? before.content : undefined;
    const asked = { model, workspaceId, sessionId, said, saidAt, toldAt, before: earlier, ...privacy };
    told = await askWhatOwnerTold({ ...asked, days, referredTo, answers, declined });
  } else if (isOvertaken && declined.length > 0) {
    // He has decided against what his older words were to bring about. Nothing else that they say counts any more.
    const kept = keptOf(exchange);
    const asked = { model, workspaceId, sessionId, said, saidAt: whenSaid(exchange), before: earlier };
    const anew = kept.size > 0 && (await askWhatOwnerTold({ ...asked, ...privacy, declined }));
    if (anew) told = { facts: [], outdated: anew.outdated.filter(({ id }) => kept.has(id)) };
  }
  if (isAnyForgotten(messages)) return true;
  const made = keep(told ?? { facts: [], outdated: [] });
  await summarizeActionCompletion(sessionId, workspaceId, learning, privacy);
  log.info({ sessionId, facts: made.length }, 'Episodic memory created');
  return true;
}

/** While a long answer was written, the owner may have told something in another chat: his newer word. */
const hasToldElsewhere = (workspaceId: string, sessionId: string, since: string): boolean =>
  rowCount(
    memoryItems,
    and(
      eq(memoryItems.workspaceId, workspaceId),
      gt(memoryItems.createdAt, since),
      inArray(memoryItems.type, ['long_term', 'preference']),
      or(isNull(memoryItems.sessionId), ne(memoryItems.sessionId, sessionId)),
    ),
  ) > 0;

/** What is still known of it already: while a message waited, the appointment was kept that it was to make. */
const keptOf = (exchange: readonly Message[]): ReadonlySet<string> =>
  new Set(
    getDb()
      .select({ id: memoryItems.id })
      .from(memoryItems)
      .where(
        inArray(
          memoryItems.sourceMessageId,
          exchange.map(({ id }) => id),
        ),
      )
      .all()
      .map(({ id }) => id),
  );

/** Thanks and their like: a word or two that answer no question, and a short reply without any work. */
function isSmallTalk(
  exchange: readonly Message[],
  earlier: readonly Message[],
  trace: readonly AgentEvent[],
): boolean {
  const said = exchange.flatMap(({ role, content }) => (role === 'user' ? content : [])).join(' ');
  const words = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(said)];
  return (
    words.filter(({ isWordLike }) => isWordLike).length <= MAX_SMALL_TALK_WORDS &&
    (exchange.at(-1)?.content.length ?? 0) <= MAX_SMALL_TALK_CHARS &&
    !questionBefore(earlier) &&
    !trace.some(({ type }) => type === 'tool_call')
  );
}
