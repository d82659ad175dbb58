/*
 * Runs the start-up migrations against a test database and checks that repeating them does no
 * harm. Automatic connections are tried once and do not return after removal, feed cards without a
 * category get one, and memories of a new workspace stay untouched. The migrations return before
 * their work is done, so the tests give the event loop a turn or poll for the result.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { provide } from '#main/contracts/service.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { autoConnectFetch, autoConnectFilesystem } from '#main/onboarding/index.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { connections, feedItems, getDb, getSetting, memoryItems, timestamp } from '#main/db/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { createProject } from '#main/services/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { migrateEveryWorkspace, runDataMigrations } from './runDataMigrations.ts';

useTestDatabase();
useDataFolder();

const markers = () =>
  ['episodic_migration_v1', 'filesystem_autoconnect_v1', 'fetch_autoconnect_v1'].map((key) =>
    getSetting('default', key),
  );

/**
 * The queued tasks wait for `setImmediate` too and were queued earlier, so each has at least begun
 * when this returns. Work that they or the connections await may still be going on.
 */
async function start(): Promise<void> {
  runDataMigrations('default');
  runDataMigrations('second');
  await setImmediate();
}

it('connects once, whatever comes of it, and what the owner removed stays away', async () => {
  const programs = mkdtempSync(join(tmpdir(), 'tavrin-programs-'));
  vi.stubEnv('TAVRIN_AUTO_CONNECT', undefined);
  // A shell that does not tell its PATH.
  vi.stubEnv('SHELL', '/bin/false');
  // The folder is still empty, so no program can be found through PATH until the test puts one
  // there.
  vi.stubEnv('PATH', programs);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(programs, { recursive: true });
  });
  // A connection that never settles: neither the markers nor the stored entries may depend on its
  // coming up.
  const connect = vi.spyOn(mcpBridge, 'connect').mockReturnValue(new Promise(() => {}));
  onTestFinished(() => connect.mockRestore());
  const names = () =>
    getDb()
      .select()
      .from(connections)
      .all()
      .map(({ name }) => name);

  await autoConnectFetch();
  expect(names()).toEqual([]);
  writeFileSync(join(programs, 'uvx'), '', { mode: 0o755 });

  // The first start has no encryption, the second has. `autoConnect` sets its marker after a
  // failure as well as a success, and a start that finds the marker does not try again.
  const locked = provide(keychain, { ...testKeychain(), isEncryptionAvailable: () => false });
  await start();
  locked();
  onTestFinished(provide(keychain, testKeychain()));
  await start();
  await expect.poll(markers).toEqual(['true', 'true', 'true']);
  await expect.poll(names).toEqual(['Web Fetch']);

  // The end of onboarding tries again.
  await Promise.all([autoConnectFilesystem(), autoConnectFilesystem(), autoConnectFetch()]);
  // Two calls at the same time add one Local Files entry, and Web Fetch is not doubled.
  expect(names()).toEqual(['Web Fetch', 'Local Files']);
  getDb().delete(connections).run();
  // This call does not pass through `autoConnect` and its marker check, and still must not bring
  // back what was deleted.
  await autoConnectFilesystem();
  expect(names()).toEqual([]);
});

it('gives older cards of every workspace their category, and leaves those that have one', async () => {
  const card = {
    itemKey: 'k',
    topic: 'Update',
    headline: 'Two invoices are late',
    teaser: '',
    createdAt: timestamp(),
  };
  // Both cards have the same headline, which is classified as finance; the second keeps
  // "customers" because it already has a category. The first belongs to a workspace that `start`
  // does not name, and is reached because the backfill takes no workspace.
  getDb()
    .insert(feedItems)
    .values([
      { ...card, id: 'old', workspaceId: 'third' },
      { ...card, id: 'new', workspaceId: 'default', category: 'customers' },
    ])
    .run();
  await start();
  const cards = getDb().select().from(feedItems).all();
  expect(cards.map(({ category }) => category)).toEqual(['finance', 'customers']);
});

it('leaves the memories of a new workspace as they are at the next start', async () => {
  const { id: workspaceId } = createProject({ name: 'Second shop' });
  const memory = { workspaceId, type: 'episodic', source: 'conversation:1', createdAt: timestamp() } as const;
  const stored = getDb()
    .insert(memoryItems)
    .values(['Ann pays late', 'Bob wants blue'].map((content) => ({ ...memory, id: content, content })))
    .returning()
    .all();
  // Takes its workspaces from the projects table, so the new one is included without being named.
  migrateEveryWorkspace();
  // Without this turn the comparison would come before the queued memory migration and prove
  // nothing.
  await setImmediate();
  expect(getDb().select().from(memoryItems).all()).toEqual(stored);
});
