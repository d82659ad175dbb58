import { setImmediate } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { provide } from '#main/contracts/service.ts';
import { automaticConnections, feedUpkeep } from '#main/contracts/startupWork.ts';
import { getSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runDataMigrations } from './runDataMigrations.ts';

useTestDatabase();

const markers = () =>
  ['episodic_migration_v1', 'filesystem_autoconnect_v1', 'fetch_autoconnect_v1'].map((key) =>
    getSetting('w', key),
  );

async function start(): Promise<void> {
  runDataMigrations('w');
  await setImmediate();
}

it('connects once, whatever comes of it, and not before there is something to connect with', async () => {
  await start();
  expect(markers()).toEqual(['true', null, null]);

  const autoConnectFilesystem = vi.fn(() => Promise.reject(new Error('no home')));
  const autoConnectFetch = vi.fn(() => Promise.resolve());
  onTestFinished(provide(automaticConnections, { autoConnectFilesystem, autoConnectFetch }));
  const backfillFeedItemCategories = vi.fn(() => {
    throw new Error('full');
  });
  onTestFinished(provide(feedUpkeep, { backfillFeedItemCategories }));
  await start();
  expect(markers()).toEqual(['true', 'true', 'true']);
  await start();
  expect([autoConnectFilesystem, autoConnectFetch].map(({ mock }) => mock.calls)).toEqual([[['w']], [['w']]]);
  expect(backfillFeedItemCategories).toHaveBeenCalledTimes(2);
});
