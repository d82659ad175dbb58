import { existsSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { createLogger } from '#main/log/index.ts';
import { getSqlite, isDbAvailable } from '../connection/current.ts';
import { raiseDataNotice, withdrawDataNotice } from '../integrity/dataNotices.ts';
import { checkForDamage, isDamageKnown } from '../integrity/runDeferredIntegrityCheck.ts';
import { deleteOldBackups } from './deleteOldBackups.ts';
import { backupPathFor, backupTimeOf, listBackups, listUnfinishedBackups, openTimestamp } from './files.ts';

const log = createLogger('database-backup');

const HOUR_MS = 3_600_000;
/** Less than a day, so that an owner who starts a little earlier each morning misses none. */
const DUE_AFTER_MS = 20 * HOUR_MS;

/** A copy a day while Tavrin runs, so that there is always yesterday's. Returns what ends it. */
export function keepDailyBackups(): () => void {
  const look = () =>
    void backUpOrTell().catch((err: unknown) => log.error({ err }, 'Could not look for a daily copy'));
  look();
  const timer = setInterval(look, HOUR_MS).unref();
  return () => clearInterval(timer);
}

const NO_COPY = 'no-safety-copy';
const TELL_AFTER_MS = 48 * HOUR_MS;

/** An owner who hears only after the damage that his copies ended weeks ago has lost those weeks. */
export async function backUpOrTell(now = Date.now()): Promise<void> {
  try {
    await backUpIfDue(now);
    // An update may have made the one of today.
    if (isDbAvailable()) withdrawDataNotice(NO_COPY);
  } catch (err) {
    log.error({ err }, 'No daily copy was made');
    // Of that the owner knows, and what he can do is another thing.
    if (!isDbAvailable() || isDamageKnown()) return;
    const { name: dbPath } = getSqlite();
    const [newest] = listBackups(dbPath, now);
    const since = newest === undefined ? statSync(dbPath).birthtime : backupTimeOf(newest);
    if (now - since.getTime() < TELL_AFTER_MS) return;
    const day = since.toLocaleDateString('en-US', { dateStyle: 'long' });
    raiseDataNotice({
      id: NO_COPY,
      title: newest ? `Your data has had no safety copy since ${day}` : 'Your data has no safety copy yet',
      text: `Tavrin goes on trying. Check that the disk with the folder ${dirname(dbPath)} is not full and that you may change the files there.`,
    });
  }
}

/** The new copy; null when there is one of today. Fails when none could be made. */
export async function backUpIfDue(now = Date.now()): Promise<string | null> {
  if (!isDbAvailable()) return null;
  const { name: dbPath } = getSqlite();
  const [newest, ...older] = listBackups(dbPath, now);
  const age = newest === undefined ? Infinity : now - backupTimeOf(newest).getTime();
  // Where all copies are of a later time, the clock was set back.
  // The first one is made before the owner has set anything up.
  if (age >= 0 && age < (older.length > 0 ? DUE_AFTER_MS : HOUR_MS / 2)) return null;
  // A copy gets new indexes, and they are what tells of rows that have gone without a trace.
  const status = isDamageKnown() ? 'known' : await checkForDamage(true);
  if (!isDbAvailable()) return null;
  if (status !== null && status !== 'ok') throw new Error(`The database is damaged: ${status}`);
  for (const leftover of listUnfinishedBackups(dbPath)) rmSync(leftover);
  const destination = backupPathFor(dbPath, openTimestamp(now));
  const isWhole = await copyInThread(dbPath, destination);
  if (!isWhole || !existsSync(destination)) throw new Error('The daily copy is not whole and was not kept');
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
