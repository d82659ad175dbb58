import { factsSince, memoryText } from '#main/knowledge/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { approvalIntent, quoted, toldAfter } from '#shared/approval/index.ts';
import type { ConnectionCall, DispatchOptions } from './connectionCall.ts';

/** He is about to press "Send" himself. */
const isPlainYes = (text: string): boolean =>
  approvalIntent(text.replaceAll(/\bsend (?:it|them)\b/gi, 'ok')) !== null;

/**
 * Tells once, of each thing, what the owner has said since a message was put into words: here, where its agent has not
 * read it yet, or elsewhere about the same matter. The message may say the opposite, and cannot be called back.
 */
export function watchOwnersWords(
  { sideEffect, input }: Pick<ConnectionCall, 'sideEffect' | 'input'>,
  { workspaceId, runId, chatId }: Pick<DispatchOptions, 'workspaceId' | 'runId' | 'chatId'>,
  written: string,
): () => string | undefined {
  const told = new Set<string>();
  const isNews = (text: string): boolean => {
    const isKnown = told.has(text);
    told.add(text);
    return !isKnown;
  };
  return () => {
    if (sideEffect !== 'external_send') return undefined;
    const here = agentRuntime
      .unreadMessages({ runId, sessionId: chatId })
      .filter((text) => !isPlainYes(text) && isNews(text));
    const message = Object.values(input)
      .map((value) => (typeof value === 'string' ? value : JSON.stringify(value)))
      .join('\n');
    // What this chat has told is in the message, or has just been quoted.
    const elsewhere = factsSince(workspaceId, { written, message, besides: chatId })
      .map(memoryText)
      .filter(isNews);
    const remarks = [
      here.length > 0 &&
        `After this was written you said ${quoted(here)}, which its writer has not read yet. If that changes the message, do not send it: it is then written anew.`,
      elsewhere.length > 0 && toldAfter(elsewhere),
    ].filter(Boolean);
    return remarks.length > 0 ? remarks.join('\n') : undefined;
  };
}
