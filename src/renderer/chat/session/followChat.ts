import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamEvent, ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { nextFrame } from './nextFrame.ts';

/** Text that pours in is a blur anyway: after this many characters at once, more of it waits a few frames. */
const POURING_CHARS = 40;
const RESTING_FRAMES = 2;

interface ChatFollower {
  /** The turn that was running when the window came; null when there was none. Called once, before any event. */
  onReplay: (replay: ChatStreamReplay | null) => void;
  /** What has happened since the last frame. */
  onEvents: (events: AgentEvent[]) => void;
}

/**
 * Brings a chat's running turn up to date and follows it. Live events are held back until the replay is there,
 * and those that it holds already are dropped, so nothing is lost and nothing comes twice.
 */
export function followChat(
  client: ProcedureClient,
  sessionId: string,
  { onReplay, onEvents }: ChatFollower,
): () => void {
  let waiting: ChatStreamEvent[] = [];
  let isReplayed = false;
  let isStopped = false;
  let framesToRest = 0;
  let cancelFrame: (() => void) | undefined;

  const deliver = () => {
    cancelFrame = undefined;
    const events = joinTokens(waiting.map(({ event }) => event));
    waiting = [];
    const isPouring = events.some((event) => event.type === 'token' && event.content.length >= POURING_CHARS);
    framesToRest = isPouring ? RESTING_FRAMES : 0;
    if (events.length > 0) onEvents(events);
  };
  const onFrame = () => {
    if (framesToRest === 0 || waiting.some(({ event }) => event.type !== 'token')) return deliver();
    framesToRest--;
    cancelFrame = nextFrame(onFrame);
  };
  const begin = (replay: ChatStreamReplay | null) => {
    if (isStopped) return;
    isReplayed = true;
    onReplay(replay);
    if (replay) waiting = waiting.filter(({ sequence }) => sequence > replay.sequence);
    deliver();
  };

  const subscription = client.chat.onEvent.subscribe(
    { sessionId },
    {
      onData(item) {
        // What the events carry can be anything, which the client's types do not allow for.
        waiting.push(item as ChatStreamEvent);
        if (isReplayed) cancelFrame ??= nextFrame(onFrame);
      },
    },
  );
  client.chat.getStreamReplay.query({ sessionId }).then(
    (replay) => begin(replay as ChatStreamReplay | null),
    () => begin(null),
  );

  return () => {
    isStopped = true;
    cancelFrame?.();
    subscription.unsubscribe();
  };
}

/** Tokens that follow each other are one piece of text. */
function joinTokens(events: AgentEvent[]): AgentEvent[] {
  const joined: AgentEvent[] = [];
  for (const event of events) {
    const last = joined.at(-1);
    if (event.type === 'token' && last?.type === 'token') {
      joined[joined.length - 1] = { type: 'token', content: last.content + event.content };
    } else joined.push(event);
  }
  return joined;
}
