import { auditLog } from '#main/contracts/audit.ts';
import { provide } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { initAuditDb } from './auditDatabase.ts';
import { setAuditAppVersion } from './chain/recordAuditEvent.ts';
import { auditTiers } from './events/auditTiers.ts';
import type { Database } from 'better-sqlite3';

const log = createLogger('audit');

/** Makes the audit log ready for everybody. When that fails, its events are counted instead of written. */
export function openAuditLog({
  sqlite,
  dbPath,
  appVersion,
}: {
  sqlite: Database;
  dbPath: string;
  appVersion: string;
}): void {
  provide(auditLog, auditTiers);
  setAuditAppVersion(appVersion);
  const { path, restoredTriggers } = initAuditDb(sqlite, dbPath);
  if (restoredTriggers.length > 0) {
    log.warn(
      { path, restoredTriggers },
      'The audit log had lost its protection against changes; it is restored',
    );
  }
}
