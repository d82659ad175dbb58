import { rmSync } from 'node:fs';
import { createLogger } from '#main/log/index.ts';
import { backupDayOf, listBackups } from './files.ts';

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
    try {
      rmSync(backup);
    } catch (err) {
      log.warn({ err, backup }, 'An old database backup could not be deleted');
    }
  }
}
