import { closeSync, existsSync, fsyncSync, openSync } from 'node:fs';
import { getSqlite, isDbAvailable } from './current.ts';

/**
 * Brings all that was committed so far onto the disk itself, in the audit log as well. A commit only reaches the
 * system, which writes it within some seconds. That is two hundred times as quick and enough when the program ends, but
 * after a power cut nobody would know of an act that has left meanwhile. So whatever can't be called back waits for this.
 */
export function flushToDisk(): void {
  if (!isDbAvailable()) return;
  const files = getSqlite().pragma('database_list') as { file: string }[];
  for (const { file } of files) {
    const log = `${file}-wal`;
    if (!file || !existsSync(log)) continue;
    // SQLite's locks lie on its other files: closing one of those here would lose them.
    const handle = openSync(log, 'r+');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  }
}
