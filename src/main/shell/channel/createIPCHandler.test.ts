import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { z } from 'zod';
import { procedure, ProcedureError, router } from '#main/router/procedure.ts';
import { closeAtFirst, closeAtLast, runQuitCleanup } from '../quit.ts';
import { createIPCHandler } from './createIPCHandler.ts';
import { provideWindows, type StandInWindow } from './windowStandIn.ts';

/** The streams that have begun and not cleaned up yet. */
const open = new Set<string>();
/**
 * What `rooms.keep` has stored, in order. Unlike `open` it is not emptied between tests, so a
 * second test that writes to it would upset the exact comparison in the first.
 */
const kept: string[] = [];

const testRouter = router({
  rooms: {
    list: procedure.query(() => ['kitchen']),
    rename: procedure
      .input(z.object({ name: z.string().min(1, 'Give the room a name.') }))
      .mutation(({ input }) => input.name),
    update: procedure.mutation(() => {
      throw new ProcedureError({ code: 'CONFLICT', message: 'Someone changed this room.' });
    }),
    unsendable: procedure.query(() => ({ run: () => {} })),
    keep: procedure.input(z.string()).mutation(async ({ input }) => {
      // As for a part of the application that loads when it is first needed.
      await sleep(20);
      kept.push(input);
    }),
  },
  events: {
    count: procedure.input(z.number()).subscription(async function* ({ input }) {
      for (let item = 1; item <= input; item++) yield item;
    }),
    forever: procedure.input(z.string()).subscription(async function* ({ input, signal }) {
      open.add(input);
      try {
        yield input;
        // Aborting the signal makes this sleep reject, which leads into the `finally`. Without the
        // signal the name would stay in `open` for a minute, far longer than the tests wait.
        await sleep(60_000, undefined, { signal });
      } finally {
        open.delete(input);
      }
    }),
    unsendable: procedure.subscription(async function* ({ signal }) {
      open.add('unsendable');
      try {
        yield 1;
        // Yielding this is no error for the generator; it fails only when it is sent. The
        // generator would then go on to its sleep unless the handler ends it.
        yield { run: () => {} };
        await sleep(60_000, undefined, { signal });
      } finally {
        open.delete('unsendable');
      }
    }),
    broken: procedure.subscription(async function* () {
      yield 1;
      throw new ProcedureError({ code: 'TOO_MANY_REQUESTS', message: 'Wait a minute.' });
    }),
  },
});

const ask = (type: string, path: string | string[], id: unknown, input?: unknown) => ({
  operation: { type, path, id, input },
});
const subscribe = (id: number, name: string) => ask('subscription', 'events.forever', id, name);

let windows: StandInWindow[];
let app: StandInWindow;
let listeners: () => number;

beforeEach(() => {
  open.clear();
  ({ windows, listeners } = provideWindows(2));
  app = windows[0]!;
  createIPCHandler({ router: testRouter, windows: [app] });
});

/**
 * Waits for at least `count` replies and then 5 ms more, so that one reply too many shows up in an
 * exact comparison. Gives all replies of the window so far, not just the new ones.
 */
async function replies(count: number, window = app) {
  await vi.waitFor(() => expect(window.replies.length).toBeGreaterThanOrEqual(count));
  await sleep(5);
  return window.replies.map(({ reply }) => reply);
}

describe('queries and mutations', () => {
  it.each([['rooms.list'], ['rooms,list'], [['rooms', 'list']]])('reaches %j', async (path) => {
    app.say(ask('query', path, 7));
    expect(await replies(1)).toEqual([{ id: 7, result: { type: 'data', data: ['kitchen'] } }]);
    expect(app.replies[0]?.frame).toBe(app.contents.mainFrame);
  });

  // `rooms` leads to a group and not to a procedure. `rooms.list.constructor` stops at the
  // procedure, because `resolvePath` does not look inside functions. `events.forever` is found,
  // but a query cannot have a stream. The messages name the path with dots, even where it came
  // with commas.
  it.each([
    ['query', 'rooms', 'No "query"-procedure on path "rooms"'],
    ['mutation', 'rooms,list,length', 'No "mutation"-procedure on path "rooms.list.length"'],
    ['query', 'rooms.list.constructor', 'No "query"-procedure on path "rooms.list.constructor"'],
    ['query', 'rooms.list._def.resolver', 'No "query"-procedure on path "rooms.list._def.resolver"'],
    ['query', 'createCaller', 'No "query"-procedure on path "createCaller"'],
    ['query', 'events.forever', 'No "query"-procedure on path "events.forever"'],
    ['subscription', 'events', 'No subscription-procedure on path "events"'],
  ])('has no %s at %s', async (type, path, message) => {
    app.say(ask(type, path, 1));
    const data = { code: 'NOT_FOUND', httpStatus: 404, path: path.replaceAll(',', '.') };
    expect(await replies(1)).toMatchObject([{ id: 1, error: { message, data } }]);
  });

  it('answers failures with the words written for the owner', async () => {
    app.say(ask('mutation', 'rooms.update', 1));
    app.say(ask('mutation', 'rooms.rename', 2, { name: '' }));
    // Both calls go through `inTurn` and neither waits for anything outside, so the replies come
    // in the order of the requests.
    const [conflict, invalid] = await replies(2);
    expect(conflict).toMatchObject({
      error: { message: 'Someone changed this room.', data: { httpStatus: 409 } },
    });
    expect(invalid).toMatchObject({
      error: {
        message: 'Give the room a name.',
        data: { code: 'BAD_REQUEST', cause: { issues: [{ path: ['name'] }] } },
      },
    });
  });

  it('answers with an error when the result cannot be sent', async () => {
    app.say(ask('query', 'rooms.unsendable', 1));
    expect(await replies(1)).toMatchObject([{ id: 1, error: { data: { code: 'INTERNAL_SERVER_ERROR' } } }]);
  });

  it('says nothing to a window that went away', async () => {
    // The word `disposed` matters: by it, or by `destroyed`, `createReplies` knows a window that
    // has gone and drops the error. Other errors are thrown on.
    app.failSending = () => {
      throw new Error('Render frame was disposed before it could be reached');
    };
    app.say(ask('query', 'rooms.list', 1));
    await sleep(5);
    app.failSending = undefined;
    app.say(ask('query', 'rooms.list', 2));
    expect(await replies(1)).toMatchObject([{ id: 2 }]);
  });
});

it('makes every change that a window has sent before it closed, and then closes the data', async () => {
  // These stand in line ahead of the mutation. Once the window is destroyed, the queries that have
  // not begun are skipped, so they do not hold up the changes.
  for (let id = 0; id < 100; id++) app.say(ask('query', 'rooms.list', id));
  app.say(ask('mutation', 'rooms.keep', 100, 'the last keys'));
  // Sends one more change during the cleanup, right before the window goes. It has to be stored
  // before `closed` too.
  closeAtFirst(() => {
    app.say(ask('mutation', 'rooms.keep', 101, 'what it says as it closes'));
    app.destroy();
  });
  closeAtLast(() => void kept.push('closed'));
  onTestFinished(() => closeAtLast(() => {}));
  await runQuitCleanup();
  expect(kept).toEqual(['the last keys', 'what it says as it closes', 'closed']);
});

describe('senders', () => {
  const frameOf = (routingId: number, processId: number) => ({ routingId, processId, url: '' });

  // Routing id and process id must both equal those of the main frame, so a match in one of them
  // is not enough.
  it.each([
    ['another window', 1, undefined],
    ['a frame inside the page', 0, frameOf(2, 10)],
    ['a frame of another process', 0, frameOf(1, 99)],
  ])('refuses %s', async (_name, index, frame) => {
    const sender = windows[index]!;
    // If this ran, it would answer with CONFLICT. FORBIDDEN therefore shows that the refusal came
    // before the call.
    sender.say(ask('mutation', 'rooms.update', 3), frame);
    expect(await replies(1, sender)).toEqual([
      {
        id: 3,
        error: {
          message: 'This request is available only in the application window.',
          code: -32003,
          data: { code: 'FORBIDDEN', httpStatus: 403, path: 'rooms.update' },
        },
      },
    ]);
    // The refusal goes to the very frame that asked, even if that is not the main frame.
    expect(sender.replies[0]?.frame).toBe(frame ?? sender.contents.mainFrame);
  });

  it('keeps the answer for a frame that is gone from the main frame', async () => {
    // `null` is a frame that no longer exists; with the argument left out, the message comes from
    // the main frame.
    app.say(ask('query', 'rooms.list', 1), null);
    await sleep(5);
    expect(app.replies).toEqual([]);
  });
});

describe('subscriptions', () => {
  it('sends every item in order and one end', async () => {
    app.say(ask('subscription', 'events.count', 4, 3));
    // An input of 3 makes four replies: the items 1, 2 and 3, and one end after the last of them.
    expect(await replies(4)).toEqual([
      ...[1, 2, 3].map((data) => ({ id: 4, result: { type: 'data', data } })),
      { id: 4, result: { type: 'stopped' } },
    ]);
  });

  it('leaves time for others while a stream is never short of items', async () => {
    // This generator never waits for anything, so without pauses in between its promises alone
    // could keep timers and other messages from getting a turn.
    app.say(ask('subscription', 'events.count', 1, 1_000_000));
    await sleep(20);
    app.say(ask('query', 'rooms.list', 2));
    await vi.waitFor(() => expect(app.replies.some(({ reply }) => reply.id === 2)).toBe(true));
    app.say({ method: 'subscription.stop', id: 1 });
    await sleep(5);
    // What was on its way at the stop has had 5 ms to arrive. From here on the count must stand
    // still, and staying below a million shows that the stream was cut short and had not simply
    // finished.
    const { length } = app.replies;
    await sleep(20);
    expect(app.replies).toHaveLength(length);
    expect(length).toBeLessThan(1_000_000);
  });

  it('passes on the failure of a stream', async () => {
    app.say(ask('subscription', 'events.broken', 1));
    // `callProcedure` refuses a stream to a query, but not a query to a subscription. So this call
    // is made, and it fails with 500 and not with 404.
    app.say(ask('subscription', 'rooms.list', 2));
    const all = await replies(3);
    expect(all.filter(({ id }) => id === 1)).toMatchObject([
      { result: { data: 1 } },
      { error: { message: 'Wait a minute.', data: { httpStatus: 429 } } },
    ]);
    expect(all.filter(({ id }) => id === 2)).toMatchObject([{ error: { data: { httpStatus: 500 } } }]);
  });

  it('ends a stream whose item cannot be sent', async () => {
    app.say(ask('subscription', 'events.unsendable', 1));
    expect(await replies(2)).toMatchObject([
      { id: 1, result: { data: 1 } },
      { id: 1, error: { data: { code: 'INTERNAL_SERVER_ERROR' } } },
    ]);
    // Shows that the generator was ended and not left in its sleep after the failed item.
    expect(open.size).toBe(0);
  });

  // Each entry is one way to end the running stream. The last one reuses id 1 with a count of 0,
  // so the new stream yields nothing and the first has to give way to it.
  it.each([
    ['a stop message', () => app.say({ method: 'subscription.stop', id: 1 })],
    ['another document', () => app.navigate(false)],
    ['the loss of the window', () => app.destroy()],
    ['a new handler', () => createIPCHandler({ router: testRouter, windows })],
    ['a second subscription with its id', () => app.say(ask('subscription', 'events.count', 1, 0))],
  ])('ends with %s and cleans up', async (_name, end) => {
    app.say(subscribe(1, 'first'));
    await replies(1);
    expect(open).toEqual(new Set(['first']));
    end();
    await vi.waitFor(() => expect(open.size).toBe(0));
    await sleep(5);
    // Ending a stream aborts the sleep inside it; that rejection must not reach the page as an
    // error.
    expect(app.replies.filter(({ reply }) => 'error' in reply)).toEqual([]);
  });

  it('survives a stop of another frame, an unknown id and a move inside the document', async () => {
    app.say(subscribe(1, 'kept'));
    await replies(1);
    // Each of these three stops differs from the key of the subscription in one part: the frame,
    // the window or the request id. The move after them stays in the same document, which ends
    // nothing either.
    app.say({ method: 'subscription.stop', id: 1 }, { routingId: 2, processId: 10, url: '' });
    windows[1]?.say({ method: 'subscription.stop', id: 1 });
    app.say({ method: 'subscription.stop', id: 2 });
    app.navigate(true);
    await sleep(10);
    expect(open).toEqual(new Set(['kept']));
    expect(app.replies).toHaveLength(1);
  });

  it('never begins when it is stopped in the same breath', async () => {
    // No `await` stands between the two messages, so the stop comes while the call is still on its
    // way to the procedure.
    app.say(subscribe(1, 'early'));
    app.say({ method: 'subscription.stop', id: 1 });
    await sleep(10);
    expect(open.size).toBe(0);
    expect(app.replies).toEqual([]);
  });
});

it('has one handler at a time', async () => {
  // The second installation, after the one in `beforeEach`. If the first still listened, the query
  // below would be answered twice.
  createIPCHandler({ router: testRouter, windows: [app] });
  expect(listeners()).toBe(1);
  app.say(ask('query', 'rooms.list', 1));
  expect(await replies(1)).toHaveLength(1);
});
