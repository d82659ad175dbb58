/*
 * Lays out a small tree on disk, opens two of its folders to one connection and checks which names
 * a look reports, how their paths are written and what happens when a folder is gone.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { listOpenFiles } from './listOpenFiles.ts';

useTestDatabase();

test('names what lies in the open folders, each folder whole or not at all', async () => {
  provide(keychain, testKeychain());
  const root = mkdtempSync(join(tmpdir(), 'tavrin-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const [first, second] = [join(root, 'shop'), join(root, 'tax')];
  const write = (...path: string[]) => writeFileSync(join(...path), '');
  for (const folder of ['shop/team', 'shop/photos', 'tax'])
    mkdirSync(join(root, folder), { recursive: true });
  for (const name of ['sales.xlsx', '.hidden', 'team/hours.csv']) write(first, name);
  // By the time `photos` is looked into, `shop` has used 3 of the 60 names and `tax` 1. Its 60
  // files no longer fit in the 56 left, so it is skipped whole, while the single file in `team`
  // still finds room.
  for (let i = 0; i < 60; i++) write(first, 'photos', `${i}.jpg`);
  write(second, '2025.pdf');
  storeConnectionCredential('files', 'path', first);
  storeConnectionCredential('files', 'secondPath', second);
  // On a busy machine a look may run out of patience.
  await expect
    .poll(() => listOpenFiles('files'))
    .toEqual([
      { path: '.', names: ['photos/', 'sales.xlsx', 'team/'] },
      { path: second, names: ['2025.pdf'] },
      { path: 'team', names: ['hours.csv'] },
    ]);

  // A folder that cannot be read counts as empty and is left out. The second keeps its whole path,
  // because `.` goes by the order of the fields and not by what was found first.
  storeConnectionCredential('files', 'path', join(first, 'gone'));
  await expect.poll(() => listOpenFiles('files')).toEqual([{ path: second, names: ['2025.pdf'] }]);
  expect(await listOpenFiles('other')).toEqual([]);
});
