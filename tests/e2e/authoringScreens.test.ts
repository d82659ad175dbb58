import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { scheduler } from '#main/contracts/scheduler.ts';
import { authoringSessions, chatMessages, getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { FOLDER_SUMMARY_WORDS } from '../support/standIns/offline/planner.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/** Its planner sends broken JSON, a wrong field and an invented tool, and names a folder that is not there. */
const WORDS = `${FOLDER_SUMMARY_WORDS}, on a bad day`;

const gmail = new GmailStandIn();
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  let plannerCalls = 0;
  models = await startModelStandIns({
    answer(request) {
      // Its first mistake is to say nothing at all.
      if (request.tools.includes('propose_semantic_plan') && plannerCalls++ === 0) return [];
      return answerFriendly(request);
    },
  });
  await gmail.start();
  app = await testApp({ signedIn: true, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  standIn(ownerQuestions, { confirm: async () => true });
  await connectOffline(app.dataDir);
});
afterAll(async () => {
  vi.useRealTimers();
  await app.stop();
  await models.stop();
  gmail.stop();
});

const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', ({ innerText }) => innerText)).toContain(text);
const control = (role: string, name: string) =>
  app.page.locator(`::-p-aria([name=${JSON.stringify(name)}][role="${role}"])`);
const press = (name: string, role = 'button') => control(role, name).click();
const runs = () => getDb().select().from(workflowRuns).all();

/** The clock runs on from a moment before. */
function reachMondayAtEight() {
  const monday = new Date();
  monday.setDate(monday.getDate() + (7 - ((monday.getDay() + 6) % 7)));
  monday.setHours(7, 59, 59, 0);
  vi.useFakeTimers({ toFake: ['Date'], now: monday, shouldAdvanceTime: true });
  scheduler.reload();
}

test(
  'a sentence becomes a tested workflow that mails once on its schedule, and can be edited',
  { timeout: 240_000 },
  async () => {
    await app.page.locator('nav ::-p-text(Workflows)').click();
    await press('New workflow', 'link');
    await control('textbox', 'Goal').fill(WORDS);
    await press('Draft the steps');
    await see('Shall I set it up like this?');

    // The draft waits in the list and among the chats, and its question is still there on return.
    await press('Back to Workflows');
    await see('Workflows that you have begun');
    await control('link', 'Monday folder summary').wait();
    await openScreen(app.page, '/?view=chat');
    await app.page.locator('aside[aria-label=Chats] button[title^="Every Monday"]').click();
    await press('Confirm');
    expect(app.page.url()).toContain('/playbooks/new?authoringSessionId=');

    // The safe test starts by itself. The first step fails, and the planner repairs it. The owner decides about the result.
    await see('Test failed — List the files in the folder.');
    await see("This is what you'll get");
    await see('invoice-1042.txt');
    await app.page.reload();
    await see("This is what you'll get");
    await see('Tested clean — nothing was sent or changed.');
    await expect
      .poll(() => getDb().select().from(authoringSessions).get()?.chainRehearsalStatus)
      .toBe('passed');
    await expectAccessible(app.page);
    // Neither the build nor a step's test has left the chat looking busy.
    await expect
      .poll(() => app.page.$eval('form[aria-label=Message]', ({ textContent }) => textContent))
      .not.toContain('Stop');
    await press('Save & schedule');
    await expect.poll(() => app.page.url()).not.toContain('/new');

    const saved = getDb()
      .select()
      .from(playbooks)
      .all()
      .filter(({ trigger }) => trigger?.enabled);
    expect(saved).toMatchObject([{ trigger: { type: 'schedule', schedule: '0 8 * * 1' } }]);
    expect(gmail.mailbox.sent).toEqual([]);
    const said = getDb().select().from(chatMessages).all();
    expect(said.filter(({ content }) => content === WORDS)).toHaveLength(1);

    await press(`Actions for ${saved[0]?.name}`);
    await press('Edit', 'menuitem');
    await see('Mail it to you');
    await press('Back to Workflows');
    await press('In-progress setup actions');
    await press('Discard setup', 'menuitem');
    await press('Discard setup');
    await expect
      .poll(() =>
        getDb()
          .select()
          .from(authoringSessions)
          .all()
          .map(({ state }) => state)
          .toSorted(),
      )
      .toEqual(['abandoned', 'promoted']);

    // On Monday it starts by itself. A mail to the owner alone needs no approval of his.
    expect(gmail.mailbox.sent).toEqual([]);
    reachMondayAtEight();
    const scheduled = () => runs().filter(({ triggerKind }) => triggerKind === 'schedule');
    await expect.poll(scheduled).toMatchObject([{ status: 'completed' }]);
    expect(gmail.mailbox.sent).toHaveLength(1);
    expect(JSON.stringify(gmail.mailbox.sent)).toMatch(/owner@example\.com.*invoice-1042\.txt/);
  },
);
