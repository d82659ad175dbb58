import { isDeepStrictEqual } from 'node:util';
import { eventBus } from '#main/lib/index.ts';
import { buildLLMHistory, type LlmMessage, type StoredChatRow } from '#main/models/index.ts';
import { isSummary } from '../trackers/compression/standingMessages.ts';
import type { Turn } from '../turn/turn.ts';

const FRESH_MS = 30 * 60_000;
const MOST_CHATS = 20;
/** Of one chat. They are read, and paid for, with each further question. */
const MOST_CHARS = 120_000;

/** One question with all that it led to. */
interface ToldTurn {
  /** What the store must still say of it. */
  answerId: string;
  said: string[];
  isPrivate: boolean;
  messages: LlmMessage[];
  chars: number;
}

interface ToldChat {
  turns: ToldTurn[];
  at: number;
}

/**
 * What models have read in the last turns of each chat, word for word; the chat that rested longest comes first. The
 * store keeps only the beginning of each result: with that alone, "Which of them are late?" would start the search
 * again, and a vendor's cache would hold little of the conversation. Kept in memory only, and never against the store.
 */
const chats = new Map<string, ToldChat>();

/**
 * To be called with the answer as it was saved. A turn is not kept when something was forgotten while it ran: it may
 * hold just that.
 */
export function rememberTurn(turn: Turn, answer: string): void {
  const { id, task, trace } = turn;
  const { type, sessionId, userMessage = '', secretsAccessed } = task;
  if (type !== 'chat' || !sessionId || !answer || secretsAccessed?.size) return;
  const chat = chats.get(sessionId);
  const messages = messagesOf(turn, answer);
  if (!chat || !messages) return;

  const steered = trace.flatMap((event) => (event.type === 'user_steer_message' ? event.content : []));
  const turns = [
    ...(isFresh(chat) ? chat.turns : []),
    {
      answerId: id,
      said: [userMessage, ...steered, answer],
      isPrivate: task.private === true,
      messages,
      chars: JSON.stringify(messages).length,
    },
  ];
  keep(sessionId, withinLimit(turns));
}

const isFresh = ({ at }: ToldChat): boolean => Date.now() - at < FRESH_MS;

function keep(sessionId: string, turns: ToldTurn[]): void {
  chats.delete(sessionId);
  chats.set(sessionId, { turns, at: Date.now() });
  for (const [oldest, chat] of chats) {
    if (chats.size <= MOST_CHATS && isFresh(chat)) break;
    chats.delete(oldest);
  }
}

/** Undefined when the turn was shortened, or answered more than once: then it is told as it is stored. */
function messagesOf({ task, messages }: Turn, answer: string): LlmMessage[] | undefined {
  const history = (task.conversationHistory ?? []) as LlmMessage[];
  if (history.some((message, index) => message !== messages[index])) return undefined;
  const own = messages.slice(history.length);
  const words = own.findIndex(({ role, toolCalls }) => role === 'assistant' && !toolCalls?.length);
  if (own.some(isSummary) || (words !== -1 && words < own.length - 1)) return undefined;
  // The saved answer has lost the links that nothing supported.
  return [...(words === -1 ? own : own.slice(0, -1)), { role: 'assistant', content: answer }];
}

/** Makes room for several turns at once: with each turn that is told otherwise, a vendor's cache begins anew. */
function withinLimit(turns: ToldTurn[]): ToldTurn[] {
  const sizeFrom = (start: number) => turns.slice(start).reduce((sum, { chars }) => sum + chars, 0);
  if (sizeFrom(0) <= MOST_CHARS) return turns;
  const start = turns.findIndex((_, index) => sizeFrom(index) <= MOST_CHARS / 2);
  return start === -1 ? turns.slice(-1).filter(({ chars }) => chars <= MOST_CHARS) : turns.slice(start);
}

/** The chat as its next turn reads it. What only the private route has read is told in full to nobody else. */
export function tellHistory(
  sessionId: string,
  rows: readonly (StoredChatRow & { id: string })[],
  isPrivate: boolean,
): LlmMessage[] {
  const chat = chats.get(sessionId);
  const turns = chat && isFresh(chat) ? chat.turns : [];
  keep(sessionId, turns);
  const ends = [...rows.keys()].filter((index) => rows[index]?.role === 'assistant');
  return [...ends, rows.length].flatMap((end, index) => {
    const exchange = rows.slice(index === 0 ? 0 : (ends[index - 1] ?? 0) + 1, end + 1);
    const told = turns.find(({ answerId }) => answerId === rows[end]?.id);
    const said = exchange.flatMap(({ role, content }) => (role === 'system' ? [] : content));
    const isTold = told && isDeepStrictEqual(told.said, said) && (isPrivate || !told.isPrivate);
    return isTold ? told.messages : buildLLMHistory(exchange);
  });
}

/** What the owner has deleted, or had forgotten, must not be told from here. */
export function startForgettingTurns(): () => void {
  const forgetChat = ({ sessionId }: { sessionId: string }) => void chats.delete(sessionId);
  const forgetAll = () => chats.clear();
  eventBus.on('chat.session_deleted', forgetChat);
  eventBus.on('memory.forgotten', forgetAll);
  return () => {
    eventBus.off('chat.session_deleted', forgetChat);
    eventBus.off('memory.forgotten', forgetAll);
    forgetAll();
  };
}
