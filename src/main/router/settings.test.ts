/*
 * Calls the settings router directly, without a window, on a test database. One test shows that an
 * environment variable outranks the stored inbox flag, the other that the scan's hour is kept and
 * bounded.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { settingsRouter } from './settings.ts';

useTestDatabase();
// A variable left set would fix the flag for later tests too.
afterEach(() => vi.unstubAllEnvs());

const settings = settingsRouter.createCaller({});
const workspaceId = 'w';

it('says what fixes the new inbox for this launch', async () => {
  await settings.setNewInboxEnabled({ workspaceId, enabled: false });
  expect(await settings.getNewInboxEnabled({ workspaceId })).toEqual({ enabled: false, fixedBy: null });
  // The stored value is still false; only the variable turns the answer to true.
  vi.stubEnv('TAVRIN_INBOX_LEDGER', '1');
  expect(await settings.getNewInboxEnabled({ workspaceId })).toEqual({
    enabled: true,
    fixedBy: 'TAVRIN_INBOX_LEDGER',
  });
});

it('switches the daily scan', async () => {
  expect(await settings.setDarar({ enabled: true, hour: 9 })).toEqual({ success: true });
  expect(await settings.getDararConfig()).toEqual({ enabled: true, hour: 9 });
  // Hours run from 0 to 23, so 24 fails in the schema before anything is stored.
  await expect(settings.setDarar({ enabled: true, hour: 24 })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
});
