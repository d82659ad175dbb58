import { statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('database-backup');

/** SQLite takes such a file for a new database and finds nothing wrong with it; a single byte is nothing to it. */
export const isEmptyDatabase = (path: string): boolean => statSync(path).size <= 1;

/** Whether a database file is whole. */
export function verifyBackup(backupPath: string): boolean {
  try {
    if (isEmptyDatabase(backupPath)) throw new Error('The file is empty');
    const sqlite = new Database(backupPath, { readonly: true, fileMustExist: true });
    try {
      return sqlite.pragma('quick_check', { simple: true }) === 'ok';
    } finally {
      sqlite.close();
    }
  } catch (err) {
    log.warn({ err, backupPath }, 'Backup verification failed');
    return false;
  }
}
