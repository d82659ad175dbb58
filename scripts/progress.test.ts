import { afterEach, expect, test, vi } from 'vitest';
import { withProgress } from './progress.js';

afterEach(() => vi.useRealTimers());

test.each([
  [false, 'Installing ... 3 of 9, 10 s\n'],
  [true, '\rInstalling ... 3 of 9, 11 s\u001B[K\n'],
])('long work goes on telling how far it is until it ends (terminal: %s)', async (isTTY, end) => {
  vi.useFakeTimers();
  let text = '';
  const output = { isTTY, write: (more: string) => (text += more) } as unknown as typeof process.stdout;
  const work = Promise.withResolvers<void>();
  const running = withProgress('Installing', () => work.promise, { detail: () => '3 of 9', output });
  vi.advanceTimersByTime(11_000);
  work.reject(new Error('No network'));
  await expect(running).rejects.toThrow('No network');
  vi.advanceTimersByTime(60_000);
  expect(text.slice(-end.length)).toBe(end);
});
