import { Worker } from 'node:worker_threads';
import { createLogger } from '#main/log/index.ts';
import { getSqlite, isDbAvailable } from '../connection/current.ts';

const log = createLogger('database');

let pending = false;

/** Called by each successful opening. */
export function expectIntegrityCheck(): void {
  pending = true;
}

/**
 * Looks for damage in the file, at most once for each opening: "ok" or the first problem; null when
 * there was nothing to check or the check could not run. It reads the whole file, which takes seconds
 * for a large one, so it runs in a thread and on a connection of its own.
 */
export async function runDeferredIntegrityCheck(): Promise<string | null> {
  if (!pending || !isDbAvailable()) return null;
  pending = false;
  try {
    const problems = await quickCheck(getSqlite().name);
    const [status = 'ok'] = problems;
    if (status !== 'ok') log.error(`[db] deferred quick_check failed: ${problems.join(', ')}`);
    return status;
  } catch (err) {
    log.warn({ err }, '[db] deferred quick_check could not run (non-fatal):');
    return null;
  }
}

function quickCheck(dbPath: string): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./quickCheckWorker.ts', import.meta.url), { workerData: dbPath });
    worker.unref();
    let result: string[] | undefined;
    worker.once('message', (rows: string[]) => (result = rows));
    worker.once('error', reject);
    // Only then is its connection closed, too.
    worker.once('exit', () => {
      if (result) resolve(result);
      else reject(new Error('The check ended without a result'));
    });
  });
}
