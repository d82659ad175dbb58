/*
 * Runs the daily copies against files in temporary folders. Days pass by handing backUpIfDue and
 * backUpOrTell a shifted time, while the copying itself goes on in its worker thread. Where
 * restoring is tested, the connection is closed, files are removed or damaged, and the database is
 * opened again to read the notice and the data. The open connection is shared state, so a database
 * has to be opened before it is backed up or given a setting. The last two tests open none: they
 * call the functions that delete copies directly, on files made for them.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, expect, it } from 'vitest';
import { closeDb, getSqlite } from '../connection/current.ts';
import { damagePage } from '../damagePage.fixture.ts';
import { unreadDataNotices } from '../integrity/dataNotices.ts';
import { runDeferredIntegrityCheck } from '../integrity/runDeferredIntegrityCheck.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { openWorkspaceDatabase } from '../opening/openWorkspaceDatabase.ts';
import { getAppSetting, setAppSetting } from '../settings/appSettings.ts';
import { deleteOldBackups, makeRoomForBackup } from './deleteOldBackups.ts';
import { backupPathFor, listBackups, openTimestamp } from './files.ts';
import { backUpIfDue, backUpOrTell } from './keepDailyBackups.ts';

afterEach(closeDb);

const DAY = 86_400_000;

/** What the owner is told of the data. */
function openAndListen(dbPath: string): { notice: string | undefined } {
  openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  return { notice: unreadDataNotices().at(-1)?.text };
}

it('makes one copy a day while the database is in use, and goes back to it when the file is gone', async () => {
  const folder = temporaryFolder();
  const dbPath = join(folder, 'workspace.db');
  const open = () => openAndListen(dbPath);
  open();
  setAppSetting('greeting', 'written yesterday');
  // With a single copy the next is due after 30 minutes, not 20 hours. One second later is too
  // soon and gives null; a full day later gives the second copy.
  const first = await backUpIfDue(Date.now() - DAY);
  setAppSetting('greeting', 'written today');
  expect(await backUpIfDue(Date.now() - DAY + 1000)).toBeNull();
  const second = await backUpIfDue();
  expect(listBackups(dbPath)).toEqual([second, first]);

  // Closed before its files are removed. The filter spares names with "backup" in them, so the
  // database and whatever lies beside it go and the copies stay.
  closeDb();
  for (const name of readdirSync(folder).filter((file) => !file.includes('backup')))
    rmSync(join(folder, name));
  expect(open().notice).toMatch(
    /was missing, so Tavrin has gone back to its safety copy of [^.]+\. What you changed after that is missing/,
  );
  expect(getAppSetting('greeting')).toBe('written today');
});

it('packs the copies before yesterday, and goes back to one of them when the newer ones are damaged', async () => {
  const folder = temporaryFolder();
  const dbPath = join(folder, 'workspace.db');
  const open = () => openAndListen(dbPath);
  open();
  const copies: string[] = [];
  for (const daysAgo of [3, 2, 1, 0]) {
    setAppSetting('greeting', `written ${daysAgo} days ago. ${'Flour is dearer. '.repeat(5000)}`);
    const copy = await backUpIfDue(Date.now() - daysAgo * DAY);
    copies.push(copy!);
  }
  // The worker packs all but the newest copy before it makes the next one. The last run finds
  // those of 1, 2 and 3 days ago, so the latter two end up packed, and the one of yesterday stays
  // whole beside the new one.
  const [oldest, packed, ...whole] = listBackups(dbPath).toReversed();
  expect([oldest, packed, ...whole]).toEqual([`${copies[0]}.zst`, `${copies[1]}.zst`, copies[2], copies[3]]);
  expect(statSync(packed!).size).toBeLessThan(statSync(copies[2]!).size / 4);

  closeDb();
  // Three files lose their contents and the newer packed copy is set to 10,000 bytes, which leaves
  // only the copy of 3 days ago to go back to.
  for (const path of [...whole, dbPath]) writeFileSync(path, 'damaged');
  truncateSync(packed!, 10_000);
  const day = new Date(Date.now() - 3 * DAY).toLocaleDateString('en-US', { month: 'long', day: 'numeric' });
  expect(open().notice).toContain(day);
  expect(getAppSetting('greeting')).toContain('written 3 days ago');
  // What was unpacked in vain would fill the disk.
  expect(readdirSync(folder).filter((name) => /partial|restoring/.test(name))).toEqual([]);
});

it('tells the owner when there has been no copy for days, until there is one', async () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  const titles = () => unreadDataNotices().map(({ title }) => title);
  const on = (day: number) => backUpOrTell(Date.now() + day * DAY);
  await on(0);
  // A folder with the name of an unfinished backup. backUpIfDue clears such leftovers with a plain
  // rmSync, which throws on a folder, so each copy that is due fails before the worker starts.
  const obstacle = `${backupPathFor(dbPath, 'obstacle')}.partial`;
  mkdirSync(obstacle);
  // The last copy is then 24 hours old, under the 48 after which the owner is told. On day 3 it is
  // 72.
  await on(1);
  expect(titles()).toEqual([]);
  await on(3);
  expect(titles()).toEqual([expect.stringContaining('no safety copy since')]);
  // An update makes one of its own.
  closeDb();
  rmdirSync(obstacle);
  openWorkspaceDatabase(dbPath, { appVersion: '1.1', now: () => Date.now() + 4 * DAY });
  // The copy made on opening is 2.4 hours old, so none is due. That null is no failure, and it
  // withdraws the notice too.
  await on(4.1);
  expect(titles()).toEqual([]);

  mkdirSync(obstacle);
  for (const copy of listBackups(dbPath, Date.now() + 5 * DAY)) rmSync(copy);
  // Without a copy the 48 hours count from the birth time of the database file.
  await on(1);
  expect(titles()).toEqual([]);
  await on(3);
  expect(titles()).toEqual(['Your data has no safety copy yet']);
  rmdirSync(obstacle);
  await on(4);
  expect(titles()).toEqual([]);

  damagePage(dbPath);
  openWorkspaceDatabase(dbPath, { appVersion: '1.1' });
  // The copy of day 4 is 72 hours old by now, but once damage is known backUpOrTell raises no
  // second notice about missing copies.
  await on(7);
  expect(titles()).toEqual(['A part of your data file is damaged']);
});

// Neither change moves a byte of what surrounds it. In the index "Spring letter" becomes "Wrongg
// letter", which no longer matches its row; in the text 512 zero bytes replace "rye, " and the 507
// bytes after it.
it.each([
  { part: 'an index', text: 'Spring letter', by: 'Wrong', wholeAfter: 'could read every entry' },
  { part: 'a text', text: 'rye, ', by: '\0'.repeat(512), wholeAfter: 'kept all the rest' },
])('makes no copy of damage to $part that has kept its form, and repairs it', async (damage) => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  getSqlite().exec('CREATE TABLE letters (id TEXT PRIMARY KEY, text TEXT)');
  const letter = `${'flour, '.repeat(1000)}rye, ${'flour, '.repeat(1000)}`;
  getSqlite().prepare('INSERT INTO letters VALUES (?, ?)').run('Spring letter', letter);
  await backUpOrTell(Date.now() - DAY);
  const copies = listBackups(dbPath);
  closeDb();
  const file = readFileSync(dbPath);
  // The index was made after the table, so it stands behind it.
  file.write(damage.by, file.lastIndexOf(damage.text));
  writeFileSync(dbPath, file);

  openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  // A copy is due, since the only one is a day old. That the list stays the same is therefore owed
  // to the damage check before copying.
  await backUpOrTell();
  expect(listBackups(dbPath)).toEqual(copies);
  expect(unreadDataNotices()).toMatchObject([{ title: 'A part of your data file is damaged' }]);
  closeDb();
  expect(openAndListen(dbPath).notice).toContain(damage.wholeAfter);
  expect(getSqlite().prepare('SELECT text FROM letters WHERE id = ?').pluck().get('Spring letter')).toBe(
    letter,
  );
  await backUpOrTell();
  expect(listBackups(dbPath)).toHaveLength(copies.length + 1);
});

it('copies what a new owner has set up in his first hour', async () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  const hours = [0, 0.25, 1, 2];
  const copies = [];
  // At 0 there is no copy, so one is made. At 15 minutes the limit of 30 holds it back, at 60 it
  // is passed. At 2 hours there are two copies, so the limit is 20 hours.
  for (const hour of hours) copies.push(await backUpIfDue(Date.now() + (hour * DAY) / 24));
  expect(copies.map((copy) => copy !== null)).toEqual([true, false, true, false]);
});

it('takes a copy for the oldest that was made while the clock was a week ahead', async () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const open = () => openAndListen(dbPath);
  open();
  const now = Date.now();
  setAppSetting('greeting', 'written while the clock was ahead');
  await backUpIfDue(now + 7 * DAY);
  setAppSetting('greeting', 'written later');
  // The only copy is 7 days ahead, so its age is negative and does not hold back a new one.
  expect(await backUpIfDue(now)).not.toBeNull();
  expect(await backUpIfDue(Date.now() + DAY / 24)).toBeNull();

  closeDb();
  rmSync(dbPath);
  open();
  expect(getAppSetting('greeting')).toBe('written later');
});

it('keeps the last copy of each of seven days, however many updates there were on one of them', () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const at = (day: number, hour: number) =>
    backupPathFor(dbPath, openTimestamp(Date.UTC(2026, 2, day, hour)));
  const copies = [...Array.from({ length: 9 }, (_, day) => at(day + 1, 9)), at(9, 10), at(9, 11), at(9, 12)];
  for (const copy of copies) writeFileSync(copy, '');
  deleteOldBackups(dbPath, at(9, 12));
  // Day 9 keeps the one just made and the two next newest; its copy of 9 o'clock goes. Days 8 to 3
  // bring the count of days to seven, so days 2 and 1 go.
  const kept = [at(9, 12), at(9, 11), at(9, 10), ...[8, 7, 6, 5, 4, 3].map((day) => at(day, 9))];
  expect(listBackups(dbPath).map((path) => basename(path))).toEqual(kept.map((path) => basename(path)));
});

// The older copies have 50, 15 and 30 bytes, 95 together. With 50 free, 50 are missing and the
// oldest alone covers them. With 5 free, 95 are missing and all three go. With 1 free, 99 are
// missing, more than they could give, so none is deleted.
it.each([
  { free: 100, kept: [4, 3, 2, 1] },
  { free: 50, kept: [4, 3, 2] },
  { free: 5, kept: [4] },
  { free: 1, kept: [4, 3, 2, 1], because: 'nothing would be gained' },
  { free: 50, kept: [4, 3, 2, 1], because: 'the newest is damaged', isDamaged: true },
])('with room for $free of 100 bytes it keeps the copies $kept', ({ free, kept, isDamaged }) => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const copyOf = (day: number) => backupPathFor(dbPath, openTimestamp(Date.UTC(2026, 2, day)));
  const sizes = [50, 15, 30];
  for (const [index, size] of sizes.entries()) writeFileSync(copyOf(index + 1), 'x'.repeat(size));
  writeFileSync(dbPath, 'x'.repeat(100));
  if (isDamaged) writeFileSync(copyOf(4), 'damaged');
  else new Database(copyOf(4)).exec('CREATE TABLE notes (text)').close();
  makeRoomForBackup(dbPath, free);
  expect(listBackups(dbPath)).toEqual(kept.map(copyOf));
});
