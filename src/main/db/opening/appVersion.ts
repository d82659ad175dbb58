import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('database');

/** The version of the application that last opened the database, as far as it is known. */
export function readAppVersion(sqlite: Database): string | null {
  const table = sqlite.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'app_meta'`).get();
  if (!table) return null;
  const stored = sqlite.prepare(`SELECT value FROM app_meta WHERE key = 'app_version'`).pluck().get();
  return typeof stored === 'string' ? stored : null;
}

/** Notes that this version has opened the database. An empty version is one that is not known. */
export function stampAppVersion(sqlite: Database, version: string): void {
  if (version === '') return;
  try {
    sqlite.exec('CREATE TABLE IF NOT EXISTS app_meta (key TEXT NOT NULL UNIQUE, value TEXT NOT NULL)');
    sqlite
      .prepare(
        `INSERT INTO app_meta (key, value) VALUES ('app_version', ?)
         ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
      )
      .run(version);
  } catch (err) {
    log.warn({ err, version }, 'Failed to stamp app version');
  }
}
