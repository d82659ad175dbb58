import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LifecycleEvent, LifecycleObserver } from './lifecycleObservers.ts';
import { getObserverTimeoutMs, observeBefore, registerObserver } from './lifecycleObservers.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const work = { kind: 'tool_dispatch', workspaceId: 'w' } as const;
const observe = (name: string, observer: LifecycleObserver) =>
  onTestFinished(registerObserver(name, observer));

test('observers that fail or hang never hold up what they watch for long', async () => {
  const seen: LifecycleEvent[] = [];
  observe('throws', () => {
    throw new Error('No');
  });
  observe('rejects', () => Promise.reject(new Error('No')));
  observe('hangs', () => new Promise(() => {}));
  observe('works', (event) => void seen.push(event));

  const handle = observeBefore({
    ...work,
    callId: 'c',
    meta: { key: 'sk-ant-api03-abcdefghijklmnopqrstuvwxyz' },
  });
  const done = handle.after({ outcome: 'ok' });
  await vi.advanceTimersByTimeAsync(2 * getObserverTimeoutMs());
  await done;
  await handle.error({ message: 'Too late' });

  expect(seen.map(({ phase }) => phase)).toEqual(['before', 'after']);
  expect(new Set(seen.map(({ correlationId }) => correlationId)).size).toBe(1);
  expect(seen[0]).toMatchObject({ ...work, callId: 'c' });
  expect(seen[0]).not.toHaveProperty('runId');
  expect(JSON.stringify(seen[0])).not.toContain('abcdefghij');
});

test('an observer that comes later hears nothing of what has begun without it', async () => {
  const handle = observeBefore(work);
  const late = vi.fn<LifecycleObserver>();
  observe('late', late);
  await handle.after();
  expect(late).not.toHaveBeenCalled();
});

test.each([
  ['', 1000],
  ['soon', 1000],
  ['1', 10],
  ['250', 250],
  ['999999', 10_000],
])('TAVRIN_OBSERVER_TIMEOUT_MS=%j gives an observer %i ms', (value, expected) => {
  vi.stubEnv('TAVRIN_OBSERVER_TIMEOUT_MS', value);
  expect(getObserverTimeoutMs()).toBe(expected);
});
