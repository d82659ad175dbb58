import { renameSync, rmSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { makeRoomForBackup } from './deleteOldBackups.ts';
import { isPacked, listBackups, syncFile, unfinished } from './files.ts';
import { packBackup } from './packing.ts';
import { verifyBackup } from './verifyBackup.ts';

const log = createLogger('database-backup');

/** Copies a database that is in use, beside the work of the main process. Answers whether the copy is whole. */

const { dbPath, destination } = workerData as { dbPath: string; destination: string };
const copy = unfinished(destination);

// Yesterday's stays as it is: whatever happens to the new one, the next best can be used at once.
for (const backup of listBackups(dbPath).slice(1)) {
  if (isPacked(backup)) continue;
  try {
    await packBackup(backup);
  } catch (err) {
    log.warn({ err, backup }, 'An older backup stays unpacked');
  }
}

makeRoomForBackup(dbPath);

const sqlite = new Database(dbPath, { readonly: true, fileMustExist: true });
let isWhole = false;
try {
  sqlite.exec(`VACUUM INTO '${copy.replaceAll("'", "''")}'`);
  isWhole = verifyBackup(copy);
  if (isWhole) {
    syncFile(copy);
    renameSync(copy, destination);
  }
} finally {
  sqlite.close();
  if (!isWhole) rmSync(copy, { force: true });
}
parentPort?.postMessage(isWhole);
