/*
 * Starts the same playbook in two ways, by a schedule and by a signed HTTP call, and waits for the
 * run that each hook leaves in the database. No page is used: procedures are called in-process,
 * and rows are read straight from the tables. Both tests share one app, one playbook and one list
 * of recorded model requests.
 */
import { createHmac } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { appRouter } from '#main/router/index.ts';
import { startModelStandIns, type ModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

let models: ModelStandIns;
let app: TestApp;
beforeAll(async () => {
  // Plain text with no tool calls, so a run can end after its first answer.
  models = await startModelStandIns({ answer: () => ['All orders are packed.'] });
  app = await testApp({ env: { ...models.env, TAVRIN_OFFLINE: '1' } });
  const now = timestamp();
  // Both hooks refer to this row by its id, so it has to exist before either test.
  getDb()
    .insert(playbooks)
    .values({
      id: 'orders',
      workspaceId: 'default',
      name: 'Check orders',
      instructions: 'Look at the orders.',
      defaultAgentId: '__assistant__',
      createdAt: now,
      lastModified: now,
    })
    .run();
});
afterAll(async () => {
  await app.stop();
  await models.stop();
});

const procedures = appRouter.createCaller({});

/** The first run of a hook, once it has ended. */
const runOf = (hookId: string) =>
  vi.waitFor(
    () => {
      // There is no run until the hook has fired. The assertion then fails on undefined, and
      // waitFor tries again.
      const run = getDb()
        .select()
        .from(workflowRuns)
        .all()
        .find(({ triggeredBy }) => triggeredBy === hookId);
      // A run that is still going is retried too. One that ended in an error never matches, so it
      // shows up as a timeout after 20 seconds with this mismatch.
      expect(run).toMatchObject({ status: 'completed', error: null });
      return run;
    },
    { timeout: 20_000, interval: 100 },
  );

const action = { type: 'run_playbook', playbookId: 'orders' } as const;

test('a schedule starts work while the window is open', async () => {
  const id = 'every-second';
  // With six fields the first one counts seconds, so this schedule fires every second.
  getDb()
    .insert(hooks)
    .values({
      id,
      workspaceId: 'default',
      name: 'Always',
      type: 'schedule',
      config: { cron: '* * * * * *' },
      action,
      createdAt: timestamp(),
    })
    .run();
  // The row was written past the router, so the scheduler has to be told to read the hooks again.
  scheduler.reload();
  expect(await runOf(id)).toMatchObject({ triggerKind: 'schedule', approvalPolicy: 'unattended' });
  // No other hook exists yet, so the first entry is this one.
  const [hook] = await procedures.hooks.list({ workspaceId: 'default' });
  expect(hook).toMatchObject({ lastTickOutcome: 'no_change', lastTriggeredAt: expect.any(String) });
  // Otherwise the hook would go on starting runs every second during the next test.
  await procedures.hooks.delete({ id });
});

test('a program on this computer starts work with a signed call', async () => {
  const { id } = await procedures.hooks.create({
    workspaceId: 'default',
    name: 'New order',
    type: 'webhook',
    action,
  });
  const { url, secret, signatureHeader } = await procedures.hooks.webhookAccess({ id });
  const body = JSON.stringify({ order: 4711 });
  // The signature covers the exact characters of the body, so the same string is signed and sent.
  // Serialising the order twice could break the match.
  const signature = createHmac('sha256', secret).update(body).digest('hex');
  const response = await fetch(url, { method: 'POST', body, headers: { [signatureHeader]: signature } });
  // 202 means accepted, not done, so the run is awaited separately.
  expect(response.status).toBe(202);
  await runOf(id);
  // The number appears in the posted body and not in the playbook, so finding it in a model
  // request shows that the payload got through.
  expect(models.requests.some((request) => JSON.stringify(request.body).includes('4711'))).toBe(true);
});
