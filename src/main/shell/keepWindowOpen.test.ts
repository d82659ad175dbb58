/*
 * Drives `keepWindowOpen` with a fake `createWindow` and checks which ends of a window lead to a
 * new one, to `onClosed` or to `onLost`. Each fake window hands its listener to the shared `end`,
 * through which a test closes or crashes the newest window. How long a window has lived decides
 * what a crash means, so the tests move the clock by hand.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AppWindow } from '#main/contracts/desktop.ts';
import { createWindow } from './createWindow.ts';
import { keepWindowOpen, WindowLostError } from './keepWindowOpen.ts';

vi.mock('./createWindow.ts', () => ({ createWindow: vi.fn() }));

/** Ends the window that was opened last. */
let end: (how: 'closed' | 'crashed') => void;
const onClosed = vi.fn<() => void>();
const onLost = vi.fn<(error: unknown) => void>();

beforeEach(() => {
  // With only `performance` faked, a window's age stands still until a test advances it, while
  // timers run as usual.
  vi.useFakeTimers({ toFake: ['performance'] });
  vi.resetAllMocks();
  vi.mocked(createWindow).mockImplementation(async () => {
    let ended: string | undefined;
    return {
      isDestroyed: () => ended !== undefined,
      hasCrashed: () => ended === 'crashed',
      onClosed(listener: () => void) {
        end = (how) => {
          ended = how;
          listener();
        };
      },
    } as unknown as AppWindow;
  });
  return () => vi.useRealTimers();
});

const open = () => keepWindowOpen({} as Parameters<typeof createWindow>[0], { onClosed, onLost });

test('a window whose browser dies comes back, and the owner can still close it', async () => {
  const { current, show } = await open();
  const first = current();
  // 60 seconds is past the 30-second limit for a steady browser, so the crash leads to a new
  // window and not to `onLost`.
  vi.advanceTimersByTime(60_000);
  end('crashed');
  expect(current()).toBeNull();
  await vi.waitFor(() => expect(current()).not.toBeNull());
  expect(current()).not.toBe(first);
  expect(onClosed).not.toHaveBeenCalled();
  end('closed');
  expect(onClosed).toHaveBeenCalledOnce();

  // Both calls find no window and share one opening: the first window, the one after the crash and
  // this one make three calls of `createWindow`.
  await Promise.all([show(), show()]);
  expect(current()).not.toBeNull();
  expect(createWindow).toHaveBeenCalledTimes(3);
  expect(onLost).not.toHaveBeenCalled();
});

test('a window whose browser keeps dying, or cannot start again, is lost', async () => {
  await open();
  // No time has passed since the opening, so the age is 0 ms and nothing is opened again.
  end('crashed');
  expect(onLost).toHaveBeenLastCalledWith(expect.any(WindowLostError));

  await open();
  vi.advanceTimersByTime(60_000);
  const failure = new Error('No browser any more');
  vi.mocked(createWindow).mockRejectedValue(failure);
  end('crashed');
  await vi.waitFor(() => expect(onLost).toHaveBeenLastCalledWith(failure));
  expect(onClosed).not.toHaveBeenCalled();
});
