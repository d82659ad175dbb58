import type { Database } from 'better-sqlite3';

const abort = `BEGIN SELECT RAISE(ABORT, 'Events of the audit log can be neither changed nor deleted'); END`;

/** A replacing insert deletes the event in its way without any trigger for deletions, hence the third. */
const TRIGGERS = {
  audit_events_no_update: `BEFORE UPDATE ON audit_events ${abort}`,
  audit_events_no_delete: `BEFORE DELETE ON audit_events ${abort}`,
  audit_events_no_replace: `BEFORE INSERT ON audit_events
    WHEN EXISTS (SELECT 1 FROM audit_events WHERE workspace_id = NEW.workspace_id AND seq = NEW.seq) ${abort}`,
};

export const AUDIT_TRIGGER_NAMES = Object.keys(TRIGGERS);

/** Creates the protection triggers that are missing and returns their names. */
export function ensureAuditTriggers(sqlite: Database): string[] {
  const present = new Set(
    sqlite.prepare(`SELECT name FROM audit.sqlite_master WHERE type = 'trigger'`).pluck().all(),
  );
  const missing = Object.entries(TRIGGERS).filter(([name]) => !present.has(name));
  for (const [name, definition] of missing) sqlite.exec(`CREATE TRIGGER audit.${name} ${definition}`);
  return missing.map(([name]) => name);
}

/**
 * Runs an operation that may delete events. All of it happens in one transaction, or in a part of the
 * caller's that is undone as a whole, so the log is never left unprotected.
 */
export function withAuditTriggersDropped<Result>(sqlite: Database, operation: () => Result): Result {
  return sqlite
    .transaction(() => {
      for (const name of AUDIT_TRIGGER_NAMES) sqlite.exec(`DROP TRIGGER IF EXISTS audit.${name}`);
      const result = operation();
      if (result instanceof Promise) {
        // It will fail by itself once the triggers are back; this error says why.
        result.catch(() => {});
        throw new Error(
          'withAuditTriggersDropped requires a synchronous function — an async callback would run outside the transaction that protects it.',
        );
      }
      ensureAuditTriggers(sqlite);
      return result;
    })
    .immediate();
}
