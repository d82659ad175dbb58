/*
 * Builds a database file as an earlier version would have left it, opens it with today's code and
 * checks that its contents survive. `writeInto` stores one row in each table of `written` and
 * returns what today's schema makes of the same rows, which is what the updated file has to give
 * back. `openWorkspaceDatabase` then makes the file the current one, so the checks read it through
 * `getDb()` and `getSqlite()`.
 */
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { getTableName } from 'drizzle-orm';
import { afterEach, expect, it } from 'vitest';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { listBackups } from '../backups/files.ts';
import { verifyBackup } from '../backups/verifyBackup.ts';
import { closeDb, getDb, getSqlite } from '../connection/current.ts';
import { openDatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { unreadDataNotices } from '../integrity/dataNotices.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { applyMigrations, MIGRATIONS_FOLDER, readMigrations } from '../migrator.ts';
import {
  chatMessages,
  chatSessions,
  playbooks,
  projects,
  todos,
  workspaceSettings,
} from '../tables/index.ts';
import { stampAppVersion } from './appVersion.ts';
import { openWorkspaceDatabase } from './openWorkspaceDatabase.ts';

afterEach(closeDb);

const shipped = readMigrations(MIGRATIONS_FOLDER);
const now = '2026-01-01T00:00:00.000Z';
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };

/**
 * Parents come first: the project 'w' before the rows that name it as their workspace, the session
 * 'chat' before its message. `writeInto` reads a single row back from each table, so a table can
 * stand here only once.
 */
const written = [
  [projects, { ...row, id: 'w', name: 'Workshop' }],
  [chatSessions, { ...row, id: 'chat', title: 'Prices' }],
  [chatMessages, { ...row, id: 'message', sessionId: 'chat', role: 'user', content: 'Hello' }],
  [playbooks, { ...row, id: 'playbook', name: 'Chase late invoices' }],
  [todos, { ...row, id: 'todo', title: 'Call the bank' }],
  [workspaceSettings, { ...row, key: 'default_model', value: 'small' }],
] as const;

/** What the migrations make, word for word. */
const schemaOf = (sqlite: Database) =>
  sqlite
    .prepare(`SELECT type, name, sql FROM sqlite_master WHERE tbl_name <> 'app_meta' ORDER BY type, name`)
    .all();

/** Writes the rows with the columns that the earlier version has, and answers them as today's version reads them. */
function writeInto(earlier: Database) {
  const today = createTestDatabase();
  return written.map(([table, values]) => {
    today.db.insert(table).values(values).run();
    const name = getTableName(table);
    const columns = earlier.prepare(`SELECT name FROM pragma_table_info(?)`).pluck().all(name);
    const list = columns.map((column) => `"${String(column)}"`).join();
    // Today's schema has filled in what `values` leaves out. `raw()` gives the row as an array in
    // the order of `list`, which is how the placeholders below are bound.
    const stored = today.sqlite.prepare(`SELECT ${list} FROM ${name}`).raw().get();
    earlier.prepare(`INSERT INTO ${name} (${list}) VALUES (${columns.map(() => '?').join()})`).run(stored);
    return today.db.select().from(table).all();
  });
}

it.each([
  ['the first version', 1],
  ['the version before', shipped.length - 1],
])('brings a database of %s up to date with everything in it', (_version, applied) => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const earlier = openDatabaseConnection(dbPath);
  // With 1, only the first migration is applied; with `shipped.length - 1`, all but the last.
  applyMigrations(earlier.sqlite, shipped.slice(0, applied));
  stampAppVersion(earlier.sqlite, '0.0.1');
  const rows = writeInto(earlier.sqlite);
  earlier.sqlite.close();

  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  expect(unreadDataNotices()).toEqual([]);
  written.forEach(([table], index) => {
    // Rows beyond the written ones are allowed. Columns added since must hold what a new database
    // puts there.
    expect(getDb().select().from(table).all()).toEqual(expect.arrayContaining(rows[index] ?? []));
  });
  const found = getSqlite().prepare(`SELECT id FROM fts_playbooks WHERE fts_playbooks MATCH 'invoices'`);
  expect(found.pluck().all()).toEqual(['playbook']);
  expect(schemaOf(getSqlite())).toEqual(schemaOf(createTestDatabase().sqlite));
  expect(getSqlite().pragma('foreign_key_check')).toEqual([]);
  // One backup exactly, and one that passes: a second entry fails this as well as a `false`.
  expect(listBackups(dbPath).map(verifyBackup)).toEqual([true]);
});
