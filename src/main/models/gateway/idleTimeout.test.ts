/*
 * Runs the idle guard on real timers, once with sources that keep delivering and once with one
 * that stays silent and then rejects.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { withLlmStreamIdleTimeout } from './idleTimeout.ts';

async function* chunksEvery(ms: number, count: number) {
  for (let chunk = 0; chunk < count; chunk++) {
    await wait(ms);
    yield chunk;
  }
}

test('a steady stream passes, however long it takes in total', async () => {
  const onTimeout = vi.fn<() => void>();
  // Eight chunks 20 ms apart take at least 160 ms, so under a limit of 100 ms this passes only
  // because the wait starts anew for each chunk.
  expect(await Array.fromAsync(withLlmStreamIdleTimeout(chunksEvery(20, 8), 100, onTimeout))).toHaveLength(8);
  expect(await Array.fromAsync(withLlmStreamIdleTimeout([1, 2], 100, onTimeout))).toEqual([1, 2]);
  expect(onTimeout).not.toHaveBeenCalled();
});

test('silence before the first chunk fails, and what the source does later is nobody’s problem', async () => {
  const unhandled = vi.fn<(reason: unknown) => void>();
  process.on('unhandledRejection', unhandled);
  const onTimeout = vi.fn<() => void>();
  const late = (async function* () {
    yield await wait(60).then(() => Promise.reject(new Error('late')));
  })();
  await expect(Array.fromAsync(withLlmStreamIdleTimeout(late, 20, onTimeout))).rejects.toMatchObject({
    name: 'LlmStreamIdleTimeoutError',
    idleMs: 20,
  });
  // The guard gives up at 20 ms and the source rejects at about 60, so the listener must stay on
  // past that moment.
  await wait(80);
  process.off('unhandledRejection', unhandled);
  expect(onTimeout).toHaveBeenCalledOnce();
  expect(unhandled).not.toHaveBeenCalled();
});
