import { afterAll, beforeAll, expect, test } from 'vitest';
import { sessionWith, step } from '#main/authoring/authoring.fixture.ts';
import { callAsPlanner } from '#main/authoring/planner/planner.fixture.ts';
import { stepStateService } from '#main/authoring/index.ts';
import { markAllPageToursSeen, upsertSetting } from '#main/db/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { retype } from '../support/retype.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { useGmail } from '../support/standIns/gmail/useGmail.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { folderSummaryProposal } from '../support/standIns/offline/planner.ts';
import { testApp, type TestApp } from '../support/testApp.ts';
import { useFileServer } from '../support/useFileServer.ts';

let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  // A build that starts by itself would hold the editors.
  app = await testApp({
    signedIn: true,
    env: { ...models.env, TAVRIN_OFFLINE: '1', TAVRIN_GROUNDED_COMPILE: '0' },
  });
  // This and the setting below go into the app's database, so they come after testApp. With the
  // tours marked as seen, none steps between the test and the controls.
  markAllPageToursSeen();
  upsertSetting('default', 'compile.semantic_critic', 'false');
});
afterAll(async () => {
  await app.stop();
  await models.stop();
});
const gmail = useGmail();
useFileServer();

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);

test('a draft is edited on the canvas, and a step that sends is run for real once', async () => {
  const { page } = app;
  const session = sessionWith();
  // The plan has to be in the session before the page opens it by its id.
  await callAsPlanner(session.id, 'propose_semantic_plan', folderSummaryProposal('.'));
  await page.setViewport({ width: 1280, height: 800 });
  await openScreen(page, `/playbooks/new?authoringSessionId=${session.id}`);

  await page.locator('[data-id="mail"]').click();
  await retype(page, page.locator('#workflow-field-title'), 'Mail the summary');
  await press('Save changes');
  await see('Saved. Changed steps need another test.');
  // Read from the session and not from the screen, to show that the edit has arrived there.
  expect(session.step('mail')?.physicalStepSnapshot?.title).toBe('Mail the summary');

  await press('Edit connections');
  await press('Ask me before this step');
  await see('Human decision required');
  await press('Test', 'tab');
  await expectAccessible(page);

  const staticInputs = { to: 'ann@example.com', subject: 'Hello', body: 'Only once.' };
  const greeting = step('greet', { title: 'Greet Ann', toolName: 'mcp_gmail_gmail_send', staticInputs });
  // The revision is read at this moment, as the edits made above may have moved the session on
  // from where it began.
  stepStateService.proposeStep(session.id, greeting, {
    expectedRevision: session.read().revision,
    proposedBy: 'user_edit',
  });
  await press('Open step in Plan for repair and alternatives');
  // Looks inside the list item of this step, because the name 'Test' alone also fits other
  // controls, such as the tab used above.
  await page.locator('li[aria-label="Greet Ann"] ::-p-aria([name="Test"][role="button"])').click();
  await see('ann@example.com');
  await expectAccessible(page);
  // The test of the step has shown the recipient by now, yet nothing may have been sent before the
  // owner asks for it.
  expect(gmail.mailbox.sent).toEqual([]);
  await press('Run for real');
  await see('Ran for real');
  expect(gmail.mailbox.sent).toHaveLength(1);
});
