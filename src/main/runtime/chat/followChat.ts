import { setImmediate } from 'node:timers/promises';
import { chatChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamEvent, WaitingChat } from '#shared/schemas/chatStream.ts';
import { agentRuntime } from '../theRuntime.ts';
import { listChatSessions } from './chatSessions.ts';

/**
 * Everything that goes out on a chat's channel until the signal aborts. It listens from the call on, not only
 * once somebody reads: a replay that is asked for right after it leaves no gap.
 */
export function followChat(sessionId: string, signal: AbortSignal): AsyncIterable<ChatStreamEvent> {
  const waiting: ChatStreamEvent[] = [];
  let wake = () => {};
  const onEvent = (event: AgentEvent, sequence: number) => {
    waiting.push({ sequence, event });
    wake();
  };
  agentRuntime.on(chatChannel(sessionId), onEvent);
  const stop = () => {
    agentRuntime.off(chatChannel(sessionId), onEvent);
    wake();
  };
  if (signal.aborted) stop();
  else signal.addEventListener('abort', stop, { once: true });

  return (async function* read() {
    while (!signal.aborted) {
      yield* waiting.splice(0);
      if (waiting.length > 0 || signal.aborted) continue;
      await new Promise<void>((resolve) => (wake = resolve));
    }
  })();
}

/** The chats of the owner's list that wait for an answer: as they are now, and again with each change. */
export async function* followWaitingChats(
  workspaceId: string,
  signal: AbortSignal,
): AsyncGenerator<WaitingChat[]> {
  let changed = Promise.withResolvers<void>();
  const wake = () => changed.resolve();
  const unwatch = agentRuntime.watchWaitingChats(wake);
  signal.addEventListener('abort', wake, { once: true });
  try {
    for (let told = ''; !signal.aborted;) {
      changed = Promise.withResolvers();
      const all = agentRuntime.waitingChats();
      const listed = new Set(all.length > 0 ? listChatSessions(workspaceId).map(({ id }) => id) : []);
      const waiting = all.filter(({ sessionId }) => listed.has(sessionId));
      if (told !== JSON.stringify(waiting)) yield waiting;
      told = JSON.stringify(waiting);
      await changed.promise;
      // A panel is announced just before its turn begins to wait.
      await setImmediate();
    }
  } finally {
    signal.removeEventListener('abort', wake);
    unwatch();
  }
}
