/*
 * Takes a second workspace through its life in the window, from creation to deletion, and checks
 * that the first one stays as it was. Both get the same rows and file from fill, with the
 * workspace's id in the row ids, so contents() can tell whose work is there. The audit log is
 * exported and verified last, because it has to outlive the workspace it tells about.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getWorkspaceDir } from '#main/config/index.ts';
import { artifacts, chatMessages, chatSessions, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { appRouter } from '#main/router/index.ts';
import { expectAccessible } from '#tests/support/expectAccessible.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

let app: TestApp;
beforeAll(async () => {
  app = await testApp({ signedIn: true });
});
afterAll(() => app.stop());

/**
 * Calls the app's procedures directly, without the page.
 */
const procedures = appRouter.createCaller({});

/** What an owner's work leaves in a workspace. */
function fill(workspaceId: string): void {
  // The columns that the inserts below have in common. Each insert adds an id made with the
  // workspace's, such as offer-default, so filling two workspaces causes no clash.
  const row = { workspaceId, createdAt: timestamp(), updatedAt: timestamp(), lastModified: timestamp() };
  const db = getDb();
  db.insert(artifacts)
    .values({ ...row, id: `offer-${workspaceId}`, name: 'Offer for the fair', type: 'document' })
    .run();
  // Goes in before the message, which refers to it by sessionId.
  db.insert(chatSessions)
    .values({ ...row, id: `talk-${workspaceId}` })
    .run();
  db.insert(chatMessages)
    .values({ ...row, id: `message-${workspaceId}`, sessionId: `talk-${workspaceId}`, role: 'assistant' })
    .run();
  db.insert(workflowRuns)
    .values({ ...row, id: `run-${workspaceId}`, agentId: 'a', status: 'completed', startTime: timestamp() })
    .run();
  // writeFileSync makes no folders, so the workspace with its 'files' folder must exist before
  // fill is called.
  writeFileSync(join(getWorkspaceDir(workspaceId), 'files', 'offer.pdf'), 'An offer');
}

const contents = () =>
  [artifacts, chatSessions, workflowRuns].flatMap((table) =>
    getDb()
      .select({ id: table.id })
      .from(table)
      .all()
      .map(({ id }) => id),
  );

test('a workspace is created, filled, left, exported and deleted, and the other one stays whole', async () => {
  const { page } = app;
  // Checks accessibility once the control is there and before the click, while the menu or dialog
  // that holds it is still open.
  const choose = async (name: string) => {
    const control = page.locator(`::-p-aria(${name})`);
    await control.wait();
    await expectAccessible(page);
    await control.click();
  };
  const isIn = (name: string) => page.locator(`nav ::-p-aria([name="${name}"][role="button"])`).wait();
  // The button carries the name of the active workspace, so this works just for the one the window
  // is in.
  const openMenuOf = (name: string) => page.locator(`nav ::-p-aria([name="${name}"][role="button"])`).click();
  fill('default');
  const before = contents();

  await openMenuOf('Default Project');
  await choose('New workspace');
  await page.locator('::-p-aria([name="Name"][role="textbox"])').fill('Trade fair');
  await choose('Create workspace');
  await isIn('Trade fair');
  const fair = await procedures.projects.getActive();
  // Besides failing the test, the return tells TypeScript that fair is set from here on.
  if (!fair) return expect.fail('No workspace is active');
  const { id, name } = fair;
  expect(name).toBe('Trade fair');
  fill(id);
  // The second workspace adds as many rows as the first holds, so creating it must not bring any
  // of its own in these tables.
  expect(contents()).toHaveLength(before.length * 2);

  await openMenuOf('Trade fair');
  // The role tells the entry in the menu from other controls that bear the same name.
  await page.locator('::-p-aria([name="Default Project"][role="menuitemradio"])').click();
  await isIn('Default Project');
  // After a reload the choice can no longer come from the page's memory.
  await page.reload();
  await isIn('Default Project');
  await openMenuOf('Default Project');
  await page.locator('::-p-aria([name="Trade fair"][role="menuitemradio"])').click();
  await isIn('Trade fair');

  await openMenuOf('Trade fair');
  await choose('Edit workspace');
  await choose('Delete…');
  await page.locator('::-p-aria([role="dialog"]) ::-p-aria([role="textbox"])').fill('Trade fair');
  await choose('Delete workspace');
  await isIn('Default Project');
  // Compares ids and their order, so a lost row of the first workspace fails as much as one left
  // over from the second.
  expect(contents()).toEqual(before);
  expect(existsSync(join(app.dataDir, 'workspaces', id))).toBe(false);
  expect(readdirSync(join(app.dataDir, 'workspaces', 'default', 'files'))).toEqual(['offer.pdf']);

  const day = timestamp().slice(0, 10);
  // The period spans one day: for 2030-01-05 it ends at 2030-01-05T23:59:59.999Z.
  const period = { workspaceId: id, from: day, to: `${day}T23:59:59.999Z`, destDir: app.dataDir };
  const { path } = await procedures.audit.exportBundle(period);
  // Joins the text of the exported files, so the checks do not depend on which of them holds an
  // entry.
  const exported = readdirSync(path)
    .map((file) => readFileSync(join(path, file), 'utf8'))
    .join('\n');
  expect(exported).toContain('project.delete');
  expect(exported).toContain('Trade fair');
  // The id belongs to a workspace that is gone by now; its log must still verify.
  expect(await procedures.audit.verify({ workspaceId: id })).toMatchObject({ ok: true });
});
