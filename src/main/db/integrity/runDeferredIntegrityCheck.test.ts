/*
 * Damages real database files while they are closed, opens them again and looks at what the
 * deferred check returns and which notices the owner gets. The main file and the audit log are
 * treated apart: damage to the first is reported, while a damaged log is replaced. Each initDb
 * arms one check, so a test has to open the database again before it can check again.
 */
import { closeSync, openSync, truncateSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { auditTrail, verifyAuditChain } from '../audit/index.ts';
import { closeDb, getSqlite } from '../connection/current.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { initDb } from '../opening/initDb.ts';
import { markDataNoticeRead, unreadDataNotices } from './dataNotices.ts';
import { runDeferredIntegrityCheck } from './runDeferredIntegrityCheck.ts';

// Vitest runs this before the onTestFinished callback that deletes the folder, so the files are
// closed by then.
afterEach(closeDb);

const PAGE_SIZE = 4096;

/** Closes the database and overwrites a table's first page from `offset` on. */
function damage(schema: 'main' | 'audit', table: string, offset: number): void {
  const rootPage = getSqlite().prepare(`SELECT rootpage FROM ${schema}.sqlite_master WHERE name = ?`).pluck();
  // SQLite counts pages from 1: root page 5 with offset 8 gives 4 * 4096 + 8 = 16392.
  const position = (Number(rootPage.get(table)) - 1) * PAGE_SIZE + offset;
  const path = getSqlite()
    .prepare('SELECT file FROM pragma_database_list WHERE name = ?')
    .pluck()
    .get(schema);
  closeDb();
  const file = openSync(String(path), 'r+');
  // Stops at the end of the page, so the neighbouring table or index stays whole.
  writeSync(file, Buffer.alloc(PAGE_SIZE - offset, 7), 0, PAGE_SIZE - offset, position);
  closeSync(file);
}

// Offset 8 spares the header of a leaf page, so only its cell pointers and rows are lost. Offset 0
// also overwrites the page type, and 7 is not a valid one.
it.each([
  ['rows', 8, /page \d+/],
  ['a whole page', 0, /malformed/],
])('finds damage to %s that opening the database does not meet', async (_case, offset, status) => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  initDb(dbPath, { appVersion: '1.0' });
  getSqlite().exec(`CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('a'), ('b')`);
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  damage('main', 'notes', offset);
  initDb(dbPath, { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toMatch(status);

  const notices = unreadDataNotices();
  expect(notices).toMatchObject([{ title: 'A part of your data file is damaged' }]);
  markDataNoticeRead(notices[0]!.id);
  closeDb();
  initDb(dbPath, { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toMatch(status);
  // The notice is kept beside the database under a fixed id, so finding the same trouble again
  // does not make it unread.
  expect(unreadDataNotices()).toEqual([]);
});

it('replaces an audit log whose damage opening did not meet', async () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const record = () => auditTrail.auditStrict('default', { action: 'run.delete', outcome: 'success' });
  initDb(dbPath, { appVersion: '1.0' });
  record();
  damage('audit', 'audit_events', 0);
  initDb(dbPath, { appVersion: '1.0' });
  expect(record).toThrow('malformed');
  // This is the state of the main file; the audit log was checked and replaced before it.
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  record();
  expect(await verifyAuditChain(getSqlite(), 'default')).toEqual({ ok: true, checked: 2 });
  expect(unreadDataNotices()).toMatchObject([{ title: 'Your activity log was damaged' }]);
});

// Leaves an empty file, a part of SQLite's 100-byte header, or two whole pages.
it.each([0, 50, PAGE_SIZE * 2])('tells of an audit log that was cut off after %i bytes', async (length) => {
  const folder = temporaryFolder();
  const open = () => initDb(join(folder, 'workspace.db'), { appVersion: '1.0' });
  open();
  auditTrail.auditStrict('default', { action: 'run.delete', outcome: 'success' });
  closeDb();
  truncateSync(join(folder, 'workspace-audit.db'), length);
  open();
  await runDeferredIntegrityCheck();
  expect(unreadDataNotices()).toMatchObject([{ title: 'Your activity log was damaged' }]);
  // Nothing is recorded here after the cut, so for the empty file this one event was written while
  // opening or checking.
  expect(await verifyAuditChain(getSqlite(), 'default')).toEqual({ ok: true, checked: 1 });
});

it('checks once for each opening', async () => {
  initDb(join(temporaryFolder(), 'workspace.db'), { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  expect(await runDeferredIntegrityCheck()).toBeNull();
});
