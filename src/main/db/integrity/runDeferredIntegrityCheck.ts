import { dirname } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { isAuditAvailable, resolveAuditDbPath } from '../audit/auditDatabase.ts';
import { replaceDamagedAuditLog } from '../audit/openAuditLog.ts';
import { getSqlite, isDbAvailable } from '../connection/current.ts';
import { isDataNoticeRaised, raiseDataNotice, withdrawDataNotice } from './dataNotices.ts';

const log = createLogger('database');

const DAMAGED = 'database-damaged';
const BEYOND_REPAIR = 'database-beyond-repair';

let pending = false;

/** Each successful opening calls it. */
export function expectIntegrityCheck(): void {
  pending = true;
}

/**
 * Looks for damage in the file, at most once for each opening: "ok" or the first problem; null when
 * there was nothing to check or the check could not run. The audit log is checked along with it. The owner is told of damage
 * to either.
 */
export async function runDeferredIntegrityCheck(): Promise<string | null> {
  if (!pending || !isDbAvailable()) return null;
  pending = false;
  await checkAuditLog(getSqlite());
  if (!isDbAvailable()) return null;
  // What a quick look did not find, it does not find gone either.
  return checkForDamage(isDamageKnown());
}

/**
 * It reads the whole file, which takes seconds for a large one, so it runs in a thread and on a connection of its own. A
 * thorough one takes four times as long, and also finds what still has its form: an index that no longer fits its table, or
 * a text that is none any more.
 */
export async function checkForDamage(isThorough: boolean): Promise<string | null> {
  const sqlite = getSqlite();
  try {
    const problems = await findProblems(sqlite.name, isThorough);
    const [status = 'ok'] = problems;
    if (status !== 'ok') log.error(`[db] deferred quick_check failed: ${problems.join(', ')}`);
    if (!sqlite.open) return status;
    if (status === 'ok') withdrawDamage();
    else tellOfDamage();
    return status;
  } catch (err) {
    log.warn({ err }, '[db] deferred quick_check could not run (non-fatal):');
    return null;
  }
}

/** Once the file is found sound, or a sound one stands in its place: the next start would repair that again. */
export function withdrawDamage(): void {
  for (const trouble of [DAMAGED, BEYOND_REPAIR]) withdrawDataNotice(trouble);
}

function tellOfDamage(): void {
  if (isDataNoticeRaised(BEYOND_REPAIR)) return;
  raiseDataNotice({
    id: DAMAGED,
    title: 'A part of your data file is damaged',
    text: 'Lists and searches may miss things, and saving may fail. Quit Tavrin and start it again: it then tries to repair the file.',
  });
}

/** Whether a start has damage to repair that an earlier check has found. It is tried once, and again when there was no room. */
export const isRepairDue = (dbPath?: string): boolean => isDataNoticeRaised(DAMAGED, dbPath);

/** The owner has been told of damage that is still there. */
export const isDamageKnown = (): boolean => isRepairDue() || isDataNoticeRaised(BEYOND_REPAIR);

/** Said anew after each start that could not: the owner has started Tavrin again because he was told to. */
export function tellOfRoomForRepair(makeRoom: string): void {
  withdrawDataNotice(DAMAGED);
  raiseDataNotice({
    id: DAMAGED,
    title: 'The disk has no room to repair your data file',
    text: `A part of the file is damaged: lists and searches may miss things, and saving may fail. ${makeRoom}, then quit Tavrin and start it again.`,
  });
}

export function tellBeyondRepair(dbPath: string): void {
  withdrawDataNotice(DAMAGED);
  raiseDataNotice({
    id: BEYOND_REPAIR,
    title: 'A part of your data file cannot be read any more',
    text: `Tavrin works on, but lists and searches may miss things and saving may fail. Quit Tavrin, copy the folder ${dirname(dbPath)} to a safe place and get help with it.`,
  });
}

/** Damage that opening did not meet would make every action fail that must be recorded. */
async function checkAuditLog(sqlite: Database): Promise<void> {
  if (!isAuditAvailable()) return;
  try {
    const [status = 'ok'] = await findProblems(resolveAuditDbPath(sqlite.name), false);
    if (status !== 'ok' && sqlite.open) replaceDamagedAuditLog(sqlite, sqlite.name);
  } catch (err) {
    log.warn({ err }, 'The audit log could not be checked or replaced (non-fatal)');
  }
}

/** A drive that is away for a moment reads like a damaged file, so what was found has to be found again. */
async function findProblems(dbPath: string, isThorough: boolean): Promise<string[]> {
  const problems = await runCheck(dbPath, isThorough);
  return problems[0] === 'ok' ? problems : runCheck(dbPath, isThorough);
}

function runCheck(dbPath: string, isThorough: boolean): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const workerData = { dbPath, isThorough };
    const worker = new Worker(new URL('./checkWorker.ts', import.meta.url), { workerData });
    worker.unref();
    let result: string[] | undefined;
    worker.once('message', (rows: string[]) => (result = rows));
    worker.once('error', reject);
    // Only then is its connection closed, too.
    worker.once('exit', () => {
      if (result) resolve(result);
      else reject(new Error('The check ended without a result'));
    });
  });
}
