/*
 * Runs the limiter on fake timers, so that release delays and hold limits pass at once. `slotsOf`
 * makes one slot by default, logs in `events` who was admitted or refused, and keeps each release
 * function under its caller's name for the test to call when it likes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProxyCallSlots } from './ProxyCallSlots.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Moves the clock by nothing but lets pending promise callbacks run, so that `events` is up to
 * date.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

/** Slots with what has happened to those who asked, in order. */
function slotsOf(options: Partial<ConstructorParameters<typeof ProxyCallSlots>[0]> = {}) {
  const slots = new ProxyCallSlots({ limit: () => 1, releaseDelayMs: 100, maxHoldMs: 5000, ...options });
  const events: string[] = [];
  const releases: Record<string, () => void> = {};
  const ask = (name: string, signal?: AbortSignal) =>
    void slots.acquire(signal).then(
      (release) => {
        events.push(name);
        releases[name] = release;
      },
      (reason: unknown) => events.push(`${name}: ${String(reason)}`),
    );
  return { slots, events, releases, ask };
}

test.each([
  [0, 1],
  [-3, 1],
  [Number.NaN, 1],
  [2.7, 2],
  [Infinity, Infinity],
])('an allowance of %s calls admits %s', async (allowance, limit) => {
  const { slots, ask } = slotsOf({ limit: () => allowance });
  for (let call = 0; call < 5; call++) ask(`${call}`);
  // Needs no waiting, since `acquire` takes the slot or joins the queue before it returns. NaN
  // fails the `>= 1` check and so counts as 1.
  expect(slots.stats).toEqual({ active: Math.min(limit, 5), waiting: Math.max(5 - limit, 0), limit });
});

test('who waits is admitted in order, a moment after a slot came back once', async () => {
  const { slots, events, releases, ask } = slotsOf();
  for (const name of ['a', 'b', 'c']) ask(name);
  await settled();
  releases.a!();
  // The second call must do nothing. If it freed a slot too, 'c' would get in beside 'b'.
  releases.a!();
  await vi.advanceTimersByTimeAsync(99);
  expect(events).toEqual(['a']);
  await vi.advanceTimersByTimeAsync(1);
  expect(events).toEqual(['a', 'b']);
  expect(slots.stats).toMatchObject({ active: 1, waiting: 1 });
});

test('who gives up leaves the queue to the others', async () => {
  const { slots, events, releases, ask } = slotsOf();
  const leaving = new AbortController();
  ask('a');
  ask('b', leaving.signal);
  ask('c');
  leaving.abort('gone');
  // This signal has already aborted, so 'late' is refused without ever joining the queue; only 'c'
  // still waits.
  ask('late', leaving.signal);
  await settled();
  expect(events).toEqual(['a', 'b: gone', 'late: gone']);
  expect(slots.stats).toMatchObject({ active: 1, waiting: 1 });
  releases.a!();
  await vi.advanceTimersByTimeAsync(100);
  expect(events.at(-1)).toBe('c');
});

test('a slot that never comes back is taken back once', async () => {
  const onAbandoned = vi.fn<() => void>();
  const { slots, events, releases, ask } = slotsOf({ onAbandoned });
  ask('a');
  ask('b');
  await vi.advanceTimersByTimeAsync(5000);
  expect(events).toEqual(['a', 'b']);
  // The backstop freed this slot at 5000 ms, without the release delay, and 'b' holds it now.
  // Counting this late return would bring `active` down to 0.
  releases.a!();
  await vi.advanceTimersByTimeAsync(100);
  expect(onAbandoned).toHaveBeenCalledTimes(1);
  expect(slots.stats.active).toBe(1);
});

test('a changed allowance holds from the next free slot on', async () => {
  let allowance = 1;
  const { slots, events, releases, ask } = slotsOf({ limit: () => allowance });
  for (const name of ['a', 'b', 'c', 'd']) ask(name);
  allowance = 3;
  await settled();
  // Raising the allowance wakes nobody by itself; the queue is looked at only when a slot comes
  // free, and then it fills all three.
  expect(events).toEqual(['a']);
  releases.a!();
  await vi.advanceTimersByTimeAsync(100);
  expect(events).toEqual(['a', 'b', 'c', 'd']);
  allowance = 1;
  ask('e');
  releases.b!();
  await vi.advanceTimersByTimeAsync(100);
  // 'c' and 'd' keep their slots above the lowered limit. The return of 'b' takes `active` from 3
  // to 2, still not below 1, so 'e' waits.
  expect(slots.stats).toEqual({ active: 2, waiting: 1, limit: 1 });
});
