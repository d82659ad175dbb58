/**
 * The process in which statements run. It answers one job after the other until it is killed, and loads only what they
 * need.
 */
import { once } from 'node:events';
import { flushCompileCache } from 'node:module';
import { Worker } from 'node:worker_threads';
import { MAX_ANSWER_CHARS, MAX_IDLE_BYTES } from '../limits.ts';
import type { DatasetJob } from './datasetJobs.ts';
import type { SqliteJob } from './querySqlite.ts';

export type EngineJob = DatasetJob | SqliteJob;

/** `isReady`: for another job. */
export type EngineAnswer = { error: string } | { json: string; isReady: boolean };

async function perform(job: EngineJob): Promise<unknown> {
  if (job.kind === 'sqlite') return (await import('./querySqlite.ts')).querySqlite(job);
  return (await import('./datasetJobs.ts')).performDatasetJob(job);
}

async function answer(job: EngineJob): Promise<EngineAnswer> {
  try {
    const json = JSON.stringify(await perform(job));
    if (json.length > MAX_ANSWER_CHARS) {
      throw new Error('The result is too large. Ask for fewer rows, fewer columns or shorter values.');
    }
    return { json, isReady: process.memoryUsage.rss() < MAX_IDLE_BYTES };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

const watchdog = new Worker(new URL('./watchdog.ts', import.meta.url));
const isWatched = once(watchdog, 'online');
process.on('message', (job) => {
  void isWatched
    .then(() => answer(job as EngineJob))
    .then((answered) => process.send?.(answered))
    // It will be killed, and never come to do so at its end.
    .then(flushCompileCache);
});
