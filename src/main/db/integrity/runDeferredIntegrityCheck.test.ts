import { closeSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { closeDb, getSqlite } from '../connection/current.ts';
import { temporaryFolder } from '../migrations.fixture.ts';
import { initDb } from '../opening/initDb.ts';
import { runDeferredIntegrityCheck } from './runDeferredIntegrityCheck.ts';

afterEach(closeDb);

const PAGE_SIZE = 4096;

it.each([
  ['rows', 8, /page \d+/],
  ['a whole page', 0, /malformed/],
])('finds damage to %s that opening the database does not meet', async (_case, offset, status) => {
  const dbPath = join(temporaryFolder(), 'workspace.db');
  initDb(dbPath, { appVersion: '1.0' });
  getSqlite().exec(`CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('a'), ('b')`);
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  const rootPage = getSqlite().prepare(`SELECT rootpage FROM sqlite_master WHERE name = 'notes'`).pluck();
  const position = (Number(rootPage.get()) - 1) * PAGE_SIZE + offset;
  closeDb();

  const file = openSync(dbPath, 'r+');
  writeSync(file, Buffer.alloc(PAGE_SIZE - offset, 7), 0, PAGE_SIZE - offset, position);
  closeSync(file);
  initDb(dbPath, { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toMatch(status);
});

it('checks once for each opening', async () => {
  initDb(join(temporaryFolder(), 'workspace.db'), { appVersion: '1.0' });
  expect(await runDeferredIntegrityCheck()).toBe('ok');
  expect(await runDeferredIntegrityCheck()).toBeNull();
});
