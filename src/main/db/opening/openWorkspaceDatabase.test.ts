/*
 * Damages a workspace database or its surroundings and checks what the next opening saves and what
 * it tells the user. Most tests build an installation with a known number of copies, spoil a file
 * or a page, and open it again with the same version or a newer one. A newer version copies the
 * whole file and so meets the damage at once; the same version opens without noticing, and the
 * integrity check then finds the damage for the next opening to repair. The settings 'written by'
 * and 'written' show whether the data come from a copy or from the file itself.
 */
import fs, {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, expect, it, vi } from 'vitest';
import { listBackups, openTimestamp, quarantinedName } from '../backups/files.ts';
import { closeDb, getSqlite, isDbAvailable } from '../connection/current.ts';
import { damagePage, damageSearchForm, overwritePage } from '../damagePage.fixture.ts';
import { DatabaseOpenError, PreMigrationBackupFailedError } from '../errors.ts';
import { markDataNoticeRead, unreadDataNotices } from '../integrity/dataNotices.ts';
import { runDeferredIntegrityCheck } from '../integrity/runDeferredIntegrityCheck.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { getAppSetting, setAppSetting } from '../settings/appSettings.ts';
import { isLongOpening } from './isLongOpening.ts';
import { explain, openWorkspaceDatabase } from './openWorkspaceDatabase.ts';

afterEach(closeDb);

/**
 * Does not begin with the header of an SQLite file, so SQLite refuses it as no database.
 */
const garbage = Buffer.from('The wrong bytes in the wrong place. '.repeat(500));

/** A database with a setting, closed again, and as many backups as there were updates. */
function installation({ updates }: { updates: number }) {
  const folder = temporaryFolder();
  const dbPath = join(folder, 'workspace.db');
  const open = (appVersion: string) => {
    openWorkspaceDatabase(dbPath, { appVersion });
    return { notice: unreadDataNotices().at(-1)?.text ?? null };
  };
  // With two updates, versions 1.0, 1.1 and 1.2 open in turn. The first finds nothing to copy and
  // the others copy what came before, so the copies say 1.0 and 1.1 and the file says 1.2.
  for (let version = 0; version <= updates; version++) {
    expect(open(`1.${version}`)).toEqual({ notice: null });
    setAppSetting('written by', `1.${version}`);
    closeDb();
  }
  // By default the version that was open last, which makes no further copy.
  return { folder, dbPath, open: (appVersion = `1.${updates}`) => open(appVersion) };
}

/**
 * The path at the end of a notice, or an empty string when the notice names none.
 */
const keptFile = (notice: string | null) => /is kept at (.+)\.$/.exec(notice ?? '')?.[1] ?? '';

it.each([
  ['is no database', (path: string) => writeFileSync(path, garbage)],
  ['lost its end', (path: string) => truncateSync(path, statSync(path).size / 2)],
  ['was left empty', (path: string) => truncateSync(path, 0)],
])('goes back to the newest sound copy when the file %s', (_case, damage) => {
  const { dbPath, open } = installation({ updates: 2 });
  damage(dbPath);
  const damaged = readFileSync(dbPath);
  // Spoils the newest copy, the one of 1.1, so the way back must pass over it to the one of 1.0.
  writeFileSync(listBackups(dbPath)[0]!, garbage);

  const { notice } = open();
  expect(getAppSetting('written by')).toBe('1.0');
  expect(notice).toMatch(/gone back to its safety copy of .+ is missing/);
  expect(readFileSync(keptFile(notice)).equals(damaged)).toBe(true);
});

it('goes back as well when the damage first shows in the copy that an update makes', () => {
  const { dbPath, open } = installation({ updates: 1 });
  open();
  damagePage(dbPath);
  // Opening with the same version does not read the damaged page, so there is nothing to tell yet.
  expect(open()).toEqual({ notice: null });
  closeDb();
  expect(open('2.0').notice).toMatch(/gone back to its safety copy/);
  expect(getAppSetting('written by')).toBe('1.0');
});

/**
 * Includes the rank, so a search that was rebuilt must find the same agents with the same weight,
 * not merely find them.
 */
const foundAgents = () =>
  getSqlite()
    .prepare(
      `SELECT a.name, f.rank FROM fts_agents f JOIN agents a ON a.rowid = f.rowid
       WHERE fts_agents MATCH 'agent OR plan*' ORDER BY f.rank, a.rowid`,
    )
    .all();

it.each([
  { part: 'an index', updates: 1, met: 'by an update' },
  { part: 'the search', updates: 0, met: 'by an update' },
  { part: 'an index', updates: 1, met: 'by the check' },
  { part: 'the form of the search', updates: 0, met: 'by the check' },
] as const)('loses nothing when only $part is damaged, as is met $met', async ({ part, updates, met }) => {
  const { dbPath, open } = installation({ updates });
  open();
  // No copy has this setting, so finding it later proves that the data came from the damaged file.
  setAppSetting('written', 'weeks after the last copy');
  const found = foundAgents();
  // Two empty results would be equal as well and prove nothing.
  expect(found).not.toEqual([]);
  if (part === 'the form of the search') damageSearchForm();
  else damagePage(dbPath, part);
  if (met === 'by the check') {
    expect(open().notice).toBeNull();
    expect(await runDeferredIntegrityCheck()).not.toBe('ok');
    closeDb();
  }
  const version = met === 'by an update' ? '2.0' : `1.${updates}`;
  // Long for different reasons: by an update because the version differs, by the check because a
  // repair is due. The opening settles both.
  expect(isLongOpening(dbPath, version)).toBe(true);
  expect(open(version).notice).toContain('could read every entry');
  expect(isLongOpening(dbPath, version)).toBe(false);
  // The file in which the repair was prepared has been cleared away.
  expect(readdirSync(dirname(dbPath)).filter((name) => name.includes('restoring'))).toEqual([]);
  expect(getAppSetting('written')).toBe('weeks after the last copy');
  expect(foundAgents()).toEqual(found);
  expect(getSqlite().pragma('integrity_check', { simple: true })).toBe('ok');
  await runDeferredIntegrityCheck();
  // A further check finds nothing new to tell.
  expect(unreadDataNotices()).toHaveLength(1);
});

/** Of the table `orders`. */
const pagesOf = (type: 'leaf' | 'internal') =>
  getSqlite()
    .prepare<[string], number>(`SELECT pageno FROM dbstat WHERE name = 'orders' AND pagetype = ?`)
    .pluck()
    .all(type);

const addOrders = (first: number, last: number) =>
  getSqlite().exec(
    `WITH RECURSIVE n(i) AS (SELECT ${first} UNION ALL SELECT i + 1 FROM n WHERE i < ${last})
     INSERT INTO orders SELECT 'order ' || i, 'bread for the week' FROM n`,
  );
const orders = () => Number(getSqlite().prepare('SELECT count(*) FROM orders').pluck().get());

it.each([
  ['a page of rows, as an update meets it', 'leaf', '2.0'],
  ['a page of rows, as the check meets it', 'leaf', '1.1'],
  // The table then ends early, and nothing that reads it fails.
  ['the way to most rows, as an update meets it', 'internal', '2.0'],
] as const)(
  'keeps the work of today when %s is damaged, and completes it from the copy',
  async (_case, type, version) => {
    const { dbPath, open } = installation({ updates: 0 });
    open();
    getSqlite().exec(`CREATE TABLE orders (id TEXT PRIMARY KEY, text TEXT);
    CREATE TABLE lines (id INTEGER PRIMARY KEY, order_id TEXT REFERENCES orders ON DELETE CASCADE)`);
    addOrders(1, 1000);
    closeDb();
    // The change of version makes a copy with orders 1 to 1000. Orders 1001 to 2000, the lines and
    // the deletion below exist only in the file.
    open('1.1');
    addOrders(1001, 2000);
    // Order 5 is still in the copy, so completing the file from there must not bring it back.
    getSqlite().exec(
      `INSERT INTO lines SELECT rowid, id FROM orders; DELETE FROM orders WHERE id = 'order 5'`,
    );
    setAppSetting('written', 'weeks after the last copy');
    const [page = 0] = pagesOf(type);
    closeDb();
    // Of an internal page, the number of its entries.
    if (type === 'leaf') overwritePage(dbPath, page, Buffer.alloc(4096));
    else overwritePage(dbPath, page, Buffer.from([0, 1]), 3);
    // The same version makes no copy while opening, so the check has to find the damage, and the
    // opening after it repairs.
    if (version === '1.1') {
      open(version);
      await runDeferredIntegrityCheck();
      closeDb();
    }

    const { notice } = open(version);
    expect(notice).toMatch(/kept all the rest.+ safety copy of .+ is kept at/);
    expect(unreadDataNotices()).toHaveLength(1);
    expect(getAppSetting('written')).toBe('weeks after the last copy');
    // With one page of rows lost, the copy fills the gap: 2000 orders less the deleted one. With
    // the upper page damaged, at least the 1000 orders of the copy less that one must be there.
    if (type === 'leaf') expect(orders()).toBe(1999);
    else expect(orders()).toBeGreaterThanOrEqual(999);
    expect(getSqlite().prepare(`SELECT 1 FROM orders WHERE id = 'order 5'`).get()).toBeUndefined();
    // No line may be left without its order, whichever orders could be saved.
    expect(getSqlite().pragma('foreign_key_check')).toEqual([]);
    expect(await runDeferredIntegrityCheck()).toBe('ok');
  },
);

it('keeps all that a disk with a bad spot can still read', async () => {
  const { dbPath, open } = installation({ updates: 0 });
  open();
  getSqlite().exec('CREATE TABLE orders (id TEXT PRIMARY KEY, text TEXT)');
  addOrders(1, 2000);
  const [page = 0] = pagesOf('leaf');
  closeDb();
  // What SQLite makes of a page that it cannot read.
  overwritePage(dbPath, page, Buffer.alloc(4096, 7));
  // The check has to find the damage first, so that the next opening attempts a repair.
  open();
  await runDeferredIntegrityCheck();
  closeDb();

  const cannotRead = () => {
    throw Object.assign(new Error('EIO: i/o error, read'), { code: 'EIO' });
  };
  // Kept before the spy takes its place, for all reads that should still work.
  const { readSync } = fs;
  // Copying the file in one go fails, as it would on such a disk, so it has to be read in pieces.
  vi.spyOn(fs, 'copyFileSync').mockImplementation(cannotRead);
  // The fifth argument is the position in the file. Pages count from 1, so page 3 begins at 2 *
  // 4096 = 8192.
  vi.spyOn(fs, 'readSync').mockImplementation(((
    ...read: [file: number, into: Buffer, offset: number, length: number, position: number]
  ) => (read[4] === (page - 1) * 4096 ? cannotRead() : readSync(...read))) as typeof readSync);
  // Modules that import `readSync` by name would go on using the real function without this, as
  // their bindings do not follow a change to the `fs` object.
  syncBuiltinESMExports();
  try {
    expect(open().notice).toContain('kept all the rest');
  } finally {
    // In this order: the bindings are synchronised again only after the real functions are back.
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  }
  // There is no copy to fill the gap, so the rows of the bad page may be gone, but not many more.
  expect(orders()).toBeGreaterThan(1800);
  expect(getAppSetting('written by')).toBe('1.0');
});

it('says how much room a repair needs, and repairs at the first start that has it', async () => {
  const { dbPath, open } = installation({ updates: 0 });
  open();
  damagePage(dbPath, 'an index');
  open();
  await runDeferredIntegrityCheck();
  // Read notices no longer count, so the one expected below must come from the failed repair.
  for (const { id } of unreadDataNotices()) markDataNoticeRead(id);
  closeDb();
  const write = Database.prototype.exec;
  const fullDisk = vi.spyOn(Database.prototype, 'exec').mockImplementation(function (
    this: Database.Database,
    sql,
  ) {
    // Fails just the statements that fill the repaired database; the rest of the opening works as
    // usual.
    if (sql.startsWith('INSERT INTO main')) throw new Database.SqliteError('disk is full', 'SQLITE_FULL');
    return write.call(this, sql);
  });
  expect(open().notice).toContain(`Free twice the size of ${dbPath}`);
  await runDeferredIntegrityCheck();
  // The check meets the same damage again but adds no second notice.
  expect(unreadDataNotices()).toHaveLength(1);
  fullDisk.mockRestore();
  closeDb();
  expect(open().notice).toContain('could read every entry');
});

it('goes back to no old copy when another program is in the way of a repair', () => {
  const { dbPath, open } = installation({ updates: 1 });
  open();
  setAppSetting('written', 'weeks after the last copy');
  damagePage(dbPath, 'an index');
  // A fixed time makes the name predictable under which the damaged file would be set aside. A
  // folder of that name then blocks the move.
  const now = Date.now();
  const obstacle = quarantinedName(dbPath, openTimestamp(now));
  mkdirSync(obstacle);
  const update = () => openWorkspaceDatabase(dbPath, { appVersion: '2.0', now: () => now });
  expect(update).toThrow('Nothing was changed. Close other programs');
  rmdirSync(obstacle);
  update();
  // A copy was at hand but lacks this setting; going back to it would have lost the later work.
  expect(getAppSetting('written')).toBe('weeks after the last copy');
});

it('tries once to repair what no copy can complete, and works on', async () => {
  const { dbPath, open } = installation({ updates: 1 });
  open();
  damagePage(dbPath);
  // Spoils the only copy, so nothing can complete what the page held.
  writeFileSync(listBackups(dbPath)[0]!, garbage);
  open();
  await runDeferredIntegrityCheck();
  closeDb();
  expect(open().notice).toContain('get help with it');
  // The data of the last version stay in use, in spite of the damage.
  expect(getAppSetting('written by')).toBe('1.1');
  await runDeferredIntegrityCheck();
  closeDb();
  open();
  // The check and another start have passed since, and there is still the one notice.
  expect(unreadDataNotices()).toHaveLength(1);
});

it.each(['by an update', 'by the check'])(
  'keeps all that can be read when there is no copy, as is met %s',
  async (met) => {
    const { dbPath, open } = installation({ updates: 0 });
    open();
    getSqlite().exec(`
      INSERT INTO chat_sessions (id, workspace_id, created_at, updated_at) VALUES ('c', 'default', '', '');
      INSERT INTO chat_messages (id, session_id, role, content, created_at) VALUES ('m', 'c', 'user', 'Order flour', '2026')`);
    const page = getSqlite()
      .prepare(`SELECT rootpage FROM sqlite_master WHERE name = 'chat_sessions'`)
      .pluck();
    // The first page of the table; without it, none of its rows can be reached.
    const chats = Number(page.get());
    closeDb();
    overwritePage(dbPath, chats, Buffer.alloc(4096, 7));
    if (met === 'by the check') {
      open();
      await runDeferredIntegrityCheck();
      closeDb();
    }
    expect(open(met === 'by an update' ? '2.0' : '1.0').notice).toMatch(
      /kept all the rest, but there was no safety copy .+ is kept at/,
    );
    expect(getAppSetting('written by')).toBe('1.0');
    // The join finds the message only if a session with its id exists again, although the page
    // with the sessions was lost.
    const said = getSqlite().prepare(
      'SELECT content FROM chat_sessions c JOIN chat_messages m ON session_id = c.id',
    );
    expect(said.pluck().all()).toEqual(['Order flour']);
    expect(await runDeferredIntegrityCheck()).toBe('ok');
  },
);

it('starts with an empty workspace only when there is no copy at all', () => {
  const { dbPath, open } = installation({ updates: 0 });
  writeFileSync(dbPath, garbage);
  const { notice } = open();
  // The setting is gone because the workspace is new; the old bytes are kept beside it.
  expect(getAppSetting('written by')).toBeNull();
  expect(notice).toContain('started with an empty workspace');
  expect(readFileSync(keptFile(notice)).equals(garbage)).toBe(true);
});

it('tells of a copy also when the start that went back to it has failed, and after one that was cut short', () => {
  const { dbPath, open } = installation({ updates: 1 });
  writeFileSync(dbPath, garbage);
  // Stands for an earlier start that was cut short while restoring. It has to come before the spy,
  // as it calls `exec` itself.
  leaveJournal(`${dbPath}.restoring`);
  const fullDisk = vi.spyOn(Database.prototype, 'exec').mockImplementation(() => {
    throw new Database.SqliteError('database or disk is full', 'SQLITE_FULL');
  });
  // Going back to the copy succeeds, but the update then cannot make its own copy and the start
  // fails. The user has seen no notice yet, so the next start must still give it.
  expect(() => open('2.0')).toThrow(PreMigrationBackupFailedError);
  fullDisk.mockRestore();

  expect(open('2.0').notice).toMatch(/gone back to its safety copy/);
  expect(getAppSetting('written by')).toBe('1.0');
  for (const { id } of unreadDataNotices()) markDataNoticeRead(id);
  closeDb();
  // Once read, the notice does not return.
  expect(open('2.0').notice).toBeNull();
});

/** What a power cut leaves of a change to a file that is no database any more. */
function leaveJournal(path: string): void {
  const database = new Database(path);
  // With so small a cache, the change spills into the file before it is committed, which forces
  // the journal to be written as well.
  database.pragma('cache_size = 1');
  // The transaction stays open on purpose, as the journal exists only until it ends.
  database.exec('CREATE TABLE bulk (filler); INSERT INTO bulk VALUES (zeroblob(200000)); BEGIN');
  database.exec('UPDATE bulk SET filler = zeroblob(300000)');
  const journal = readFileSync(`${path}-journal`);
  // Closing rolls the change back and deletes the journal; writing the saved bytes back afterwards
  // makes it look as if the process had died in between.
  database.close();
  writeFileSync(`${path}-journal`, journal);
}

it('changes nothing when no copy can take the place of a damaged file', () => {
  const { folder, dbPath, open } = installation({ updates: 1 });
  for (const path of [dbPath, ...listBackups(dbPath)]) writeFileSync(path, garbage);
  const before = readdirSync(folder);
  expect(open).toThrow('none of its safety copies could be put in its place. Nothing was changed.');
  // Neither a set-aside file nor a half-restored one may be left behind.
  expect(readdirSync(folder)).toEqual(before);
  expect(isDbAvailable()).toBe(false);
});

it('names what keeps the database from opening', () => {
  const folder = temporaryFolder();
  // A folder where the file should be cannot be opened as a database.
  const occupied = join(folder, 'occupied.db');
  mkdirSync(occupied);
  const open = (path: string) => () => openWorkspaceDatabase(path, { appVersion: '1.0' });
  expect(open(join(folder, 'missing', 'workspace.db'))).toThrow('missing does not exist');
  expect(open(occupied)).toThrow('Tavrin may not write to the file');
});

// Some of these are extended codes, such as `SQLITE_BUSY_SNAPSHOT`, which need the same sentence
// as the plain code they begin with.
it.each([
  ['SQLITE_FULL', 'The disk is full'],
  ['SQLITE_READONLY_DIRECTORY', 'may not write'],
  ['SQLITE_BUSY_SNAPSHOT', 'Another program'],
  ['SQLITE_IOERR_SHMSIZE', 'could not be read or written'],
  ['SQLITE_NOTADB', 'is damaged'],
])('has a sentence for %s', (code, sentence) => {
  const error = new Database.SqliteError('a technical message', code);
  const explained = explain(error, join(temporaryFolder(), 'workspace.db'));
  expect(explained).toBeInstanceOf(DatabaseOpenError);
  // The original error stays available as the cause, while the message is one for the user.
  expect(explained).toMatchObject({ message: expect.stringContaining(sentence), cause: error });
});
