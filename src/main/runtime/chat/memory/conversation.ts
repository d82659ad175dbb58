import { and, inArray, isNotNull } from 'drizzle-orm';
import { chatMessages, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { memoryDistiller } from '#main/knowledge/index.ts';
import { newestMessages } from '../newestMessages.ts';
import { typedWordsIn } from './typedWords.ts';

const log = createLogger('memory-summarizer');

/** A line that only looks like the next turn is indented, or a quoted mail could speak as the owner. */
const withoutTurnMarks = (content: string): string => content.replaceAll(/^(?=(?:User|Assistant):)/gm, ' ');

export const writeConversation = (messages: readonly { role: string; content: string }[]): string =>
  messages
    .map(({ role, content }) => `${role === 'user' ? 'User' : 'Assistant'}: ${withoutTurnMarks(content)}`)
    .join('\n\n');

export type Message = ReturnType<typeof newestMessages>[number];

/** Without what he has quoted. */
export const wordsOfOwner = (messages: readonly Message[]): string =>
  typedWordsIn(messages.filter(({ role }) => role === 'user'));

/** The "tomorrow" of an owner counts from here, though the answer may have waited for days until he approved something. */
export const whenSaid = (exchange: readonly Message[]): Date =>
  new Date(exchange.find(({ role }) => role === 'user')?.createdAt ?? Date.now());

/** The last answer, where it asks the owner something. */
export function questionBefore(earlier: readonly Message[]): string {
  const { role, content = '' } = earlier.at(-1) ?? {};
  return role === 'assistant' && /[?？؟]/.test(content) ? content : '';
}

/** Each whole answer with all that came since the one before it. */
export function splitIntoExchanges(messages: readonly Message[]): Message[][] {
  const exchanges: Message[][] = [];
  let isOpen = false;
  for (const message of messages) {
    if (!isOpen) exchanges.push([]);
    exchanges.at(-1)?.push(message);
    isOpen = message.role !== 'assistant' || (message.ending !== null && message.forgottenAt === null);
  }
  return exchanges;
}

/**
 * The newest messages, without the exchanges that the owner had forgotten, nor those that took place on the private
 * route if another model is to read them.
 */
export const messagesToRemember = (sessionId: string, limit: number, { isPrivate }: ChatPrivacy): Message[] =>
  splitIntoExchanges(newestMessages(sessionId, limit))
    .filter((exchange) => !exchange.at(-1)?.forgottenAt)
    .filter((exchange) => isPrivate || !exchange.some((message) => message.private))
    .flat();

/** To be asked after a model has read them: the owner may have had one forgotten meanwhile. */
export function isAnyForgotten(messages: readonly Message[]): boolean {
  const ids = messages.map(({ id }) => id);
  const isForgotten = and(inArray(chatMessages.id, ids), isNotNull(chatMessages.forgottenAt));
  return getDb().select({ id: chatMessages.id }).from(chatMessages).where(isForgotten).get() !== undefined;
}

/** A chat that the owner holds on the private route. Nothing of it may go to another model. */
export interface ChatPrivacy {
  isPrivate?: boolean;
}

export const distilWhenDue = (workspaceId: string): Promise<void> =>
  memoryDistiller
    .maybeDistill(workspaceId)
    .catch((err: unknown) => log.warn({ err, workspaceId }, 'Auto-distillation check failed (non-fatal)'));
