import { setTimeout as sleep } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { isDamage } from '../errors.ts';
import { ownTables, quoted, rowsWithBrokenText } from './brokenTexts.ts';

const { dbPath, isThorough } = workerData as { dbPath: string; isThorough: boolean };
const sqlite = new Database(dbPath, { readonly: true, fileMustExist: true });

/** "ok", or every problem that was found. */
async function check(): Promise<string[]> {
  try {
    const problems = problemsOf('quick_check');
    return isThorough && problems[0] === 'ok' ? await checkTables() : problems;
  } catch (error) {
    // Some damage ends the check instead of standing in its result.
    if (error instanceof Error && isDamage(error)) return [error.message];
    throw error;
  }
}

const problemsOf = (pragma: string): string[] => sqlite.prepare<[], string>(`PRAGMA ${pragma}`).pluck().all();

/** Whether each index still fits its table, and each text is one. It rests as long as it works: the owner is working too. */
async function checkTables(): Promise<string[]> {
  for (const table of ownTables(sqlite)) {
    const start = performance.now();
    const problems = problemsOf(`integrity_check(${quoted(table)})`);
    if (problems[0] !== 'ok') return problems;
    for (const row of rowsWithBrokenText(sqlite, table)) return [`damaged text in row ${row} of ${table}`];
    await sleep(performance.now() - start);
  }
  return ['ok'];
}

try {
  parentPort?.postMessage(await check());
} finally {
  sqlite.close();
}
