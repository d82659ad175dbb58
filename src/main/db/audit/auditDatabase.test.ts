/*
 * Tests the audit log as a second database attached to the workspace connection: reopening,
 * damage, a file that cannot be opened, snapshots, migrations and the check on their DDL. All
 * tests but the last work on files in a temporary folder and open them through openAt. The
 * connection is shared state, so it is closed after each test. Where seq 2 is expected, another
 * event has already taken seq 1.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { auditTrail } from './events/auditTrail.ts';
import { closeDb, getSqlite } from '../connection/current.ts';
import { markDataNoticeRead, unreadDataNotices } from '../integrity/dataNotices.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { initDb } from '../opening/initDb.ts';
import { upsertSetting } from '../settings/workspaceSettings.ts';
import { unrecordedComplianceCount, unrecordedOperationalCount } from '../unrecordedEvents.ts';
import { initAuditDb, isAuditAvailable, withDatabaseSnapshot } from './auditDatabase.ts';
import { assertAuditQualified } from './auditMigrations.ts';
import { AUDIT_TRIGGER_NAMES } from './chain/triggers.ts';
import { verifyAuditChain } from './chain/verifyAuditChain.ts';

afterEach(() => closeDb());

const deletion = { action: 'run.delete', outcome: 'success' } as const;

/**
 * Closes first, so that a second call with the same path really opens the files anew. The version
 * is the one that the events must carry.
 */
function openAt(dbPath: string): void {
  closeDb();
  initDb(dbPath, { appVersion: '1.2.3' });
}

it('opens with the workspace database, each time anew, and restores its protection', () => {
  // The apostrophe would end a quoted SQL string, so this folder shows that ATTACH gets the path
  // as a bound value.
  const dbPath = join(temporaryFolder(`it's`), 'workspace.db');
  openAt(dbPath);
  upsertSetting('default', 'policy', 'x');
  closeDb();
  expect(isAuditAvailable()).toBe(false);

  openAt(dbPath);
  // The setting changed before the log was closed holds seq 1, so 2 shows that the numbering goes
  // on after reopening.
  expect(auditTrail.auditStrict('default', deletion)).toMatchObject({ seq: 2 });
  expect(getSqlite().prepare('SELECT action, app_version FROM audit.audit_events').all()).toEqual([
    { action: 'setting.change', app_version: '1.2.3' },
    { action: 'run.delete', app_version: '1.2.3' },
  ]);
  for (const name of AUDIT_TRIGGER_NAMES) getSqlite().exec(`DROP TRIGGER audit.${name}`);
  // The log is still attached, so this call only migrates and puts the triggers back. It names all
  // of them; the next call finds them in place and names none.
  expect(initAuditDb(getSqlite(), dbPath).restoredTriggers).toEqual(AUDIT_TRIGGER_NAMES);
  expect(initAuditDb(getSqlite(), dbPath).restoredTriggers).toEqual([]);
});

it('keeps every damaged file, begins a log that records the gap, and tells the owner once', () => {
  const folder = temporaryFolder();
  const dbPath = join(folder, 'workspace.db');
  // Five different texts of 13,000 characters each, so that the kept files can be told apart by
  // their content.
  const damaged = ['a', 'b', 'c', 'd', 'e'].map((letter) => `no database ${letter}`.repeat(1000));
  for (const content of damaged) {
    closeDb();
    writeFileSync(join(folder, 'workspace-audit.db'), content);
    openAt(dbPath);
    // The second opening must accept the new log as it is: another file set aside would show in
    // the list of kept files, another notice in the unread ones.
    openAt(dbPath);
    // The new log begins with the data.integrity event as seq 1, so the deletion gets 2 in every
    // round.
    expect(auditTrail.auditStrict('default', deletion)).toMatchObject({ seq: 2 });
    const notices = unreadDataNotices();
    expect(notices).toMatchObject([{ title: 'Your activity log was damaged' }]);
    // Marked as read so that the next round again finds exactly one unread notice.
    markDataNoticeRead(notices[0]!.id);
  }
  const kept = readdirSync(folder).filter((name) => name.startsWith('workspace-audit.db.corrupt-'));
  // Comparing with the unsorted list also checks that the file names sort in the order in which
  // the damage happened.
  expect(kept.toSorted().map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(damaged);
  // Only the newest log is attached, and its first event names the last file set aside, the one
  // with the letter e.
  expect(getSqlite().prepare('SELECT action, details FROM audit.audit_events WHERE seq = 1').all()).toEqual([
    { action: 'data.integrity', details: JSON.stringify({ damagedFile: kept.toSorted().at(-1) }) },
  ]);
  openAt(dbPath);
  expect(unreadDataNotices()).toEqual([]);
});

it('leaves the workspace working when the audit log cannot be opened, and counts what is not recorded', () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  // A folder in the place of the log makes it impossible to open. join resolves the ".." in the
  // text of the path, so the folder lands beside workspace.db.
  mkdirSync(join(dbPath, '../workspace-audit.db'));
  openAt(dbPath);
  expect(unreadDataNotices()).toMatchObject([{ title: 'Your activity log cannot be opened' }]);
  // Only the growth is compared further down, so the test does not depend on the counters starting
  // at zero.
  const before = [unrecordedComplianceCount(), unrecordedOperationalCount()];
  // Runs in an open transaction because recording joins the caller's: the missing log must not
  // make the caller's own writes fail.
  getSqlite()
    .transaction(() => {
      for (let i = 0; i < 3; i++) expect(auditTrail.auditStrict('default', deletion)).toBeNull();
      for (const value of ['x', 'y']) upsertSetting('default', 'policy', value);
    })
    .immediate();
  const counted = [unrecordedComplianceCount(), unrecordedOperationalCount()];
  // Three strict events count as compliance and two setting changes as operational, in the order
  // of the two counters.
  expect(counted.map((count, tier) => count - (before[tier] ?? 0))).toEqual([3, 2]);
});

it('shows a snapshot that later writes do not change', async () => {
  openAt(join(temporaryFolder(), 'workspace.db'));
  auditTrail.auditStrict('default', deletion);
  // The callback writes a second event and a setting while the snapshot is open. The snapshot must
  // still show no setting and a chain of one event.
  const checked = await withDatabaseSnapshot(async (sqlite) => {
    auditTrail.auditStrict('default', deletion);
    upsertSetting('default', 'policy', 'x');
    expect(sqlite.prepare('SELECT count(*) FROM workspace_settings').pluck().get()).toBe(0);
    return verifyAuditChain(sqlite, 'default');
  });
  expect(checked).toEqual({ ok: true, checked: 1 });
});

it('applies a migration of the audit log completely or not at all', () => {
  const folder = temporaryFolder();
  openAt(join(folder, 'workspace.db'));
  // Writes the file at once but returns the step that applies it, so that toThrow can make the
  // call itself. openAt has already applied the default migrations, so the folder holds only the
  // additional ones.
  const migrate = (name: string, sql: string) => {
    writeFileSync(join(folder, name), sql);
    return () => initAuditDb(getSqlite(), join(folder, 'workspace.db'), { migrationsFolder: folder });
  };
  migrate('0002_b.sql', 'CREATE TABLE audit.second (a)')();
  // The first statement succeeds and the second fails, so the table `third` exists for a moment
  // and has to be rolled back.
  expect(migrate('0003_c.sql', 'CREATE TABLE audit.third (a); INSERT INTO missing VALUES (1)')).toThrow(
    'missing',
  );
  expect(isAuditAvailable()).toBe(false);
  // Creates `third` without IF NOT EXISTS, which would fail if the table had survived the failed
  // attempt.
  migrate('0003_c.sql', 'CREATE TABLE audit.third (a)')();
  expect(isAuditAvailable()).toBe(true);
  expect(existsSync(join(folder, 'workspace-audit.db'))).toBe(true);
});

// Undefined stands for SQL that passes; a text must occur in the error. DDL within comments does
// not count, nor does the bare table after a trigger's ON. In the fourth case audit.a passes,
// while the other two statements are reported up to their names, which is why "(x)" is missing
// from the message.
it.each([
  ['CREATE TABLE audit.a (x); create unique index if not exists AUDIT.b ON a (x)', undefined],
  ['-- CREATE TABLE a (x)\n/* DROP TABLE\n a */ SELECT 1', undefined],
  ['CREATE TRIGGER audit.t BEFORE DELETE ON a BEGIN SELECT 1; END;', undefined],
  ['CREATE TABLE audit.a (x);\n create table b(x); DROP INDEX c', 'schema: create table b; DROP INDEX c.'],
  ['ALTER TABLE main.a ADD b', 'schema: ALTER TABLE main.a.'],
])('checks that %j stays in the audit schema', (sql, problem) => {
  const check = () => assertAuditQualified(sql, '1.sql');
  if (problem) expect(check).toThrow(problem);
  else check();
});
