import { existsSync } from 'node:fs';
import Database from 'better-sqlite3';
import { listBackups } from '../backups/files.ts';
import { isRepairDue } from '../integrity/runDeferredIntegrityCheck.ts';
import { readAppVersion } from './appVersion.ts';

/** Whether opening a database will copy, repair or replace all of it, during which this process answers nothing. */
export function isLongOpening(dbPath: string, appVersion: string): boolean {
  if (!existsSync(dbPath)) return listBackups(dbPath).length > 0;
  if (isRepairDue(dbPath)) return true;
  try {
    const sqlite = new Database(dbPath, { readonly: true });
    try {
      return readAppVersion(sqlite) !== appVersion;
    } finally {
      sqlite.close();
    }
  } catch {
    return true;
  }
}
