import { expect, onTestFinished, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { beforeQuit } from './quit.ts';
import { runTavrin } from './runTavrin.ts';
import { startTavrin } from './startTavrin.ts';

vi.mock('./startTavrin.ts', () => ({ startTavrin: vi.fn() }));

test('a fault that comes again and again still lets everything stop, and is told once', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const others = process.listeners('uncaughtException');
  process.removeAllListeners('uncaughtException');
  onTestFinished(() => {
    vi.useRealTimers();
    process.removeAllListeners('uncaughtException');
    for (const listener of others) process.on('uncaughtException', listener);
  });
  const showErrorBox = vi.fn<Desktop['showErrorBox']>(async () => {});
  onTestFinished(provide<Partial<Desktop>>(desktop, { showErrorBox }));
  vi.stubEnv('DISPLAY', ':0');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Its window closes while everything stops, which otherwise is the owner's way to quit.
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  vi.mocked(startTavrin).mockResolvedValue({ ended, window: () => null, stop: async () => {} });
  const stop = vi.fn<() => void>(end);
  beforeQuit(stop);

  const code = runTavrin([]);
  await vi.waitFor(() => expect(startTavrin).toHaveBeenCalled());
  // Without anybody who listens, Node would end the process on the spot.
  for (const fault of [new Error('first'), new Error('second')])
    expect(process.emit('uncaughtException', fault)).toBe(true);
  expect(await code).toBe(1);
  expect(stop).toHaveBeenCalledOnce();
  expect(showErrorBox).toHaveBeenCalledExactlyOnceWith('Fatal Error', 'first');
});
