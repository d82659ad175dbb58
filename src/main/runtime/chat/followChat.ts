import { agentRuntime } from '#main/contracts/agents.ts';
import { isProvided } from '#main/contracts/service.ts';
import { chatChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamEvent } from '#shared/schemas/chatStream.ts';
import { sessionWatchers } from '#main/contracts/inputGates.ts';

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
  const unwatch = isProvided(sessionWatchers) ? sessionWatchers.watch(sessionId) : () => {};
  agentRuntime.on(chatChannel(sessionId), onEvent);
  const stop = () => {
    agentRuntime.off(chatChannel(sessionId), onEvent);
    unwatch();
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
