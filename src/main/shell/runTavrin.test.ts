/*
 * Checks the exit code of `runTavrin` and what the owner is told when an uncaught exception
 * arrives, while Tavrin runs or while it quits. `startTavrin` is mocked, so each test decides
 * through `end` when the running program is over. The clean-up from `quit.ts` is the real one, and
 * steps added with `beforeQuit` take part in it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { beforeQuit, runQuitCleanup } from './quit.ts';
import { runTavrin } from './runTavrin.ts';
import { startTavrin } from './startTavrin.ts';

vi.mock('./startTavrin.ts', () => ({ startTavrin: vi.fn() }));

const showErrorBox = vi.fn<Desktop['showErrorBox']>(async () => {});

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  // The test runner's own listeners are set aside, or the faults emitted here would reach them
  // too. They are put back once those added during the test are gone.
  const others = process.listeners('uncaughtException');
  process.removeAllListeners('uncaughtException');
  showErrorBox.mockClear();
  const takeBack = provide<Partial<Desktop>>(desktop, { showErrorBox });
  vi.stubEnv('DISPLAY', ':0');
  return () => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    takeBack();
    process.removeAllListeners('uncaughtException');
    for (const listener of others) process.on('uncaughtException', listener);
  };
});

test('a fault that comes again and again still lets everything stop, and is told once', async () => {
  // Its window closes while everything stops, which otherwise is the owner's way to quit.
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  vi.mocked(startTavrin).mockResolvedValue({ ended, window: () => null, stop: async () => {} });
  // Resolves `ended` in the middle of the clean-up, as a normal end would; the exit code must be 1
  // all the same.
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

test('what breaks while the owner quits is no failure to tell them of', async () => {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  vi.mocked(startTavrin).mockResolvedValue({ ended, window: () => null, stop: async () => {} });
  // Clean-up steps run while `isQuitting()` is true, so this fault falls within quitting.
  beforeQuit(() => void process.emit('uncaughtException', new Error('read ECONNRESET')));

  const code = runTavrin([]);
  // The same order as `stop` in `openTavrin`: `ended` resolves after the clean-up is through.
  await runQuitCleanup().then(end);
  expect(await code).toBe(0);
  expect(showErrorBox).not.toHaveBeenCalled();
});
