/*
 * Replaces the desktop's windows with objects in memory and registers them as the `appWindows`
 * service. A test acts as the browser through `say`, `navigate` and `destroy`, which call the
 * listeners that the channel has registered, and reads in `replies` what the channel sent back.
 * Message listeners are shared by all windows, whereas those for navigation and destruction belong
 * to one window.
 */
import { appWindows, type AppWindow, type PageFrame, type PageMessage } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import type { ProcedureReply } from '#shared/procedureChannel.ts';

type Navigation = { frame: PageFrame; isSameDocument: boolean };

export interface StandInWindow extends AppWindow {
  /** Sends a message as a frame of this window would, the main frame unless another is named. */
  say(payload: unknown, frame?: PageFrame | null): void;
  navigate(isSameDocument: boolean): void;
  destroy(): void;
  replies: { reply: ProcedureReply; frame: PageFrame | undefined }[];
  /** Makes every reply fail like a browser that cannot take it. */
  failSending?: (payload: unknown) => void;
}

/** Windows in memory, for tests of the channel. */
export function provideWindows(count: number): { windows: StandInWindow[]; listeners: () => number } {
  const listeners = new Set<(message: PageMessage) => void>();
  // Ids start at 1, so `windows[0]` has id 1.
  const windows = Array.from({ length: count }, (_, index) => createWindow(index + 1, listeners));
  provide(appWindows, {
    create: () => Promise.reject(new Error('Not needed here')),
    all: () => windows,
    onMessage(_channel, listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    handleScheme: () => () => {},
    setResponseHeaders: () => {},
  });
  return { windows, listeners: () => listeners.size };
}

function createWindow(id: number, listeners: Set<(message: PageMessage) => void>): StandInWindow {
  // The routing id is 1 in every window, so it cannot tell windows apart; the process id can,
  // being 10 for the first and 20 for the second.
  const mainFrame = { routingId: 1, processId: 10 * id, url: 'https://app.tavrin.invalid/' };
  const navigations = new Set<(navigation: Navigation) => void>();
  const losses = new Set<() => void>();
  let destroyed = false;
  const add = <T>(set: Set<T>, listener: T) => {
    set.add(listener);
    return () => set.delete(listener);
  };
  const window: StandInWindow = {
    contents: {
      id,
      mainFrame,
      isDestroyed: () => destroyed,
      send(_channel, payload, frame) {
        // Looked up at each send, so a test can set it at any time. When it throws, the reply is
        // not recorded.
        window.failSending?.(payload);
        // The clone fails on what cannot be cloned, such as a function, and keeps later changes to
        // the payload out of the record.
        window.replies.push({ reply: structuredClone(payload) as ProcedureReply, frame });
      },
      onNavigationStart: (listener) => add(navigations, listener),
      onDestroyed: (listener) => add(losses, listener),
    },
    replies: [],
    // The default applies to `undefined` only. Passing `null` reaches the listeners as a message
    // without a frame.
    say(payload, senderFrame = mainFrame) {
      // Each listener hears the messages of every window and has to go by `sender`.
      for (const listener of listeners) listener({ sender: window.contents, senderFrame, payload });
    },
    navigate(isSameDocument) {
      for (const listener of navigations) listener({ frame: mainFrame, isSameDocument });
    },
    destroy() {
      // Set before the listeners run, so that they already find the window destroyed.
      destroyed = true;
      for (const listener of losses) listener();
    },
    isDestroyed: () => destroyed,
    hasCrashed: () => false,
    load: () => Promise.resolve(),
    show: () => {},
    focus: () => {},
    close: () => Promise.resolve(),
    onReadyToShow: () => () => {},
    onDrawn: () => () => {},
    onClosed: () => () => {},
    setTitleBarOverlay: () => {},
  };
  return window;
}
