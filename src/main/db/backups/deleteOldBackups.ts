import { rmSync, statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { createLogger } from '#main/log/index.ts';
import { backupDayOf, listBackups } from './files.ts';
import { verifyBackup } from './verifyBackup.ts';

const log = createLogger('database-backup');

const NEWEST_KEPT = 3;
const DAYS_KEPT = 7;

/** Keeps the newest, and of each of the last days the last: several updates in an hour cost no yesterday. */
export function deleteOldBackups(dbPath: string, justMade: string): void {
  // By name, the one just made is not the newest when the clock was set back.
  const others = listBackups(dbPath).filter((backup) => backup !== justMade);
  const days = new Set([backupDayOf(justMade)]);
  for (const [index, backup] of others.entries()) {
    const day = backupDayOf(backup);
    const isLastOfItsDay = !days.has(day) && days.size < DAYS_KEPT;
    if (isLastOfItsDay) days.add(day);
    if (isLastOfItsDay || index < NEWEST_KEPT - 1) continue;
    deleteBackup(backup);
  }
}

/**
 * On a disk that is nearly full the oldest copies give way to the next one: all of them would soon be of last month.
 * The newest stays, and so do all where it is damaged or that would not be enough.
 */
export function makeRoomForBackup(dbPath: string, free = freeBytes(dirname(dbPath))): void {
  let missing = statSync(dbPath).size - free;
  const [newest, ...others] = listBackups(dbPath);
  if (missing <= 0 || !newest || !verifyBackup(newest)) return;
  const older = others.map((backup) => ({ backup, size: statSync(backup).size }));
  if (older.reduce((sum, { size }) => sum + size, 0) < missing) return;
  for (const { backup, size } of older.toReversed()) {
    if (missing <= 0) return;
    deleteBackup(backup);
    missing -= size;
  }
}

function freeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

function deleteBackup(backup: string): void {
  try {
    rmSync(backup);
  } catch (err) {
    log.warn({ err, backup }, 'An old database backup could not be deleted');
  }
}
