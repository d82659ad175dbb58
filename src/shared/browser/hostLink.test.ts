/*
 * Checks the order and the loss of messages on the browser channel, first in `ChannelMux` and then
 * in the transport on top of it. Both tests use `loop`, whose mux receives what it sends itself.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { expect, test, vi } from 'vitest';
import { ChannelMux, MAX_EARLY_MESSAGES, McpChannelTransport } from './hostLink.ts';

/** Hears what it sends. */
function loop(): ChannelMux {
  // Does nothing until the mux registers its own listener through `onMessage`; from then on `send`
  // calls that listener directly.
  let hear = (_message: unknown) => {};
  const port = {
    send: (m: object) => hear(m),
    onMessage: (to: typeof hear) => (hear = to),
    onClose() {},
    close() {},
  };
  return new ChannelMux(port, () => {});
}

test('early messages wait, up to a bound, for the first handler, and a failing one stops no other', () => {
  const mux = loop();
  const send = (seq: number) => mux.send('frame', { seq, data: '', width: 1, height: 1 });
  // Sends five more than may wait while no handler is there. The expectation below shows that the
  // first ones are kept and the last five dropped.
  for (let seq = 0; seq < MAX_EARLY_MESSAGES + 5; seq++) send(seq);
  const [first, second]: number[][] = [[], []];
  mux.on('frame', ({ seq }) => {
    // Notes the number before it throws, so the list shows that later messages still arrive after
    // a failure.
    first!.push(seq);
    throw new Error('Broken');
  });
  mux.on('frame', ({ seq }) => second!.push(seq));
  send(-1);
  expect(first).toEqual([...Array(MAX_EARLY_MESSAGES).keys(), -1]);
  // The waiting messages went to the first handler, so the second hears only what was sent after
  // it joined.
  expect(second).toEqual([-1]);
});

test('hooks keep the order; a failed one withholds what goes out, but not what comes in', async () => {
  const methodOf = (message: JSONRPCMessage) => ('method' in message ? message.method : '');
  const hook = (failsOn: string) => async (message: JSONRPCMessage) => {
    // Holds the first message back while the others could pass at once, so the order below holds
    // only if they wait for it.
    if (methodOf(message) === 'slow') await sleep(20);
    if (methodOf(message) === failsOn) throw new Error('Broken');
    return message;
  };
  const mux = loop();
  const transport = new McpChannelTransport(mux, {
    outgoing: hook('secret'),
    incoming: async (message) => {
      await hook('odd')(message);
    },
  });
  const heard: string[] = [];
  transport.onmessage = (message) => heard.push(methodOf(message));
  transport.onclose = vi.fn();
  await transport.start();
  await expect(transport.start()).rejects.toThrow('already started');

  const send = (method: string) => transport.send({ jsonrpc: '2.0', method });
  // `Promise.all` would reject with any of them, so this also shows that `send` does not fail for
  // the withheld message.
  await Promise.all(['slow', 'secret', 'odd', 'last'].map(send));
  await expect.poll(() => heard).toEqual(['slow', 'odd', 'last']);

  mux.close();
  await transport.close();
  // Closing the mux and then the transport must still report the end once.
  expect(transport.onclose).toHaveBeenCalledOnce();
  await expect(send('late')).rejects.toThrow('The browser connection is closed');
});
