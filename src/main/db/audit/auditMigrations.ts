import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Database } from 'better-sqlite3';
import { timestamp } from '../timestamp.ts';

export const DEFAULT_MIGRATIONS_FOLDER = fileURLToPath(new URL('./migrations', import.meta.url));

/** Applies the files of a folder that the audit database does not know yet, in the order of their names. */
export function runAuditMigrations(sqlite: Database, folder: string): void {
  sqlite.exec(
    'CREATE TABLE IF NOT EXISTS audit.audit_migrations (tag TEXT PRIMARY KEY, applied_at TEXT NOT NULL)',
  );
  const applied = new Set(sqlite.prepare('SELECT tag FROM audit.audit_migrations').pluck().all());
  const files = readdirSync(folder).filter((name) => name.endsWith('.sql'));
  for (const file of files.sort()) {
    const tag = file.slice(0, -'.sql'.length);
    if (applied.has(tag)) continue;
    const sql = readFileSync(join(folder, file), 'utf8');
    assertAuditQualified(sql, file);
    sqlite
      .transaction(() => {
        sqlite.exec(sql);
        sqlite.prepare('INSERT INTO audit.audit_migrations VALUES (?, ?)').run(tag, timestamp());
      })
      .immediate();
  }
}

/** The beginning of a statement that changes the schema, up to the name of what it changes. */
const DDL_HEAD =
  /(?<=^|;)\s*(?:CREATE|ALTER|DROP)\s+(?:(?:TEMP|TEMPORARY|UNIQUE|VIRTUAL)\s+)?(?:TABLE|INDEX|TRIGGER|VIEW)\s+(?:IF\s+(?:NOT\s+)?EXISTS\s+)?([^\s(;]+)/gi;

/** Refuses a migration that would change the schema of the workspace database. */
export function assertAuditQualified(sql: string, fileName: string): void {
  const statements = sql.replaceAll(/--[^\n]*|\/\*[\s\S]*?\*\//g, ' ');
  const offenders = [...statements.matchAll(DDL_HEAD)]
    .filter(([, name = '']) => !name.toLowerCase().startsWith('audit.'))
    .map(([head]) => head.trim());
  if (offenders.length === 0) return;
  throw new Error(
    `Audit migration ${fileName} has DDL that does not name the "audit" schema: ${offenders.join('; ')}. Unqualified DDL would be created in the MAIN database. Prefix the object name with "audit." (the table in a trigger's ON clause stays unqualified).`,
  );
}
