import { existsSync, renameSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { companionsOf, listQuarantined, openTimestamp, quarantinedName } from '../backups/files.ts';
import { verifyBackup } from '../backups/verifyBackup.ts';
import { isDamage } from '../errors.ts';
import { raiseDataNotice, withdrawDataNotice } from '../integrity/dataNotices.ts';
import { detachAuditDb, initAuditDb, resolveAuditDbPath } from './auditDatabase.ts';
import { recordAuditEvent, setAuditAppVersion } from './chain/recordAuditEvent.ts';

const log = createLogger('audit');

const UNAVAILABLE = 'audit-unavailable';

/**
 * Makes the audit log ready for everybody; a damaged one is replaced. When that fails, the owner is told and its
 * events are counted instead of written.
 */
export function openAuditLog({
  sqlite,
  dbPath,
  appVersion,
}: {
  sqlite: Database;
  dbPath: string;
  appVersion: string;
}): void {
  setAuditAppVersion(appVersion);
  // SQLite would take a file that has lost all its content for a new one.
  const isEmptied = statSync(resolveAuditDbPath(dbPath), { throwIfNoEntry: false })?.size === 0;
  if (isEmptied) return replaceDamagedAuditLog(sqlite, dbPath);
  try {
    open(sqlite, dbPath);
  } catch (error) {
    // The damage may as well be the workspace database's.
    if (isDamage(error) && !verifyBackup(resolveAuditDbPath(dbPath)))
      return replaceDamagedAuditLog(sqlite, dbPath);
    tellUnavailable(dbPath);
    throw error;
  }
}

/** Sets the file aside and begins a new one. Unlike copies of the workspace database, none is ever deleted. */
export function replaceDamagedAuditLog(sqlite: Database, dbPath: string): void {
  const path = resolveAuditDbPath(dbPath);
  const setAsideAt = openTimestamp(Date.now());
  log.error({ path }, 'The audit log is damaged; it is set aside and a new one begun');
  try {
    detachAuditDb(sqlite);
    // The file itself last: until it is gone, the next start finds the damage again.
    for (const file of [...companionsOf(path), path].filter(existsSync)) {
      renameSync(file, quarantinedName(file, setAsideAt));
    }
    open(sqlite, dbPath);
  } catch (error) {
    tellUnavailable(dbPath);
    throw error;
  }
}

function open(sqlite: Database, dbPath: string): void {
  const { path, restoredTriggers } = initAuditDb(sqlite, dbPath);
  if (restoredTriggers.length > 0) {
    log.warn(
      { path, restoredTriggers },
      'The audit log had lost its protection against changes; it is restored',
    );
  }
  // Judged by what is on the disk, so that a stop right after the file was set aside hides nothing.
  const setAsideAt = listQuarantined(path).at(-1);
  if (setAsideAt && !sqlite.prepare('SELECT 1 FROM audit.audit_events LIMIT 1').get()) {
    recordGap(sqlite, quarantinedName(path, setAsideAt));
  }
  withdrawDataNotice(UNAVAILABLE);
}

/** Each workspace has a chain of its own, and each must say why it begins here. */
function recordGap(sqlite: Database, keptAt: string): void {
  const damagedFile = basename(keptAt);
  raiseDataNotice({
    id: damagedFile,
    title: 'Your activity log was damaged',
    text: `Tavrin has begun a new one, which notes the gap. Earlier entries no longer show; your other data is not affected. The damaged file is kept at ${keptAt}.`,
  });
  const projectIds = sqlite.prepare<[], string>('SELECT id FROM main.projects').pluck().all();
  sqlite
    .transaction(() => {
      for (const workspaceId of new Set([DEFAULT_WORKSPACE_ID, ...projectIds])) {
        recordAuditEvent(sqlite, workspaceId, {
          actorType: 'system',
          actorId: 'system:integrity',
          action: 'data.integrity',
          outcome: 'failure',
          reason:
            'The audit log was damaged and has been set aside. Events before this one are missing here.',
          objectName: 'Activity log',
          details: { damagedFile },
        });
      }
    })
    .immediate();
}

function tellUnavailable(dbPath: string): void {
  raiseDataNotice({
    id: UNAVAILABLE,
    title: 'Your activity log cannot be opened',
    text: `Tavrin works on, but nothing is recorded for now. Check that the disk is not full and that you may change the files in ${dirname(dbPath)}, then start Tavrin again.`,
  });
}
