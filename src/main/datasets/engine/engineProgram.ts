/** The process in which statements run. It answers one job and is then killed; it loads only what that job needs. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { MAX_ANSWER_CHARS } from '../limits.ts';
import type { DatasetJob } from './datasetJobs.ts';
import type { SqliteJob } from './querySqlite.ts';

export type EngineJob = DatasetJob | SqliteJob;

async function perform(job: EngineJob): Promise<unknown> {
  if (job.kind === 'sqlite') return (await import('./querySqlite.ts')).querySqlite(job);
  return (await import('./datasetJobs.ts')).performDatasetJob(job);
}

const watchdog = new Worker(new URL('./watchdog.ts', import.meta.url));
const [[job]] = await Promise.all([once(process, 'message'), once(watchdog, 'online')]);
try {
  const json = JSON.stringify(await perform(job as EngineJob));
  if (json.length > MAX_ANSWER_CHARS) {
    throw new Error('The result is too large. Ask for fewer rows, fewer columns or shorter values.');
  }
  process.send?.({ json });
} catch (error) {
  process.send?.({ error: error instanceof Error ? error.message : String(error) });
}
