import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { isDamage } from '../errors.ts';

const sqlite = new Database(String(workerData), { readonly: true, fileMustExist: true });

/** "ok", or every problem that was found. */
function quickCheck(): unknown[] {
  try {
    return sqlite.prepare('PRAGMA quick_check').pluck().all();
  } catch (error) {
    // Some damage ends the check instead of standing in its result.
    if (error instanceof Error && isDamage(error)) return [error.message];
    throw error;
  }
}

try {
  parentPort?.postMessage(quickCheck());
} finally {
  sqlite.close();
}
