/*
 * Follows two long paths through the window: a pack's workflow from installation to deletion, and
 * an automation that makes a to-do of a finished run. The screen is worked by accessible names and
 * its text is polled, while the database shows what was really stored. The model's answers come
 * from the function below. Both tests share one app, and the second expects a single run in the
 * database, so the first must not start any.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb, hooks, playbooks, todos, workflowRuns } from '#main/db/index.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '../support/standIns/modelStandIns.ts';
import { answerAboutRun } from '../support/standIns/offline/runReports.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/**
 * Requests without tools get a report on the run, or '[]' where there is none to give. The others
 * get a sentence whose ending shows whether the skill's instructions were sent: a body that
 * contains 'Count twice.' is answered with 'counted twice', any other with 'counted once'.
 */
function answer({ tools, prompt, body }: ModelRequest) {
  if (tools.length === 0) return [answerAboutRun({ prompt, body }) ?? '[]'];
  const tone = JSON.stringify(body).includes('Count twice.') ? 'counted twice' : 'counted once';
  return [`There are twelve tins of crimson paint left on the shelf in the workshop, ${tone}.`];
}

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer });
  app = await testApp({ signedIn: true, env: { ...models.env, TAVRIN_OFFLINE: '1' } });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
});

const workspaceId = 'default';
/**
 * innerText leaves out what is not rendered, so text that is hidden by its style does not count as
 * seen.
 */
const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', ({ innerText }) => innerText)).toContain(text);
/**
 * JSON.stringify adds the quotes around the name and escapes those inside it.
 */
const control = (role: string, name: string) =>
  app.page.locator(`::-p-aria([name=${JSON.stringify(name)}][role="${role}"])`);
const press = (name: string, role = 'button') => control(role, name).click();
const go = (text: string) => app.page.locator(`nav ::-p-text(${text})`).click();
/**
 * The list has to be opened before its option can be pressed.
 */
async function choose(field: string, option: string) {
  await press(field, 'combobox');
  await press(option, 'option');
}
const schedules = () => getDb().select({ active: hooks.active, config: hooks.config }).from(hooks).all();
const check = () => expectAccessible(app.page);

test("a pack's workflow is answered, scheduled, copied and deleted", { timeout: 300_000 }, async () => {
  await go('Workflows');
  await see('No workflows yet');
  await check();
  await callFromPage(app.page, 'mutation', 'solutionPacks.install', { workspaceId, packId: 'stock-watch' });
  // Name and schedule are taken from the installed row, so the test does not repeat the pack's own
  // wording. A pack without a scheduled playbook would make find give undefined and fail here.
  const { name, trigger } = getDb()
    .select()
    .from(playbooks)
    .all()
    .find((row) => row.trigger?.type === 'schedule')!;
  // The pack was installed by a direct call and not through the screen, so the page is loaded anew
  // to list it.
  await app.page.reload();
  await press(name, 'link');
  await see('Save tickers');
  await check();

  await press('Schedule', 'tab');
  await press('Turn on');
  await see('Add your tickers first.');
  await press('Overview', 'tab');
  await app.page.locator('form input').fill('$aapl, msft');
  await press('Save tickers');
  await see('Saved your tickers');
  await press('Schedule', 'tab');
  await press('Turn on');
  await see('Schedule saved');
  // Turning it on without choosing a time takes over the schedule that came with the pack.
  expect(schedules()).toMatchObject([{ active: true, config: { cron: trigger?.schedule } }]);
  await choose('How often', 'Weekly');
  await see('Will save as: Mondays at 9:00 AM');
  await check();
  await press('Save schedule');
  await see('Mondays at 9:00 AM');
  // The fields are minute 0, hour 9, any day, any month, weekday 1, which is Monday at 9:00. The
  // list must have one entry, so saving has to change the schedule and not add a second.
  expect(schedules()).toMatchObject([{ active: true, config: { cron: '0 9 * * 1' } }]);

  await press('Rename');
  await control('textbox', 'Name of the workflow').fill('Shares');
  await app.page.keyboard.press('Enter');
  await press('Actions for Shares');
  await press('Duplicate', 'menuitem');
  await press('Workflows', 'link');
  await control('link', 'Shares (copy)').wait();
  await check();
  // The copy exists by now, but the original must be the one workflow whose trigger is enabled;
  // otherwise both would run on the same schedule.
  expect(
    getDb()
      .select()
      .from(playbooks)
      .all()
      .filter((row) => row.trigger?.enabled),
  ).toMatchObject([{ name: 'Shares' }]);
  await press('List');
  await check();
  await press('Actions for Shares');
  await press('Delete', 'menuitem');
  await see('Delete "Shares"?');
  // The dialog has merely asked so far, so the schedule must still be there.
  expect(schedules()).toHaveLength(1);
  await press('Delete workflow');
  await expect.poll(schedules).toEqual([]);
});

test('an automation makes a to-do of a task that was run once', { timeout: 300_000 }, async () => {
  await go('Workflows');
  await press('Automations', 'link');
  await press('New automation', 'link');
  await control('textbox', 'Name').fill('Look over results');
  await choose('Trigger event', 'A run completes');
  await choose('Action', 'Create a to-do');
  await control('textbox', 'Task title').fill('Order paint');
  await check();
  await press('Save automation');
  await see('Creates the to-do "Order paint"');
  await check();

  await callFromPage(app.page, 'mutation', 'skills.create', {
    workspaceId,
    name: 'careful',
    description: 'For bookkeeping',
    instructions: 'Count twice.',
  });
  await go('To-dos');
  await see('Nothing open');
  await press('Run a task once');
  await app.page.locator('textarea').fill('How much crimson paint is left on the shelf?');
  await press('Guide with skills');
  await app.page.locator('[role=dialog] ::-p-text(careful)').click();
  await check();
  await press('Run once');
  // The tab pressed next lies behind the dialog, so the dialog has to be gone first.
  await app.page.waitForSelector('[role=dialog]', { hidden: true });
  await press('Briefings', 'tab');
  await press('Output');
  // Appears if the instructions of the chosen skill reached the model; without them the answer
  // would read 'counted once'.
  await see('counted twice');
  await check();
  // The title is the task cut short after a whole word. The list must hold this one run.
  expect(getDb().select().from(workflowRuns).all()).toMatchObject([
    { taskTitle: 'How much crimson paint is left…' },
  ]);

  // There is no where clause, so every to-do is changed; the test relies on the automation's being
  // the one that matters. The change bypasses the app, and the screen is opened again to show it.
  getDb().update(todos).set({ status: 'awaiting_review', dueDate: '2030-01-05' }).run();
  await go('To-dos');
  await see('Awaiting review');
  await check();
  // The doubled backslash leaves \" in the selector, a quote within the quoted value. The match is
  // on the beginning, so the rest of the label may vary.
  await app.page.locator('button[aria-label^="Close \\"Order"]').click();
  await see('Nothing open');
  await press('Undo');
  await see('Awaiting review');
  await press('Run in chat: Order paint');
  await app.page.locator('[role=log] ::-p-text(Help me complete this to-do)').wait();
});
