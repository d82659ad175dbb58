/*
 * Starts the app on a data folder whose two databases are unreadable, and checks that it opens all
 * the same and tells the owner about both. The notices are followed on the page and in the list of
 * unread ones.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isAuditAvailable, unreadDataNotices } from '#main/db/index.ts';
import { expectAccessible } from '#tests/support/expectAccessible.ts';
import { testApp } from '#tests/support/testApp.ts';

test('the window tells of damaged data and a damaged activity log until the owner has read it', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const folder = join(dataDir, 'workspaces', 'default');
  mkdirSync(folder, { recursive: true });
  // Plain text of 12,000 characters in place of each database, written before the start so that
  // the app meets the damage when it opens them.
  for (const file of ['workspace.db', 'workspace-audit.db'])
    writeFileSync(join(folder, file), 'no database '.repeat(1000));
  const app = await testApp({ dataDir });
  onTestFinished(() => app.stop());
  await app.signIn();
  // The activity log can be written again, although its file was unreadable at the start.
  expect(isAuditAvailable()).toBe(true);

  await app.page.locator('::-p-text(Your activity log was damaged)').wait();
  await app.page.locator('::-p-text(Tavrin has started with an empty workspace)').wait();
  await expectAccessible(app.page);
  await app.page.locator('::-p-text(Got it)').click();
  // Each press answers one notice only: of the two, one is left, and then none.
  await expect.poll(unreadDataNotices).toHaveLength(1);
  await app.page.locator('::-p-text(Got it)').click();
  await expect.poll(unreadDataNotices).toEqual([]);
});
