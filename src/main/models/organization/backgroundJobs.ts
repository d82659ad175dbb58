import { createLogger } from '#main/log/index.ts';

const log = createLogger('background-jobs');

const MINUTE = 60_000;
export const BACKGROUND_STARTUP_MS = MINUTE;
export const BACKGROUND_INTERVAL_MS = 15 * MINUTE;

export type WakeReason = 'startup' | 'interval';

interface BackgroundJob {
  run: (reason: WakeReason) => Promise<void>;
  running: boolean;
}

const jobs = new Set<BackgroundJob>();
let timers: NodeJS.Timeout[] = [];

/** Runs a job now and then, on the clock that all share, until the returned function is called. */
export function registerBackgroundJob(run: BackgroundJob['run']): () => void {
  const job: BackgroundJob = { run, running: false };
  jobs.add(job);
  if (timers.length === 0) {
    timers = [
      setTimeout(() => wakeAll('startup'), BACKGROUND_STARTUP_MS).unref(),
      setInterval(() => wakeAll('interval'), BACKGROUND_INTERVAL_MS).unref(),
    ];
  }
  return () => {
    jobs.delete(job);
    if (jobs.size > 0) return;
    for (const timer of timers) clearTimeout(timer);
    timers = [];
  };
}

/** A job that takes longer than the interval is not started twice. */
function wakeAll(reason: WakeReason): void {
  for (const job of jobs) {
    if (job.running) continue;
    job.running = true;
    job
      .run(reason)
      .catch((err: unknown) => log.warn({ err, reason }, 'Background job failed'))
      .finally(() => {
        job.running = false;
      });
  }
}
