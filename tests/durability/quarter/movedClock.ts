import { syncBuiltinESMExports } from 'node:module';
import timers from 'node:timers';
import timersPromises from 'node:timers/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { dateBy } from '#tests/support/dateBy.ts';

const sleepFor = timersPromises.setTimeout;
const { setInterval: repeat } = globalThis;

/** Milliseconds that the computer was awake since the start. As with a real one, timers stand still while it sleeps. */
let awake = 0;
/** What the wall clock shows at `awake` 0. It jumps when the computer has slept. */
let origin = Date.now();

type Callback = (...args: unknown[]) => void;

const waiting = new Set<Alarm>();
let lastId = 0;

/** Stands in for Node's `Timeout`. */
class Alarm {
  at = 0;
  readonly #id = ++lastId;
  readonly #ring: () => void;
  readonly #ms: number;
  readonly #repeats: boolean;

  constructor(ring: () => void, ms: number | undefined, repeats: boolean) {
    this.#ring = ring;
    this.#ms = Math.max(Number(ms) || 0, 1);
    this.#repeats = repeats;
    this.refresh();
  }

  ring(): void {
    if (this.#repeats) this.at += this.#ms;
    else waiting.delete(this);
    this.#ring();
  }

  refresh(): this {
    this.at = awake + this.#ms;
    waiting.add(this);
    return this;
  }

  close(): this {
    waiting.delete(this);
    return this;
  }

  ref = (): this => this;
  unref = (): this => this;
  hasRef = (): boolean => true;
  [Symbol.toPrimitive] = (): number => this.#id;
  [Symbol.dispose] = (): void => void this.close();
}

const setAlarm =
  (repeats: boolean) =>
  (callback: Callback, ms?: number, ...args: unknown[]) =>
    new Alarm(() => callback(...args), ms, repeats);

function clearAlarm(alarm: unknown): void {
  if (alarm instanceof Alarm) alarm.close();
  else waiting.forEach((each) => Number(each) === Number(alarm) && each.close());
}

function sleep(ms?: number, value?: unknown, { signal }: { signal?: AbortSignal } = {}): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      alarm.close();
      reject(
        Object.assign(new Error('The operation was aborted', { cause: signal?.reason }), {
          name: 'AbortError',
          code: 'ABORT_ERR',
        }),
      );
    };
    const alarm = new Alarm(
      () => {
        signal?.removeEventListener('abort', stop);
        resolve(value);
      },
      ms,
      false,
    );
    if (signal?.aborted) stop();
    else signal?.addEventListener('abort', stop, { once: true });
  });
}

/** From now on this process lives in a time of its own, which stands still until it is moved. */
export function moveClock(now: number): void {
  origin = now;
  const setTimeout = Object.assign(setAlarm(false), { [promisify.custom]: sleep });
  const moved = {
    setTimeout,
    setInterval: setAlarm(true),
    clearTimeout: clearAlarm,
    clearInterval: clearAlarm,
  };
  Object.assign(globalThis, moved, { Date: dateBy(() => origin + awake) });
  Object.assign(timers, moved);
  Object.assign(timersPromises, { setTimeout: sleep });
  syncBuiltinESMExports();
}

/** From now on time also passes by itself, as fast as it truly does. */
export function letTimeFlow(): void {
  let last = performance.now();
  repeat(() => {
    const passed = Math.trunc(performance.now() - last);
    last += passed;
    goOn(awake + passed);
  }, 5);
}

/** The lid was closed, or the clock set: it shows another time, and no timer has come nearer. */
export function sleepUntil(time: number): void {
  origin = time - awake;
}

export interface Surroundings {
  /** Something is under way that takes real time, such as a call to another process. */
  isBusy: () => boolean;
  /** Work has begun and not ended. With nothing under way it waits for a timer. */
  isAtWork: () => boolean;
}

/** How far the clock may go on at once while work waits for a timer. */
const STEP_MS = 500;

/** How often something is found under way until the clock goes on by a millisecond: it may wait for a short timer. */
const LOOKS_PER_MS = 20;

/** Lets time pass as fast as the work in it allows: what takes real time holds the clock. */
export async function passTime(until: number, { isBusy, isAtWork }: Surroundings): Promise<void> {
  while (true) {
    await settle(isBusy);
    const now = origin + awake;
    if (now >= until) return;
    const next = Math.min(...[...waiting].map(({ at }) => origin + at), until);
    const isWorking = isAtWork();
    // Work that waits for no timer of ours, such as a thread's answer, gets a moment of real time.
    if (isWorking) await sleepFor(1);
    goOn(Math.min(next, isWorking ? now + STEP_MS : Infinity) - origin);
  }
}

function goOn(to: number): void {
  awake = Math.max(awake, to);
  for (const alarm of [...waiting].toSorted((one, other) => one.at - other.at)) {
    if (alarm.at <= awake && waiting.has(alarm)) alarm.ring();
  }
}

async function settle(isBusy: () => boolean): Promise<void> {
  let looks = 0;
  for (let quiet = 0; quiet < 4; quiet++) {
    await nextTurn();
    if (!isBusy()) continue;
    quiet = -1;
    await sleepFor(0);
    if (++looks % LOOKS_PER_MS === 0) goOn(awake + 1);
  }
}
