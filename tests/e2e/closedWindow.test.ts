/*
 * Checks what goes on after the window is closed, and what ends. The first test runs the app in
 * this process: a schedule fires with no window open, a second start brings the window back, and
 * quitting ends everything. The second test runs it in processes of their own, because there the
 * end of the process is itself the result. Both find out what is still running by asking for the
 * processes that belong to the data folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { puppeteerPage } from '#main/platform/window/testing.ts';
import { appRouter } from '#main/router/index.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import { processesOf, startProcess } from '#tests/support/ownProcess.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { testApp } from '#tests/support/testApp.ts';

/**
 * Six fields, the first of them seconds: it fires every second, so the tests need not wait for a
 * full minute.
 */
const SCHEDULE = { cron: '* * * * * *' };

const untilNothingRuns = (dataDir: string) => vi.waitFor(() => expect(processesOf(dataDir)).toEqual([]));

test('a schedule fires while the window is closed, and the next start shows what came of it', async () => {
  const models = await startModelStandIns({ answer: () => ['All orders are packed.'] });
  onTestFinished(() => models.stop());
  const { tavrin, page, dataDir, stop } = await testApp({
    env: { ...models.env, TAVRIN_OFFLINE: '1' },
    ownBrowser: true,
  });
  // Hooks of this kind run in reverse order, so the app stops before the models that it calls.
  onTestFinished(stop);
  const showNotification = vi.fn<Desktop['showNotification']>();
  onTestFinished(provide<Partial<Desktop>>(desktop, { showNotification }));
  const now = timestamp();
  const common = { workspaceId: 'default', createdAt: now };
  getDb()
    .insert(playbooks)
    .values({ ...common, id: 'orders', name: 'Check orders', instructions: 'Look.', lastModified: now })
    .run();
  const action = { type: 'run_playbook' as const, playbookId: 'orders' };
  // The schedule has to be there before the window closes: without one, closing the window would
  // end the work, as the second test shows.
  getDb()
    .insert(hooks)
    .values({ ...common, id: 'often', name: 'Often', type: 'schedule', config: SCHEDULE, action })
    .run();

  await page.close();
  await untilNothingRuns(dataDir);
  expect(tavrin.window()).toBeNull();
  expect(showNotification.mock.calls).toMatchObject([
    [
      {
        title: 'Tavrin keeps working.',
        body: 'Your schedules and running work go on. Start Tavrin to open it again.',
      },
    ],
  ]);
  // Reloaded only now, with the window gone, so that the outcome awaited below comes from a run
  // without it.
  scheduler.reload();
  const procedures = appRouter.createCaller({});
  const outcome = { id: 'often', lastTickOutcome: 'no_change' };
  await vi.waitFor(async () =>
    expect(await procedures.hooks.list({ workspaceId: 'default' })).toMatchObject([outcome]),
  );

  // A second start on the same data folder ends by itself with 0, and the window opens in the
  // process that was already running.
  expect((await startProcess('main', dataDir).ended).end).toBe(0);
  await vi.waitFor(() => expect(tavrin.window()).not.toBeNull());
  const reopened = await puppeteerPage(tavrin.window()!);
  const shown = await callFromPage(reopened, 'query', 'hooks.list', { workspaceId: 'default' });
  // Asked through the new page, so the outcome is shown to reach the owner and not only the
  // database.
  expect(shown).toMatchObject([outcome]);

  // Quitting can take the page away before the call has its answer, so a failure of the call is no
  // failure of the test.
  await callFromPage(reopened, 'mutation', 'application.quit', { confirmed: true }).catch(() => {});
  await tavrin.ended;
  await untilNothingRuns(dataDir);
  // One notice from the first closing, and none added by quitting.
  expect(showNotification).toHaveBeenCalledOnce();
});

test('closing the window ends the process, unless there is a schedule', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-closed-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 }));
  // A new folder has no schedule, so this run ends by itself. It also leaves behind the database
  // that is opened next.
  expect(await startProcess('closing', dataDir).ended).toMatchObject({ end: 0, stderr: '' });
  await untilNothingRuns(dataDir);

  const sqlite = new Sqlite(join(dataDir, 'workspaces/default/workspace.db'));
  onTestFinished(() => void sqlite.close());
  sqlite
    .prepare(
      `INSERT INTO hooks (id, workspace_id, name, type, config, created_at)
       VALUES ('often', 'default', 'Often', 'schedule', ?, ?)`,
    )
    .run(JSON.stringify(SCHEDULE), timestamp());
  const tavrin = startProcess('closing', dataDir);
  onTestFinished(() => tavrin.kill('SIGKILL'));
  await tavrin.prints('The window is closed.');
  // With pluck the query gives the bare value, which is null until the schedule has fired for the
  // first time.
  const lastRun = sqlite.prepare('SELECT last_triggered_at FROM hooks').pluck();
  await vi.waitFor(() => expect(lastRun.get()).not.toBeNull());
  // Only the process itself is left, and goes on.
  await vi.waitFor(() => expect(processesOf(dataDir)).toHaveLength(1));
  // Asked to end, the process leaves with 0 and no complaint. The SIGKILL above is for a test that
  // fails before this point.
  tavrin.kill('SIGTERM');
  expect(await tavrin.ended).toMatchObject({ end: 0, stderr: '' });
});
