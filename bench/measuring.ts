import { setTimeout as wait } from 'node:timers/promises';

export interface Figure {
  name: string;
  value: number;
  unit: string;
  limit?: number;
}

/** Milliseconds that this thread has computed. Waiting for a core of a busy machine is not its doing. */
export function computed(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

/** The one in the middle: a single slow round says nothing of the work. */
export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[values.length >> 1] ?? Number.NaN;

/** Milliseconds that some work usually takes. */
export async function medianTime(work: (round: number) => unknown, rounds = 9): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work(round);
    times.push(performance.now() - start);
  }
  return median(times);
}

/** What some work takes, at once or usually. */
export const timed = async (
  name: string,
  limit: number | undefined,
  work: (round: number) => unknown,
  rounds = 1,
): Promise<Figure> => ({ name, value: await medianTime(work, rounds), unit: 'ms', limit });

/** How long some work takes, and the longest that it holds up this thread. */
export async function measureBlocks(
  name: string,
  work: () => Promise<unknown>,
  limit: number | undefined,
): Promise<Figure[]> {
  let longest = 0;
  let last = computed();
  const timer = setInterval(() => {
    const now = computed();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1);
  const start = performance.now();
  await work();
  const duration = performance.now() - start;
  await wait(5);
  clearInterval(timer);
  return [
    { name, value: duration, unit: 'ms' },
    { name: `${name}: longest block`, value: longest, unit: 'ms', limit },
  ];
}
