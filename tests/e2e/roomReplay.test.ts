/*
 * Follows a standing price check from its first run, which lacks permission, to runs that repeat
 * saved steps without a model. A fixed shop page stands in for the web, so the test can change a
 * price and see whether the next run notices. Time is driven by hand: nextScheduledRun moves the
 * clock and sends the scheduler's event, and endOfRun waits for the run that results. The runs
 * build on one another, as the permission granted in the chat makes browsing possible and the
 * browsing run leaves the steps to repeat.
 */
import { eq } from 'drizzle-orm';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getDb, hooks, workflowRuns } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { createFromIntent } from '#main/rooms/setup/index.ts';
import { listJobRows } from '#main/rooms/jobs/jobRows.ts';
import { appRouter } from '#main/router/index.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { offlineShop } from '../support/standIns/offline/shopOrder.ts';
import { startShop, type Shop } from '../support/standIns/shop.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
let models: ModelStandIns;
let shop: Shop;
let app: TestApp;

beforeAll(async () => {
  shop = await startShop();
  // The offline answers need the address of this shop, which is known only once it has started, so
  // it is set before a model is asked.
  offlineShop.url = shop.url;
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: models.env,
  });
  // Well past a full hour, so that the job's schedule fires only when the test turns the clock.
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true, now: new Date().setMinutes(70) });
});

afterAll(async () => {
  // The real clock comes back first, so that the stops below do not run on a shifted date.
  vi.useRealTimers();
  await app.stop();
  await models.stop();
  await shop.stop();
});

const see = (text: string) => app.page.locator(`::-p-text(${text})`).wait();
const press = (text: string) => app.page.locator(`button:enabled::-p-text(${text})`).click();

const runsOf = (playbookId: string) =>
  getDb().select().from(workflowRuns).where(eq(workflowRuns.playbookId, playbookId)).all();

/**
 * Waits for a run that is not among the known ones and has ended. Throwing while it is missing or
 * unfinished makes waitFor try again, and the last message tells the status if time runs out.
 */
const endOfRun = (playbookId: string, known: readonly { id: string }[]) =>
  vi.waitFor(
    () => {
      const run = runsOf(playbookId).find(({ id }) => !known.some((other) => other.id === id));
      if (!run?.endTime) throw new Error(`The run is ${run?.status}`);
      // The outputs are turned into one string, so a test can look for words without knowing which
      // output holds them.
      return { ...run, answer: JSON.stringify(run.outputs) };
    },
    { timeout: 60_000, interval: 100 },
  );

/** The scheduler's own signal, when the job's next hour has come. */
function nextScheduledRun(playbookId: string) {
  // Noted before the event is sent; taken later, the list could already hold the new run, and the
  // wait would never find it.
  const known = runsOf(playbookId);
  const [hook] = getDb().select().from(hooks).where(eq(hooks.playbookId, playbookId)).all();
  // The event is sent by hand, so this makes sure that the job really has an active schedule
  // behind it.
  expect(hook).toMatchObject({ type: 'schedule', active: true });
  // Moves the date on by 3,600,000 milliseconds, one hour: from ten past three to ten past four.
  vi.setSystemTime(Date.now() + 3_600_000);
  eventBus.emit({ type: 'schedule.triggered', hookId: hook!.id });
  return endOfRun(playbookId, known);
}

test('a standing job checks a shop’s prices, and its next run repeats that without a model', async () => {
  const { page } = app;
  // Limits the browser connection to the shop's own host, the one place this job has to open.
  await appRouter.createCaller({}).connections.installFromCatalog({
    integrationId: 'browser',
    credentials: { ALLOWED_HOSTS: shop.host },
  });
  const intent = `Watch toner prices in the shop at ${shop.url}/catalog`;
  const made = await createFromIntent({ workspaceId, intent, ignorePackMatch: true });
  if (made.kind !== 'created') throw new Error('No room was made');
  await openScreen(page, `/programs/${made.programId}`);
  await press('The largest amounts');
  await press('Looks good');
  await see('All set.');

  // Nobody is there to ask, and the room may not open pages yet.
  const { playbookId } = listJobRows(workspaceId, made.programId).find(({ kind }) => kind === 'operational')!;
  // No runs are known yet, so the job's first run is the one awaited. It ends with a refusal
  // instead of hanging on a question.
  expect((await endOfRun(playbookId, [])).answer).toContain('nobody is present');

  await page.locator('textarea[aria-label="Message the room"]').fill('price check');
  await press('Send');
  await see('Let this room do this from now on');
  // The question is still open, so the reload checks that a waiting card survives it before it is
  // answered.
  await page.reload();
  await see('Browser navigate');
  // Ticked before Open is pressed, so that the permission also covers later runs with nobody
  // present.
  await page.locator('label::-p-text(Let this room do this from now on)').click();
  expect(await page.$eval('[role=log]', ({ textContent }) => textContent)).not.toContain('failed');
  await page.locator('[data-waiting-card] button:enabled::-p-text(Open)').click();
  await see('Toner costs $48.');

  const browsed = await nextScheduledRun(playbookId);
  expect(browsed).toMatchObject({ status: 'completed', triggerKind: 'schedule' });
  expect(browsed.answer).toContain('Toner costs $48.');

  // A run that the agent did is summed up and remembered after its end.
  const reports = () =>
    models.requests.filter(({ prompt }) => /^Playbook: Review.*Toner costs/ms.test(prompt));
  // Waiting here also keeps late requests of this run from being counted against the next one.
  await expect.poll(reports).toHaveLength(2);

  // Marks where the requests stand now. Those beyond this index belong to the replay, and the list
  // of them must stay empty.
  const asked = models.requests.length;
  const replayed = await nextScheduledRun(playbookId);
  expect(replayed.answer).toMatch(/No change since .* No AI model was used\./);
  await press('Activity');
  await see('No AI model was used.');
  expect(models.requests.slice(asked).map(({ prompt }) => prompt)).toEqual([]);

  shop.prices.Toner = 52;
  // With the price raised from 48 to 52, the answer must follow the page: a replay reads it afresh
  // and does not repeat its old result.
  expect((await nextScheduledRun(playbookId)).answer).toContain('Toner costs $52.');

  // Saved steps do no more than the room may.
  await openScreen(page, '?panel=advanced');
  await see('Always allowed');
  await press('Revoke');
  // The permission must be gone from the screen before the next run starts, or that run might
  // still find it granted. It then ends just as the first one did.
  await page.waitForSelector('::-p-text(Always allowed)', { hidden: true });
  expect((await nextScheduledRun(playbookId)).answer).toContain('nobody is present');
}, 240_000);
