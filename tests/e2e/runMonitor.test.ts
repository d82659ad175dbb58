/*
 * Follows one playbook run on the screens, from an empty job list through approval and a question
 * to its result, and on into a chat. `answer` plays the model: it asks for a colour first, then
 * builds its sentence from the conversation, so the final text shows that the approval note and
 * the chosen colour both arrived. The test is one chain in which each step starts from the screen
 * the last one left.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb, playbooks, timestamp } from '#main/db/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '../support/standIns/modelStandIns.ts';
import { answerAboutRun } from '../support/standIns/offline/runReports.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/** Asks for a colour, and repeats what it was told. */
function answer({ tools, prompt, body }: ModelRequest) {
  // Requests without tools go to `answerAboutRun`; the text `[]` stands in when that has no
  // answer.
  if (tools.length === 0) return [answerAboutRun({ prompt, body }) ?? '[]'];
  const messages = JSON.stringify(body.messages);
  // No state is kept between calls: a tool result among the messages is what tells the second turn
  // from the first.
  if (messages.includes('tool_result')) {
    const finish = messages.includes('Make them matt') ? 'matt' : 'glossy';
    // The search begins at the tool result, so the options listed in the earlier question are not
    // mistaken for the answer.
    return [`The signs will be ${/tool_result.*?(Crimson|Teal)/.exec(messages)?.[1]} and ${finish}.`];
  }
  const input = { question: 'Which colour?', options: ['Crimson', 'Teal'] };
  return ['The order names no colour.', { calls: [{ name: 'ask_user', input }] }];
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

const shown = () => app.page.$eval('body', ({ innerText }) => innerText);
const see = (text: string) => expect.poll(shown).toContain(text);
/**
 * Searching in `main` by default keeps a click off an entry of the same name in the navigation.
 */
const press = (text: string, within = 'main') => app.page.locator(`${within} ::-p-text(${text})`).click();

test('a run is started, watched, left, reopened and approved', { timeout: 300_000 }, async () => {
  await press('Jobs', 'nav');
  await see('No jobs yet');
  await expectAccessible(app.page);
  const times = { createdAt: timestamp(), lastModified: timestamp() };
  const playbook = {
    id: 'paint',
    workspaceId: 'default',
    name: 'Paint signs',
    instructions: 'Ask for the colour.',
  };
  // Inserted only now, because the empty job list had to be seen first. `approvalRequired` makes
  // the run stop before the agent asks anything.
  getDb()
    .insert(playbooks)
    .values({
      ...playbook,
      ...times,
      requiredTools: ['ask_user'],
      defaultAgentId: '__assistant__',
      approvalRequired: true,
    })
    .run();
  await press('Paint signs');
  await app.page.locator('button:enabled::-p-text(Run now)').click();
  await see('Approval required');

  await press('Jobs', 'nav');
  await see('Needs you');
  await expectAccessible(app.page);
  await press('Paint signs');
  await see('Step 1/1: Paint signs — requires your approval to proceed.');
  await expectAccessible(app.page);
  await press('Edit & Approve');
  await app.page.locator('textarea').fill('Make them matt');
  await press('Submit');
  await see('Which colour?');

  await app.page.reload();
  await see('Which colour?');
  // Splitting gives two parts only if the sentence occurs exactly once, so the reload has neither
  // lost nor doubled it.
  expect((await shown()).split('The order names no colour.')).toHaveLength(2);
  await expectAccessible(app.page);
  await press('Teal');
  await see('Completed');
  await see('Continue in chat');
  const sheet = await app.page.$eval('main', ({ innerText }) => innerText);
  expect(sheet.match(/The order names no colour|The signs will be .*/g)).toEqual([
    'The order names no colour',
    'The signs will be Teal and matt.',
  ]);
  await expectAccessible(app.page);

  await press('All runs');
  await see('1 clean run');
  await expectAccessible(app.page);
  await app.page.locator('tbody tr').click();
  await press('Continue in chat');
  await app.page.locator('[role=log] ::-p-text(The signs will be Teal and matt.)').wait();
  await see('Results: Paint signs');
});
