import { existsSync, rmSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { createLogger } from '#main/log/index.ts';
import { getSqlite, isDbAvailable } from '../connection/current.ts';
import { deleteOldBackups } from './deleteOldBackups.ts';
import { backupPathFor, backupTimeOf, listBackups, listUnfinishedBackups, openTimestamp } from './files.ts';

const log = createLogger('database-backup');

const HOUR_MS = 3_600_000;
/** Less than a day, so that an owner who starts a little earlier each morning misses none. */
const DUE_AFTER_MS = 20 * HOUR_MS;

/** A copy a day while Tavrin runs, so that there is always yesterday's. Returns what ends it. */
export function keepDailyBackups(): () => void {
  const look = () => void backUpIfDue().catch((err: unknown) => log.error({ err }, 'No daily copy was made'));
  look();
  const timer = setInterval(look, HOUR_MS).unref();
  return () => clearInterval(timer);
}

/** The new copy; null when there is one of today, or when none could be made. */
export async function backUpIfDue(now = Date.now()): Promise<string | null> {
  if (!isDbAvailable()) return null;
  const { name: dbPath } = getSqlite();
  const [newest, ...older] = listBackups(dbPath, now);
  const age = newest === undefined ? Infinity : now - backupTimeOf(newest).getTime();
  // Where all copies are of a later time, the clock was set back.
  // The first one is made before the owner has set anything up.
  if (age >= 0 && age < (older.length > 0 ? DUE_AFTER_MS : HOUR_MS / 2)) return null;
  for (const leftover of listUnfinishedBackups(dbPath)) rmSync(leftover);
  const destination = backupPathFor(dbPath, openTimestamp(now));
  const isWhole = await copyInThread(dbPath, destination);
  if (!isWhole || !existsSync(destination)) {
    log.error({ destination }, 'The daily copy is not whole and was not kept');
    return null;
  }
  log.info({ destination }, 'Made the daily copy of the database');
  deleteOldBackups(dbPath, destination);
  return destination;
}

function copyInThread(dbPath: string, destination: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const workerData = { dbPath, destination };
    const worker = new Worker(new URL('./backupWorker.ts', import.meta.url), { workerData });
    worker.unref();
    let isWhole = false;
    worker.once('message', (answer: boolean) => (isWhole = answer));
    worker.once('error', reject);
    worker.once('exit', () => resolve(isWhole));
  });
}
