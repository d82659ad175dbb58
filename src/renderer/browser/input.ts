/*
 * Turns key events into input for the page and sends input through a queue. An empty list from
 * keyboardEventToInput means that nothing is forwarded. In the queue, each accepted push and each
 * finished send calls sendNext, which sends the first event, sets a timer for a lone move or wheel
 * turn, or resolves the drained promises when nothing is left.
 */
import type { BrowserInputEvent } from '#shared/browser/liveView.ts';

/** The named keys that editing and moving in forms need. */
const FORWARDED_KEYS = new Set(
  'Enter Tab Backspace Delete ArrowLeft ArrowRight ArrowUp ArrowDown Home End PageUp PageDown'.split(' '),
);

type KeyPress = Pick<
  KeyboardEvent,
  'key' | 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'isComposing'
>;

/**
 * One bit for each modifier: Ctrl with Shift gives 2 + 8 = 10.
 */
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyPress) =>
  (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);

/** What of a key goes to the page. Shortcuts stay in the window, except for selecting all. */
export function keyboardEventToInput(event: KeyPress, phase: 'down' | 'up'): BrowserInputEvent[] {
  const { key, code, altKey, ctrlKey, metaKey, shiftKey } = event;
  if (event.isComposing) return [];
  const press = { kind: 'key', type: phase, modifiers: modifiersOf(event) } as const;
  // AltGr can be reported as Ctrl with Alt; without this exception an @ typed that way would be
  // dropped as a shortcut.
  const isAltGr = ctrlKey && altKey && !metaKey;
  if ((ctrlKey || metaKey) && !isAltGr) {
    const selectsAll = key.toLowerCase() === 'a' && !altKey && !shiftKey;
    return selectsAll ? [{ ...press, key: 'a', code: code || 'KeyA' }] : [];
  }
  // The u flag lets the dot match a whole code point, so an emoji passes as one character. Text is
  // sent on the press only, or each letter would appear twice.
  if (/^.$/u.test(key)) return phase === 'down' ? [{ kind: 'text', text: key }] : [];
  return FORWARDED_KEYS.has(key) ? [{ ...press, key, ...(code && { code }) }] : [];
}

interface InputQueueOptions {
  send: (event: BrowserInputEvent) => Promise<unknown>;
  onError: (error: unknown) => void;
  moveIntervalMs?: number;
}

export interface InputQueue {
  push(event: BrowserInputEvent): void;
  clear(): void;
  dispose(): void;
  size(): number;
  /** Resolves when nothing waits or is under way. */
  drained(): Promise<void>;
}

const isMove = (event: BrowserInputEvent | undefined) => event?.kind === 'mouse' && event.type === 'move';

/** Sends one event at a time, in order. Only moves and wheel turns are merged and paced. */
export function createInputQueue({ send, onError, moveIntervalMs = 33 }: InputQueueOptions): InputQueue {
  const queue: BrowserInputEvent[] = [];
  const sentAt = new Map<string, number>();
  const drainWaiters: (() => void)[] = [];
  let isSending = false;
  let isDisposed = false;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const clear = () => void queue.splice(0);

  function sendNext(): void {
    clearTimeout(pause);
    const [event] = queue;
    if (isSending) return;
    if (!event) return drainWaiters.splice(0).forEach((resolve) => resolve());
    if (isMove(event) || event.kind === 'wheel') {
      // With the default interval, a move sent at 100 keeps a lone next one until 133. If anything
      // is queued behind it, it goes at once, so a click never waits for the pacing.
      const wait = (sentAt.get(event.kind) ?? -Infinity) + moveIntervalMs - performance.now();
      if (wait > 0 && queue.length === 1) {
        pause = setTimeout(sendNext, Math.ceil(wait));
        return;
      }
      sentAt.set(event.kind, performance.now());
    }
    // Taken out before sending, so that a later move cannot be merged into one already under way.
    queue.shift();
    isSending = true;
    void send(event)
      .catch((error: unknown) => {
        // What follows was meant for a page that had received this one.
        clear();
        if (!isDisposed) onError(error);
      })
      .finally(() => {
        // Runs after a failure too; otherwise the queue would stall.
        isSending = false;
        sendNext();
      });
  }

  return {
    push(event) {
      if (isDisposed) return;
      const last = queue.at(-1);
      // Only the last event is merged into, so a move never passes a click or a key.
      if (isMove(event) && isMove(last)) queue.splice(-1, 1, event);
      else if (event.kind === 'wheel' && last?.kind === 'wheel') {
        queue.splice(-1, 1, {
          ...event,
          deltaX: last.deltaX + event.deltaX,
          deltaY: last.deltaY + event.deltaY,
        });
      } else queue.push(event);
      sendNext();
    },
    clear,
    dispose() {
      isDisposed = true;
      clear();
    },
    size: () => queue.length,
    drained: () =>
      new Promise((resolve) => {
        drainWaiters.push(resolve);
        sendNext();
      }),
  };
}
