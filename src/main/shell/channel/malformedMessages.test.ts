/*
 * Floods the handler with 5000 generated messages from each of two windows, many of them
 * malformed. The window it was not given must get nothing but refusals and reach no procedure; the
 * other must still be answered afterwards. Both get the same sequence, since it comes from one
 * seed.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { z } from 'zod';
import { procedure, router } from '#main/router/procedure.ts';
import { createIPCHandler } from './createIPCHandler.ts';
import { provideWindows } from './windowStandIn.ts';

/** The same numbers for the same seed, so that a failure can be repeated. */
function randomNumbers(seed: number) {
  let state = seed;
  return (below: number) => {
    // `Math.imul` keeps the low 32 bits of the product exact, and `>>> 0` makes the sum an
    // unsigned 32-bit number. Divided by 2 ** 32 it is at least 0 and below 1, so `below` itself
    // never comes out: 3 gives 0, 1 or 2.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

function createMessages(seed: number) {
  const random = randomNumbers(seed);
  const pick = <T>(items: readonly T[]) => items[random(items.length)];
  const cyclic: Record<string, unknown> = { name: 'loop' };
  cyclic.self = cyclic;
  // Reading any property of this throws, even a mere look at `method`.
  const unreadable = new Proxy(
    {},
    {
      get: () => {
        throw new Error('Gone');
      },
    },
  );
  const odd = (): unknown =>
    pick([
      undefined,
      null,
      true,
      -0,
      NaN,
      Infinity,
      2n ** 70n,
      '',
      '__proto__',
      'constructor.constructor',
      'x'.repeat(100_000),
      '.,'.repeat(1000),
      [],
      [null],
      ['__proto__', 'toString'],
      ['rooms', 3],
      [['rooms', 'list']],
      Symbol('id'),
      () => 'called',
      cyclic,
      unreadable,
      new Date(NaN),
      new Map([[1, 2]]),
      JSON.parse('{"__proto__":{"method":"subscription.stop","type":"query"}}'),
    ]);
  // Swaps about one value in three for an odd one, so that many messages are wrong in a single
  // field only.
  const mostly = (value: unknown) => (random(3) === 0 ? odd() : value);
  return () =>
    pick([
      odd,
      () => ({ method: 'subscription.stop', id: odd() }),
      () => ({ method: odd(), operation: odd() }),
      () => ({
        operation: {
          type: mostly(pick(['query', 'mutation', 'subscription'])),
          path: mostly(
            pick(['rooms.list', 'rooms.rename', 'rooms.watch', 'rooms.toString', ['rooms', 'list']]),
          ),
          id: mostly(random(50)),
          input: odd(),
        },
      }),
    ])?.();
}

it('answers malformed messages without harm, and strangers only with a refusal', async () => {
  let called = 0;
  const count = () => ++called;
  const { windows } = provideWindows(2);
  const [app, stranger] = windows as [(typeof windows)[0], (typeof windows)[0]];
  createIPCHandler({
    windows: [app],
    router: router({
      rooms: {
        list: procedure.query(count),
        rename: procedure.input(z.object({ name: z.string() })).mutation(count),
        watch: procedure.input(z.unknown()).subscription(async function* ({ input }) {
          yield input;
        }),
      },
    }),
  });
  const sendAll = async (window: typeof app) => {
    const nextMessage = createMessages(20_260_101);
    for (let round = 0; round < 5000; round++) {
      window.say(nextMessage());
      // Lets the loop turn after every hundred messages, so that calls are answered while more
      // come in.
      if (round % 100 === 0) await nextTurn();
    }
    await nextTurn();
  };

  await sendAll(stranger);
  expect(called).toBe(0);
  // A stop gets no reply, and about one message in four is made as one, so the bound lies well
  // below 5000.
  expect(stranger.replies.length).toBeGreaterThan(3000);
  for (const { reply } of stranger.replies) {
    expect(reply).toMatchObject({ error: { data: { code: 'FORBIDDEN' } } });
  }

  await sendAll(app);
  // The generated ids are numbers or odd values, so `after` belongs to this query alone.
  app.say({ operation: { type: 'query', path: 'rooms.list', id: 'after' } });
  const answered = () => app.replies.find(({ reply }) => reply.id === 'after');
  await vi.waitUntil(answered, 60_000);
  expect(answered()?.reply).toMatchObject({ result: { type: 'data' } });
  expect(called).toBeGreaterThan(100);
  // `JSON.parse` makes `__proto__` a property of the object itself. Code that copied it key by key
  // could write `method` onto the prototype of all objects.
  expect(Object.prototype).not.toHaveProperty('method');
});
