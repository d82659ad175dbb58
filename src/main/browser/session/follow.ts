import { on } from 'node:events';
import type { BrowserFrame, BrowserLiveState, BrowserPointer } from '#shared/browser/index.ts';
import { browserSession } from './BrowserSession.ts';

/** Every change of every browser. */
export async function* followBrowserStates(signal?: AbortSignal): AsyncGenerator<BrowserLiveState> {
  try {
    for await (const [state] of on(browserSession, 'state', { signal })) yield state as BrowserLiveState;
  } catch (error) {
    if (!signal?.aborted) throw error;
  }
}

/** Whoever follows them counts as watching. */
export const followBrowserFrames = (
  connectionId: string,
  signal?: AbortSignal,
): AsyncGenerator<BrowserFrame> => newestOnly((take) => browserSession.onFrame(connectionId, take), signal);

export const followBrowserPointer = (
  connectionId: string,
  signal?: AbortSignal,
): AsyncGenerator<BrowserPointer> =>
  newestOnly((take) => browserSession.onPointer(connectionId, take), signal);

/** A slow reader skips what it missed: nothing queues up. */
async function* newestOnly<Item>(
  subscribe: (take: (item: Item) => void) => () => void,
  signal?: AbortSignal,
): AsyncGenerator<Item> {
  let newest: Item | undefined;
  let wake = () => {};
  const unsubscribe = subscribe((item) => {
    newest = item;
    wake();
  });
  signal?.addEventListener('abort', () => {
    // At once: a reader that never asks again would keep the host sending.
    unsubscribe();
    wake();
  });
  try {
    while (!signal?.aborted) {
      const item = newest;
      newest = undefined;
      if (item === undefined) await new Promise<void>((resolve) => (wake = resolve));
      else yield item;
    }
  } finally {
    unsubscribe();
  }
}
