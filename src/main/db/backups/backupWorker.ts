import { renameSync, rmSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { syncFile, unfinished } from './files.ts';
import { verifyBackup } from './verifyBackup.ts';

/** Copies a database that is in use, beside the work of the main process. Answers whether the copy is whole. */

const { dbPath, destination } = workerData as { dbPath: string; destination: string };
const copy = unfinished(destination);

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
