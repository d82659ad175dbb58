import { desc } from 'drizzle-orm';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { feedItems, getDb, repairEvents, runSteps, stagedRecords, workflowRuns } from '#main/db/index.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { PAGES } from '../support/standIns/web/site.ts';
import { startWebStandIn, type WebStandIn } from '../support/standIns/web/webStandIn.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let web: WebStandIn;
let app: TestApp;

beforeAll(async () => {
  [models, web] = await Promise.all([startModelStandIns({ answer: answerFriendly }), startWebStandIn()]);
  app = await testApp({ signedIn: true, env: { ...models.env, ...web.env } });
});

afterAll(async () => {
  await app.stop();
  await Promise.all([models.stop(), web.stop()]);
});

const chat = () => app.page.$eval('[role=log]', ({ textContent }) => textContent);
/**
 * The newest run by start time. The exclamation mark hides that get() gives undefined while there
 * is no run, so call this after one has started.
 */
const lastRun = () => getDb().select().from(workflowRuns).orderBy(desc(workflowRuns.startTime)).get()!;
/** Without their place on Home, which moves by itself. */
const recordCards = () =>
  getDb()
    .select()
    .from(feedItems)
    .all()
    .filter(({ itemKey }) => itemKey?.startsWith('record:'))
    .map((card) => ({ ...card, rankScore: null, rankedAt: null }));

/** Asks for a playbook in the chat, approves its run and waits for what the chat says of it. */
async function runFromChat(words: string, answer: string, { isSetUpLater = false } = {}) {
  await app.page.locator('textarea').fill(words);
  await app.page.keyboard.press('Enter');
  // By then the chat has read what stands on websites, so the new work is shown to the owner first.
  if (isSetUpLater) await app.page.locator('button:enabled::-p-text(Keep it)').click();
  await app.page.locator('button:enabled::-p-text(Start workflow)').click();
  // Searches the whole log, where earlier answers still stand. An answer that an earlier test has
  // already brought up would match at once, before the new run is done.
  await expect.poll(chat).toContain(answer);
  return lastRun();
}

test('a playbook searches, reads three pages, stages them and publishes their cards', async () => {
  const run = await runFromChat('bid scout', '“Bid scout” has published these cards');
  expect(run).toMatchObject({ status: 'completed', runMetrics: { unseenCount: 3 } });
  // Counts from the start of the app, which is why this test has to be the first to read the web.
  expect(web.visits).toHaveLength(3);
  const staged = getDb().select().from(stagedRecords).all();
  // Records with another status may lie beside them; three have to be finalized.
  expect(staged.filter(({ status }) => status === 'finalized')).toHaveLength(3);
  expect(recordCards().map(({ runId }) => runId)).toEqual([run.id, run.id, run.id]);
  for (const { title } of PAGES) await expect.poll(chat).toContain(title);
  // Polled, because the summary may be written after the chat has announced the cards.
  await expect.poll(() => lastRun().runSummary).toMatchObject({ teaser: '3 of 3 bids are new.' });
});

test('its next run skips what the first has published', async () => {
  const before = recordCards();
  const run = await runFromChat('bid scout', '“Bid scout” is done, and had no new card');
  expect(run).toMatchObject({ status: 'completed', runMetrics: { unseenCount: 0 } });
  expect(JSON.stringify(run.outputs)).toContain('All 3 bids were seen before.');
  // Compares whole cards apart from the two rank fields that recordCards blanks, so a card that
  // was touched fails as well as one that was added.
  expect(recordCards()).toEqual(before);
});

test('a tool that fails is repaired, and the run publishes all the same', async () => {
  const run = await runFromChat('patient scout', '“Patient scout” is done', { isSetUpLater: true });
  expect(run).toMatchObject({ status: 'completed', runMetrics: { unseenCount: 3 } });
  // An array given to toMatchObject must also have the same length, so this shows too that the two
  // earlier runs needed no repair.
  expect(getDb().select().from(repairEvents).all()).toMatchObject([
    { runId: run.id, toolName: 'fetch_web', strategy: 'retry_with_backoff', outcome: 'fixed' },
  ]);
  const steps = getDb().select().from(runSteps).all();
  expect(steps.filter(({ runId }) => runId === run.id)).toMatchObject([{ status: 'repaired' }]);
  // The same bids, found by another playbook: their cards are renewed and not doubled.
  expect(recordCards().map(({ runId }) => runId)).toEqual([run.id, run.id, run.id]);
});

test('a criterion whose pattern never ends is given up, in words that say what to do', async () => {
  // Ascending order gives the oldest run, and with it the playbook of the first test.
  const { playbookId } = getDb().select().from(workflowRuns).orderBy(workflowRuns.startTime).get()!;
  // The group repeats a part that repeats itself, so 'aaa' can be split in four ways: aaa, aa+a,
  // a+aa and a+a+a. Each further letter doubles that. The \0 asks for a NUL character, which
  // ordinary text lacks, so a matcher that backtracks tries them all. String.raw keeps the
  // backslashes.
  const pattern = String.raw`/(\w+\s?)+\0/`;
  const call = (path: string, input: object) => callFromPage(app.page, 'mutation', path, input);
  await call('playbooks.update', { id: playbookId, successCriteria: [pattern] });
  const { runId } = (await call('runs.start', { playbookId, workspaceId: 'default' })) as { runId: string };
  // Matches the id along with the status, so the run of an earlier test cannot satisfy it.
  await vi.waitFor(() => expect(lastRun()).toMatchObject({ id: runId, status: 'completed_with_errors' }));
  expect(lastRun().error).toContain(`The pattern ${pattern} took too long to check. Simplify it`);
});
