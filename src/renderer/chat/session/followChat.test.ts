/*
 * Tests followChat with a stubbed client and frames that are drawn by hand, so that each test
 * decides when the replay arrives, when an event comes and when a frame passes. Both callbacks
 * write into one log, which therefore shows their order as well: a replay as its text or null, a
 * batch of events as a list of token texts and type names.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ChatStreamEvent, ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { followChat } from './followChat.ts';

const token = (sequence: number, content: string): ChatStreamEvent => ({
  sequence,
  event: { type: 'token', content },
});

function follow() {
  const frames: (() => void)[] = [];
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => frames.push(callback));
  // Ignores which frame is meant and empties the whole queue, which is enough while the follower
  // has one frame pending at most.
  vi.stubGlobal('cancelAnimationFrame', () => frames.splice(0));
  onTestFinished(() => void vi.unstubAllGlobals());

  const replay = Promise.withResolvers<ChatStreamReplay | null>();
  let tell: (item: ChatStreamEvent) => void = () => {};
  const unsubscribe = vi.fn();
  const client = {
    chat: {
      onEvent: {
        subscribe: (_: unknown, { onData }: { onData: typeof tell }) => {
          tell = onData;
          return { unsubscribe };
        },
      },
      getStreamReplay: { query: () => replay.promise },
    },
  } as unknown as ProcedureClient;
  const log: unknown[] = [];
  const stop = followChat(client, 'chat', {
    onReplay: (known) => log.push(known?.accumulatedText ?? null),
    onEvents: (events: AgentEvent[]) =>
      log.push(events.map((event) => (event.type === 'token' ? event.content : event.type))),
  });
  // The queue is emptied before the callbacks run, so a frame requested by one of them waits for
  // the next draw.
  const draw = () => frames.splice(0).forEach((callback) => callback());
  return { tell: (item: ChatStreamEvent) => tell(item), replay, log, draw, stop, unsubscribe };
}

it('holds live events back until the replay is there, and drops those that it holds', async () => {
  const { tell, replay, log, draw, stop, unsubscribe } = follow();
  tell(token(4, 'd'));
  tell(token(5, 'e'));
  draw();
  expect(log).toEqual([]);
  // The replay reaches up to 4, so 'd' is dropped and 'e' with sequence 5 follows at once, without
  // another draw.
  replay.resolve({ sequence: 4, accumulatedText: 'abcd', events: [], pendingPanel: null });
  await vi.waitFor(() => expect(log).toEqual(['abcd', ['e']]));
  stop();
  expect(unsubscribe).toHaveBeenCalledOnce();
});

it('tells what has happened once a frame, with the text in one piece', async () => {
  const { tell, replay, log, draw, stop } = follow();
  replay.resolve(null);
  await vi.waitFor(() => expect(log).toEqual([null]));
  tell(token(1, 'a'));
  tell(token(2, 'b'));
  tell({ sequence: 3, event: { type: 'status', message: 'x' } });
  tell(token(4, 'c'));
  expect(log).toHaveLength(1);
  draw();
  // The status stands between the tokens, so 'a' and 'b' are joined while 'c' stays a piece of its
  // own.
  expect(log[1]).toEqual(['ab', 'status', 'c']);
  // This token has a frame waiting when the follower stops; the log must not grow by it.
  tell(token(5, 'd'));
  stop();
  draw();
  expect(log).toHaveLength(2);
});

it('draws text that pours in less often, and holds nothing else back for it', async () => {
  const { tell, replay, log, draw } = follow();
  replay.resolve(null);
  // The follower attached its own handler to this promise first, so the replay has been taken up
  // when the test goes on.
  await replay.promise;
  // 100 characters, well above the 40 from which text counts as pouring in.
  const much = 'word '.repeat(20);
  for (let frame = 1; frame <= 4; frame++) {
    tell(token(frame, much));
    draw();
  }
  // Frame 1 delivers and sets two frames of rest, frames 2 and 3 use them up, and frame 4 delivers
  // the three pieces that have gathered.
  expect(log).toEqual([null, [much], [much.repeat(3)]]);
  tell(token(5, 'end'));
  // Two frames of rest are due again here, but an event other than a token ends the wait and takes
  // the text before it along.
  tell({ sequence: 6, event: { type: 'status', message: 'Saving' } });
  draw();
  expect(log.at(-1)).toEqual(['end', 'status']);
});
