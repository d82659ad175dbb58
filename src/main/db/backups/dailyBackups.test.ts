import { readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { closeDb } from '../connection/current.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { openWorkspaceDatabase } from '../opening/openWorkspaceDatabase.ts';
import { getAppSetting, setAppSetting } from '../settings/appSettings.ts';
import { deleteOldBackups } from './deleteOldBackups.ts';
import { backupPathFor, listBackups, openTimestamp } from './files.ts';
import { backUpIfDue } from './keepDailyBackups.ts';

afterEach(closeDb);

const DAY = 86_400_000;

it('makes one copy a day while the database is in use, and goes back to it when the file is gone', async () => {
  const folder = temporaryFolder();
  const dbPath = join(folder, 'workspace.db');
  const open = () => openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  open();
  setAppSetting('greeting', 'written yesterday');
  const first = await backUpIfDue();
  setAppSetting('greeting', 'written today');
  expect(await backUpIfDue()).toBeNull();

  const yesterday = new Date(Date.now() - DAY);
  utimesSync(first!, yesterday, yesterday);
  const second = await backUpIfDue();
  expect(listBackups(dbPath)).toEqual([second, first]);

  closeDb();
  for (const name of readdirSync(folder).filter((file) => !file.includes('backup')))
    rmSync(join(folder, name));
  expect(open().notice).toMatch(
    /was missing, so Tavrin has gone back to its safety copy of [^.]+\. What you changed after that is missing/,
  );
  expect(getAppSetting('greeting')).toBe('written today');
});

it('packs the copies before yesterday, and goes back to one of them when the newer ones are damaged', async () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const open = () => openWorkspaceDatabase(dbPath, { appVersion: '1.0' });
  open();
  const copies: string[] = [];
  for (const daysAgo of [2, 1, 0]) {
    setAppSetting('greeting', `written ${daysAgo} days ago. ${'Flour is dearer. '.repeat(5000)}`);
    const madeAt = new Date(Date.now() - daysAgo * DAY);
    const copy = await backUpIfDue(madeAt.getTime());
    utimesSync(copy!, madeAt, madeAt);
    copies.push(copy!);
  }
  const [packed, ...whole] = listBackups(dbPath).toReversed();
  expect([packed, ...whole]).toEqual([`${copies[0]}.zst`, copies[1], copies[2]]);
  expect(statSync(packed!).size).toBeLessThan(statSync(copies[1]!).size / 4);

  closeDb();
  for (const path of [...whole, dbPath]) writeFileSync(path, 'damaged');
  const day = new Date(Date.now() - 2 * DAY).toLocaleDateString('en-US', { month: 'long', day: 'numeric' });
  expect(open().notice).toContain(day);
  expect(getAppSetting('greeting')).toContain('written 2 days ago');
});

it('keeps the last copy of each of seven days, however many updates there were on one of them', () => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  const at = (day: number, hour: number) =>
    backupPathFor(dbPath, openTimestamp(Date.UTC(2026, 2, day, hour)));
  const copies = [...Array.from({ length: 9 }, (_, day) => at(day + 1, 9)), at(9, 10), at(9, 11), at(9, 12)];
  for (const copy of copies) writeFileSync(copy, '');
  deleteOldBackups(dbPath, at(9, 12));
  const kept = [at(9, 12), at(9, 11), at(9, 10), ...[8, 7, 6, 5, 4, 3].map((day) => at(day, 9))];
  expect(listBackups(dbPath).map((path) => basename(path))).toEqual(kept.map((path) => basename(path)));
});
