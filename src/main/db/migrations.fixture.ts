import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** A folder that goes away with the test. */
export function temporaryFolder(name = ''): string {
  const folder = mkdtempSync(join(tmpdir(), `tavrin-db-${name}-`));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Writes a migrations folder: the SQL of each migration by its `when`, in the order of the journal. */
export function writeMigrations(folder: string, migrations: [when: number, sql: string][]): string {
  mkdirSync(join(folder, 'meta'), { recursive: true });
  const entries = migrations.map(([when]) => ({ when, tag: `m${when}` }));
  writeFileSync(join(folder, 'meta', '_journal.json'), JSON.stringify({ entries }));
  for (const [when, sql] of migrations) writeFileSync(join(folder, `m${when}.sql`), sql);
  return folder;
}
