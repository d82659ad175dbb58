/** Loaded into the main process by a measurement: notes each longer time that its loop was held up. */
import { appendFileSync } from 'node:fs';
import { isMainThread } from 'node:worker_threads';
import { computed } from './measuring.ts';

const NOTED_MS = 10;

const file = process.env.TAVRIN_BENCH_BLOCKS;
if (file && isMainThread && process.argv[1]?.includes('dist/main')) {
  let last = computed();
  setInterval(() => {
    const now = computed();
    if (now - last > NOTED_MS) appendFileSync(file, `${now - last}\n`);
    last = computed();
  }, 1).unref();
}
