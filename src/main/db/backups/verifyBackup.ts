import { statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('database-backup');

/** Whether a database file is whole. */
export function verifyBackup(backupPath: string): boolean {
  try {
    // SQLite takes an empty file for an empty database and finds nothing wrong with it.
    if (statSync(backupPath).size === 0) throw new Error('The file is empty');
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
