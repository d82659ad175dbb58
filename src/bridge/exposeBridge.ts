/*
 * Joins the page to the relay through a detached element handed over in the handshake event.
 * Outgoing messages leave as JSON lists, and incoming lists are dealt out to listeners by channel.
 * The relay must already be listening when this runs, since the handshake is sent once.
 */
import type { BridgeSetup } from './bridgeScripts.ts';
import type { DesktopApi } from './desktopApi.ts';

/**
 * The bridge's end in the page: two frozen objects and nothing else.
 *
 * Its source text is what runs: it must not use anything from outside its own body.
 */
export function exposeBridge(setup: BridgeSetup): void {
  if (window !== window.top) return;
  const { bridgeChannels, windowChannels, procedureChannel, handshake, values } = setup;
  const link = document.createElement('i');
  // Dispatching is synchronous, so the relay has its listeners on `link` before anything below can
  // send.
  window.dispatchEvent(new MouseEvent(handshake, { relatedTarget: link }));

  /** Messages of this turn after its first, which has left already. Null while none has. */
  let waiting: string[] | null = null;
  const post = (messages: string[]) =>
    link.dispatchEvent(new CustomEvent('send', { detail: `[${messages.join()}]` }));
  function flush() {
    if (waiting?.length) post(waiting);
    waiting = null;
  }
  // The first message goes out at once and later ones wait for the microtask: sends of a, b and c
  // in one run post `[a]`, then `[b,c]`.
  function send(channel: string, payload: unknown) {
    const message = JSON.stringify([channel, payload]);
    if (waiting) {
      waiting.push(message);
      return;
    }
    waiting = [];
    post([message]);
    queueMicrotask(flush);
  }

  type Listener = { callback: (payload: never) => void };
  const listeners = new Map<string, Set<Listener>>();
  function listen(channel: string, callback: (payload: never) => void) {
    // A new object for each call keeps a callback registered twice as two entries, so each
    // returned function removes its own alone.
    const listener = { callback };
    const others = listeners.get(channel) ?? new Set();
    listeners.set(channel, others.add(listener));
    return () => void others.delete(listener);
  }
  link.addEventListener('receive', (event) => {
    const messages = JSON.parse((event as CustomEvent<string>).detail) as [string, never][];
    for (const [channel, payload] of messages) {
      for (const { callback } of listeners.get(channel) ?? []) {
        // A listener that throws must not keep the others from their messages.
        try {
          callback(payload);
        } catch (error) {
          reportError(error);
        }
      }
    }
  });

  const askedFiles = new Map<number, (path: string) => void>();
  let lastFile = 0;
  listen(windowChannels.filePath, ({ id, path }: { id: number; path: string }) => {
    askedFiles.get(id)?.(path);
    askedFiles.delete(id);
  });

  const procedureLink = {
    sendMessage: (message: unknown) => send(procedureChannel, message),
    onMessage: (callback: (message: unknown) => void) => void listen(procedureChannel, callback),
  };
  const desktopApi: DesktopApi = {
    ...(values as unknown as Pick<DesktopApi, 'platform' | 'onboardingV2'>),
    getPathForFile: (file) =>
      new Promise((resolve) => {
        // A `File` cannot travel as JSON, so the relay keeps it under this id, and the answer
        // finds its promise by the same id.
        const id = ++lastFile;
        askedFiles.set(id, resolve);
        link.dispatchEvent(new CustomEvent('file', { detail: { id, file } }));
      }),
    sendTitleBarOverlay: (theme) => send(bridgeChannels.titleBarOverlay, theme),
    showNotification: (title, body) => send(bridgeChannels.notification, { title, body }),
    onConnectionsNeedsReauth: (callback) => listen(bridgeChannels.connectionsNeedReauth, callback),
  };
  for (const [name, value] of Object.entries({ procedureLink, desktopApi })) {
    // Properties defined this way are neither writable nor configurable, so page scripts cannot
    // replace or delete them.
    Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true });
  }

  window.open = (url) => {
    // Relative addresses resolve against the document; an empty or unparsable one sends nothing.
    const address = URL.parse(String(url ?? ''), document.baseURI);
    if (url && address) send(windowChannels.openElsewhere, address.href);
    return null;
  };
}
