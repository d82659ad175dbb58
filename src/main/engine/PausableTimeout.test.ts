/*
 * Runs the timeout on a fake clock to pin down that paused time does not count and that clearing
 * is final.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PausableTimeout } from './PausableTimeout.ts';

// `performance` is faked too, because the remaining time is worked out from `performance.now()`.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

it('counts only the time in which it runs', () => {
  const expire = vi.fn<() => void>();
  const timeout = new PausableTimeout(expire, 1000);
  vi.advanceTimersByTime(400);
  timeout.pause();
  vi.advanceTimersByTime(5000);
  expect(timeout.remainingMs).toBe(600);
  timeout.resume();
  // The second call finds a timer running and returns, so `expire` fires once.
  timeout.resume();
  vi.advanceTimersByTime(599);
  expect(expire).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(expire).toHaveBeenCalledOnce();
});

it('does not start again once it is cleared', () => {
  const expire = vi.fn<() => void>();
  const timeout = new PausableTimeout(expire, 1000);
  timeout.clear();
  timeout.resume();
  vi.advanceTimersByTime(5000);
  expect([timeout.remainingMs, expire.mock.calls.length]).toEqual([-1, 0]);
});
