/*
 * Drives the procedure client over a fake bridge: what the link sends piles up in `sent`, and
 * `reply` hands payloads to the listeners that the link registered. A test makes a call, waits
 * until its request shows up in `sent`, and answers with the id found there, so the ids themselves
 * are never written down. Both arrays and the bridge are made anew before each test, which is why
 * clients are created inside the tests. The later tests render a component with the hooks and
 * steer it through the same replies.
 */
import { QueryClientProvider, type UseQueryResult } from '@tanstack/react-query';
import { getUntypedClient, TRPCClientError, TRPCUntypedClient } from '@trpc/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ProcedureLink, ProcedureRequest, RequestId } from '#shared/procedureChannel.ts';
import { patchedIpcLink, type ChannelRuntime } from './ipcLink.ts';
import { api, createProcedureClient, createQueryClient, keepShownCurrent } from './index.ts';

const page = globalThis as { procedureLink?: ProcedureLink };
let sent: Parameters<ProcedureLink['sendMessage']>[0][];
let listeners: ((reply: unknown) => void)[];

beforeEach(() => {
  sent = [];
  listeners = [];
  // The link looks for the bridge when a client is set up and throws if there is none, so this has
  // to stand before a test creates its client.
  page.procedureLink = {
    // The copy keeps later changes to a message out of `sent`. A value that cannot be cloned
    // throws here, and the link turns that into a failed call.
    sendMessage: (message) => sent.push(structuredClone(message)),
    onMessage: (listener) => listeners.push(listener),
  };
});
afterEach(() => delete page.procedureLink);

const createClient = () => getUntypedClient(createProcedureClient());
/**
 * Each client's link adds a listener of its own, so a reply reaches all clients of a test and the
 * id alone decides whose it is.
 */
const reply = (payload: unknown) => listeners.forEach((listener) => listener(payload));
const data = (id: RequestId, value: unknown) => reply({ id, result: { type: 'data', data: value } });
const fail = (id: RequestId) =>
  reply({
    id,
    error: {
      message: 'Someone changed this room.',
      code: -32009,
      data: { code: 'CONFLICT', httpStatus: 409, path: 'rooms.update', cause: { revision: 7 } },
    },
  });
/** The requests sent for a path, which are made a moment after the call. */
const requests = (path: string) =>
  sent.flatMap((message) =>
    'operation' in message && message.operation.path === path ? [message.operation] : [],
  );
/**
 * Gives the newest request for the path, but waits only until there is one. A test that expects a
 * second request must first wait for the count, or it gets the old one again.
 */
async function requestFor(path: string): Promise<ProcedureRequest['operation']> {
  await vi.waitFor(() => expect(requests(path)).not.toHaveLength(0));
  return requests(path).at(-1)!;
}

it('gives each call the reply with its id, in whatever order replies come', async () => {
  const client = createClient();
  // A second client counts its ids from its own random start, so its first id does not meet those
  // of the first client, although both hear the same replies.
  const other = createClient();
  const calls = [client.query('a', { workspaceId: 'w' }), client.mutation('b'), other.query('c')];
  const [a, b, c] = [await requestFor('a'), await requestFor('b'), await requestFor('c')];
  expect(a).toMatchObject({ type: 'query', input: { workspaceId: 'w' } });
  expect(new Set([a.id, b.id, c.id]).size).toBe(3);
  // None of these may settle a call or throw. The one with the id of `a` has neither result nor
  // error and must be dropped before the waiting call sees it. Id 0 belongs to nobody, since the
  // first id handed out is at least 1.
  for (const noise of [null, 'text', {}, { id: a.id }, { id: 0, result: { type: 'data' } }]) reply(noise);
  // Answered in the reverse of the order in which they were asked.
  data(c.id, 'third');
  data(b.id, 'second');
  data(a.id, 'first');
  expect(await Promise.all(calls)).toEqual(['first', 'second', 'third']);
});

it('throws what the main process says about a failure', async () => {
  const call = createClient().mutation('rooms.update');
  fail((await requestFor('rooms.update')).id);
  const err = await call.catch((failure: unknown) => failure);
  expect(err).toBeInstanceOf(TRPCClientError);
  expect(err).toMatchObject({
    message: 'Someone changed this room.',
    data: { code: 'CONFLICT', httpStatus: 409, path: 'rooms.update', cause: { revision: 7 } },
  });
});

it('forgets a cancelled query without harm to later ones', async () => {
  const client = createClient();
  const controller = new AbortController();
  const cancelled = client.query('slow', undefined, { signal: controller.signal });
  const { id } = await requestFor('slow');
  controller.abort();
  await expect(cancelled).rejects.toThrow('cancelled');
  const later = client.query('next');
  // The cancelled call has given up its id by now, so this reply finds nobody waiting.
  data(id, 'too late');
  data((await requestFor('next')).id, 'in time');
  expect(await later).toBe('in time');
  // Just the two queries: cancelling one sends nothing, because a stop message exists for
  // subscriptions alone.
  expect(sent).toHaveLength(2);
});

it('stops a stream that is no longer read, and only one that is still open', async () => {
  const client = createClient();
  const items: unknown[] = [];
  const onStopped = vi.fn<() => void>();
  const left = client.subscription('left', undefined, { onData: (item) => items.push(item) });
  const ended = client.subscription('ended', undefined, { onData: (item) => items.push(item), onStopped });
  const [{ id: leftId }, { id: endedId }] = [await requestFor('left'), await requestFor('ended')];
  for (const item of [1, 2, 3]) data(leftId, item);
  // The stream ends from the other side, which already removes its id. The `unsubscribe` below
  // then finds nothing open and sends no stop.
  reply({ id: endedId, result: { type: 'stopped' } });
  left.unsubscribe();
  ended.unsubscribe();
  data(leftId, 4);
  expect(items).toEqual([1, 2, 3]);
  expect(onStopped).toHaveBeenCalledOnce();
  // The first two messages opened the streams. What follows them is a single stop, for the stream
  // that was still open.
  expect(sent.slice(2)).toEqual([{ method: 'subscription.stop', id: leftId }]);
});

it('leaves a transformer that the client brings', async () => {
  const transformer = {
    serialize: (value: unknown) => [value],
    deserialize: (value: unknown) => ({ value }),
  };
  const client = new TRPCUntypedClient({
    links: [(runtime: ChannelRuntime) => patchedIpcLink()(Object.assign(runtime, { transformer }))],
  });
  const call = client.query('a', 1);
  const { id, input } = await requestFor('a');
  data(id, 'done');
  // The input 1 leaves as [1] and 'done' comes back as { value: 'done' }. Had the pass-through
  // replaced the transformer, these would be 1 and 'done'.
  expect([input, await call]).toEqual([[1], { value: 'done' }]);
});

/** The hooks of two procedures that only this test knows. */
const { rooms } = api as unknown as {
  /**
   * The client builds the path from the property names as it runs, so `rooms.list` asks for
   * 'rooms.list' without the router knowing it. Only the types need the cast.
   */
  rooms: {
    list: { useQuery(input: unknown): UseQueryResult<string[]> };
    changes: { useSubscription(input: unknown, options: { onData(item: unknown): void }): void };
  };
};

function Rooms({ onChange }: { onChange: (item: unknown) => void }) {
  const list = rooms.list.useQuery({ workspaceId: 'w' });
  rooms.changes.useSubscription(undefined, { onData: onChange });
  // 'Loading' means neither an error nor data so far, which the test of the second try relies on.
  return <p>{list.error?.message ?? list.data?.join() ?? 'Loading'}</p>;
}

async function showRooms() {
  // Both providers must get the same query client, so that the hooks and `keepShownCurrent` work
  // on one cache.
  const [client, queryClient] = [createProcedureClient(), createQueryClient()];
  const onChange = vi.fn<(item: unknown) => void>();
  const screen = await render(<Rooms onChange={onChange} />, {
    wrapper: ({ children }) => (
      <api.Provider client={client} queryClient={queryClient}>
        <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
      </api.Provider>
    ),
  });
  return { screen, onChange, queryClient };
}

it('feeds screens without a network and closes their streams when they go', async () => {
  // React Query by default holds fetches back once the window reports that it is offline. Here the
  // request has to go out all the same.
  window.dispatchEvent(new Event('offline'));
  try {
    const { screen, onChange } = await showRooms();
    data((await requestFor('rooms.list')).id, ['kitchen', 'office']);
    await expect.element(screen.getByText('kitchen,office')).toBeVisible();
    const { id } = await requestFor('rooms.changes');
    data(id, 'renamed');
    expect(onChange).toHaveBeenCalledExactlyOnceWith('renamed');
    await screen.unmount();
    expect(sent.at(-1)).toEqual({ method: 'subscription.stop', id });
  } finally {
    // The online state is shared by the whole page, so without this the tests that follow would
    // run offline too.
    window.dispatchEvent(new Event('online'));
  }
});

it('tries a failed query once more before the screen sees the failure', async () => {
  const { screen } = await showRooms();
  fail((await requestFor('rooms.list')).id);
  // Without this wait, the next `requestFor` could return the request that has already failed.
  await vi.waitFor(() => expect(requests('rooms.list')).toHaveLength(2));
  await expect.element(screen.getByText('Loading')).toBeVisible();
  fail((await requestFor('rooms.list')).id);
  await expect.element(screen.getByText('Someone changed this room.')).toBeVisible();
  expect(requests('rooms.list')).toHaveLength(2);
});

it('reads again what was left open, and nothing that was read a moment ago', async () => {
  const { screen, queryClient } = await showRooms();
  const stop = keepShownCurrent(queryClient);
  const look = () => document.dispatchEvent(new Event('visibilitychange'));
  data((await requestFor('rooms.list')).id, ['kitchen']);
  await expect.element(screen.getByText('kitchen')).toBeVisible();
  // Only the date is faked. Timers stay real, so the polling of `waitFor` still works.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  try {
    // The list is about a minute old, less than the five minutes that `keepShownCurrent` allows,
    // so this look asks for nothing.
    look();
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    look();
    await vi.waitFor(() => expect(requests('rooms.list')).toHaveLength(2));
    data((await requestFor('rooms.list')).id, ['office']);
    await expect.element(screen.getByText('office')).toBeVisible();
  } finally {
    vi.useRealTimers();
    // Ends the interval and the listener, which would otherwise outlive the test.
    stop();
  }
});
