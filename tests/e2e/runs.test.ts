/*
 * Takes runs through interruption, approval, answer and cancellation by calling the app from its
 * page and watching the rows in the database. Setup leaves a killed run in a data directory and
 * then starts the app on that same directory. The tests share the app and the playbook `paint`, so
 * those that start a run first set whether it needs approval. `until` waits for a status, and
 * `answerWith` builds on it to bring a waiting run to its result.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { feedItems, getDb, runSteps, workflowRuns } from '#main/db/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '#tests/support/standIns/modelStandIns.ts';
import { answerAboutRun } from '#tests/support/standIns/offline/runReports.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';
import { untilKilled } from '#tests/support/untilKilled.ts';

/** Asks for a colour, and repeats what it was told. */
function answer({ tools, prompt, body }: ModelRequest) {
  if (tools.length === 0) return [answerAboutRun({ prompt, body }) ?? '[]'];
  // Without a tool result that names a colour, `colour` stays undefined and the question is asked
  // again.
  const [, colour] = /tool_result.*?(red|green|blue)/.exec(JSON.stringify(body.messages)) ?? [];
  if (colour) return [`The signs will be ${colour}.`];
  return [{ calls: [{ name: 'ask_user', input: { question: 'Which colour?', inputId: 'colour' } }] }];
}

let models: ModelStandIns;
let app: TestApp;
/** A run that waited for its answer when its process was killed. */
let interrupted: string;

beforeAll(async () => {
  models = await startModelStandIns({ answer });
  const env = { ...models.env, TAVRIN_OFFLINE: '1' };
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  // This has to finish before `testApp` opens the directory, since the app must find the
  // interrupted run when it starts.
  interrupted = await untilKilled(new URL('interruptedRun.ts', import.meta.url), dataDir, env);
  app = await testApp({ dataDir, env });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
});

const call = (path: string, input: object) => callFromPage(app.page, 'mutation', `runs.${path}`, input);
const start = async () =>
  ((await call('start', { playbookId: 'paint', workspaceId: 'default' })) as { runId: string }).runId;

/**
 * Looks every 50 ms for up to 15 seconds; a missing row fails the expectation just as a wrong
 * status does, and is tried again. It sees only the present status, so wait for one the run rests
 * in, not one it may pass through between two looks.
 */
const until = (runId: string, status: RunStatus) =>
  vi.waitFor(
    () => {
      const run = getDb()
        .select()
        .from(workflowRuns)
        .all()
        .find(({ id }) => id === runId);
      expect(run).toMatchObject({ status });
      return run;
    },
    { timeout: 15_000, interval: 50 },
  );

async function answerWith(runId: string, colour: string): Promise<void> {
  const run = await until(runId, 'awaiting_input');
  // The id is taken from the waiting run, because the answer has to name the question that is
  // open.
  const inputId = run?.pendingInput?.inputId;
  // The answer is itself a JSON string: for green it is `{"answer":"green"}`.
  await call('provideInput', { runId, inputId, answer: JSON.stringify({ answer: colour }) });
  const { outputs } = (await until(runId, 'completed')) ?? {};
  expect(JSON.stringify(outputs)).toContain(`The signs will be ${colour}.`);
}

// Nothing is started here. The colour can only reach the output if the app has taken up the run it
// found in its directory.
test('a run that was killed at its question asks again at the next start', () =>
  answerWith(interrupted, 'blue'));

test('the owner approves a run, answers it and reads its result', async () => {
  await callFromPage(app.page, 'mutation', 'playbooks.update', { id: 'paint', approvalRequired: true });
  const runId = await start();
  await until(runId, 'awaiting_approval');
  // The step is looked up once the run waits for approval, as `approve` needs its id as well as
  // the run's.
  const step = getDb()
    .select()
    .from(runSteps)
    .all()
    .find((each) => each.runId === runId);
  await call('approve', { runId, stepId: step?.id, approved: true });
  await answerWith(runId, 'green');

  const teaser = 'The signs will be green.';
  const cards = () => getDb().select().from(feedItems).all();
  // The card is polled for, so it need not be there at the moment the run turns `completed`.
  await vi.waitFor(() =>
    expect(cards()).toContainEqual(expect.objectContaining({ runId, itemKey: 'result', teaser })),
  );
  expect((await until(runId, 'completed'))?.runSummary).toMatchObject({ teaser, silent: false });
});

test('the window tells of a run that waits, and of its result', { timeout: 300_000 }, async () => {
  // The tests above use the page only to make calls; this one reads what the window shows, so the
  // owner signs in first.
  await app.signIn();
  await callFromPage(app.page, 'mutation', 'playbooks.update', { id: 'paint', approvalRequired: false });
  const runId = await start();
  const shown = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
  await shown('Waits for you: Paint signs');
  await answerWith(runId, 'red');
  await shown('The signs will be red.');
});

test('the owner cancels a run in the middle', async () => {
  await callFromPage(app.page, 'mutation', 'playbooks.update', { id: 'paint', approvalRequired: false });
  const runId = await start();
  await until(runId, 'awaiting_input');
  await call('cancel', { runId });
  // Cancelling must also withdraw the question that was still open.
  expect(await until(runId, 'cancelled')).toMatchObject({ pendingInput: null });
  // What it had cost by then is known once its agent has stopped.
  await vi.waitFor(async () => expect((await until(runId, 'cancelled'))?.cost).toBeGreaterThan(0));
});
