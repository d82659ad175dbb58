import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ListedChatMessage } from '#main/runtime/index.ts';
import type { ProcedureLink, ProcedureReply, ProcedureType } from '#shared/procedureChannel.ts';
import type { ChatStreamEvent, ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { startModelStandIns, type ModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({
    repliesForTurns: true,
    answer: () => ['NO_LEARNING'],
  });
  app = await testApp({ env: { ...models.env, TAVRIN_OFFLINE: '1' } });
});

afterAll(async () => {
  // Reverse order of the start: the app goes down while the models it talks to are still there.
  await app.stop();
  await models.stop();
});

interface PageCalls {
  call(type: ProcedureType, path: string, input: unknown): Promise<unknown>;
  /** Everything that the subscription has delivered so far. */
  live: ChatStreamEvent[];
}

/** What the page's own client does, without a screen around it. */
const prepareCalls = () =>
  app.page.evaluate(() => {
    const { procedureLink } = globalThis as unknown as { procedureLink: ProcedureLink };
    const waiting = new Map<unknown, (reply: ProcedureReply) => void>();
    // Replies are matched to calls by id. One that carries an id this client didn't issue finds no
    // entry and is dropped.
    procedureLink.onMessage((reply) => waiting.get((reply as ProcedureReply).id)?.(reply as ProcedureReply));
    // Ids start from the clock, so those of a reloaded page lie above the earlier ones and late
    // replies can't be mixed up. A page prepared 200 ms later starts 200,000 higher.
    let last = Date.now() * 1000;
    const calls: PageCalls = {
      live: [],
      call: (type, path, input) =>
        new Promise((resolve, reject) => {
          const id = ++last;
          waiting.set(id, (reply) => {
            if ('error' in reply) reject(new Error(reply.error.message));
            else if (reply.result.type !== 'data') return;
            else if (type === 'subscription') calls.live.push(reply.result.data as ChatStreamEvent);
            else resolve(reply.result.data);
          });
          procedureLink.sendMessage({ operation: { type, path, id, input } });
          // A subscription has no single reply to wait for, so the call resolves once it is sent
          // and the events gather in `live`.
          if (type === 'subscription') resolve(undefined);
        }),
    };
    Object.assign(globalThis, { calls });
  });

/**
 * The callback runs inside the page and can't see variables of the test, so the values travel as
 * arguments.
 */
const call = <Result>(type: ProcedureType, path: string, input: object) =>
  app.page.evaluate(
    (...args) => (globalThis as unknown as { calls: PageCalls }).calls.call(...args),
    type,
    path,
    input,
  ) as Promise<Result>;

const live = () => app.page.evaluate(() => (globalThis as unknown as { calls: PageCalls }).calls.live);
const textOf = (events: ChatStreamEvent[]) =>
  events.map(({ event }) => (event.type === 'token' ? event.content : '')).join('');

async function until<Value>(
  read: () => Promise<Value>,
  isReached: (value: Value) => boolean,
): Promise<Value> {
  // Sets no limit of its own; if the condition is never met, the test's timeout ends the wait.
  for (;;) {
    const value = await read();
    if (isReached(value)) return value;
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}
const hasEnded = (events: ChatStreamEvent[]) => events.some(({ event }) => event.type === 'complete');

test('a page that is reloaded in the middle of an answer loses nothing and doubles nothing', async () => {
  const words = Array.from({ length: 60 }, (_, index) => `word${index} `);
  // However long the reload takes, the answer isn't over before the page is back.
  const { promise: isBack, resolve: comeBack } = Promise.withResolvers<void>();
  // Gives 'word0 ', a 15 ms pause, 'word1 ' and so on. The pause after 'word30 ' lasts until
  // `comeBack` is called.
  const spoken = words.flatMap((word, index) => [word, { pause: index === 30 ? isBack : 15 }]);
  models.reply(...spoken, 'end.');
  await prepareCalls();
  const { id: sessionId } = await call<{ id: string }>('mutation', 'chat.createSession', {
    workspaceId: 'default',
    agentId: '__assistant__',
  });
  await call('subscription', 'chat.onEvent', { sessionId });
  const message = {
    sessionId,
    workspaceId: 'default',
    content: 'Tell me a story',
    modelOverride: 'claude-sonnet-4-6',
  };
  expect(await call('mutation', 'chat.sendMessage', message)).toMatchObject({ queued: false });
  await until(live, (events) => textOf(events).includes('word9 '));

  await app.page.reload();
  await prepareCalls();
  const [, replay] = await Promise.all([
    call('subscription', 'chat.onEvent', { sessionId }),
    call<ChatStreamReplay>('query', 'chat.getStreamReplay', { sessionId }),
  ]);
  // Only now may the answer go on: the subscription is sent and the replay is in hand, so the
  // replay is sure to be a partial text.
  comeBack();
  const events = await until(live, hasEnded);
  // An event may be both in the replay and in the subscription. With a replay at sequence 12,
  // events up to 12 are dropped and 13 is the first to be added.
  const newer = events.filter(({ sequence }) => sequence > replay.sequence);
  const whole = `${words.join('')}end.`;
  expect(replay.accumulatedText.length).toBeGreaterThan(0);
  expect(replay.accumulatedText.length).toBeLessThan(whole.length);
  expect(replay.accumulatedText + textOf(newer)).toBe(whole);
  expect(events.filter(({ event }) => event.type === 'complete')).toHaveLength(1);
  const messages = await call<ListedChatMessage[]>('query', 'chat.getMessages', { sessionId });
  expect(messages.map(({ content }) => content)).toEqual(['Tell me a story', whole]);

  // The stall keeps the turn running, so the first cancel has something to stop and the second
  // finds nothing.
  models.reply('Once more', { stall: true });
  await call('mutation', 'chat.sendMessage', { ...message, content: 'Again' });
  await until(live, (all) => textOf(all).includes('Once more'));
  expect(await call('mutation', 'chat.cancelMessage', { sessionId })).toEqual({ success: true });
  expect(await call('mutation', 'chat.cancelMessage', { sessionId })).toEqual({ success: false });
});
