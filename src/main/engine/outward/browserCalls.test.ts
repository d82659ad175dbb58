/*
 * Runs agents in a real browser against a local shop, with a real engine and scripted model
 * replies. Each test writes its agent as a generator in `work`, starts a run, and plays the owner
 * by answering the questions that the run waits on. The checks read what the agent was told, what
 * the owner was asked, what the shop received and what was stored. Most of them concern limits:
 * where a password may go, when an approval lapses, and which button no standing permission may
 * press.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { loadRecipe, writeRecipe } from '#main/browser/agent/recipes.ts';
import { useTestBrowser } from '#main/browser/browser.fixture.ts';
import { browserSession, forgetBrowserRecipe, listBrowserRecipes } from '#main/browser/index.ts';
import { mcpBridge, storeConnectionCredential } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  auditTrail,
  getDb,
  getSqlite,
  programRoomActionGrants,
  runSteps,
  type workflowRuns,
} from '#main/db/index.ts';
import { capturedLog } from '#main/log/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { programRooms, roomAuthority, roomPrograms } from '#main/rooms/directory/index.ts';
import { saveBrowserSignIn } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { useCredential } from '#main/tools/credentials/useCredential.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { standIn, type StandIns } from '#tests/support/standIn.ts';
import { browsingAgent, orderToner } from '#tests/support/standIns/offline/shopOrder.ts';
import { listOf, textOf } from '#tests/support/standIns/protocol.ts';
import { replay, type Work } from '#tests/support/standIns/replay.ts';
import { SHOP_ACCOUNT } from '#tests/support/standIns/shop.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { registerRunHost } from '../hosts.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import { readRun } from '../runs.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';
import { recordProgramRoomActionDecision } from './roomActions.ts';
import { listPendingSends } from './sendRecords.ts';

// The log is searched for the password. A terminal is spared its records.
vi.hoisted(() => {
  // Hoisted code runs before the imports are evaluated, so modules that read these values while
  // loading already find them.
  process.env.LOG_LEVEL = 'debug';
  process.stdout.isTTY = true;
});

const t = useTestBrowser();
/**
 * A function, not a generator, because every request to the model needs a fresh one to replay from
 * its start.
 */
let work: () => Work;
/** The agent has lost what it did before it was resumed. */
let forgotten = 0;
let results: string[];
const { models } = useModelStandIns({
  answer({ body }) {
    const blocks = listOf(body.messages).flatMap(({ content }) => listOf(content));
    // The request carries the conversation so far, so the tool results are gathered anew each
    // time. The generator is then fed with them up to the point where it has a new call to make. A
    // script must therefore make the same calls whenever it gets the same results.
    results = blocks.filter(({ type }) => type === 'tool_result').map(({ content }) => textOf(content));
    return replay(work(), results.slice(forgotten));
  },
});

/**
 * A reference to the stored sign-in, which is all that the agent ever writes. The password itself
 * is not in it.
 */
const PASSWORD = '{{credential:browser-sign-in-127.0.0.1.password}}';
const tools = () =>
  ['navigate', 'snapshot', 'click', 'type', 'select_option', 'wait_for', 'hand_off'].map(
    (name) => `mcp_${t.id}_browser_${name}`,
  );

interface Question {
  reason?: string;
  forceConfirm?: boolean;
  presentation: { title: string };
}
let questions: Question[];
let application: ReturnType<typeof startRealEngine>;

beforeEach(() => {
  questions = [];
  forgotten = 0;
  application = startRealEngine();
  for (const tool of [mcpDispatchTool, useCredential]) {
    // The two undefined fields stand before the spread, so a tool's own values replace them.
    useTool({ sideEffects: undefined, sideEffectClass: undefined, ...tool });
  }
  saveBrowserSignIn({ site: t.shop.host, ...SHOP_ACCOUNT });
});
afterEach(() => application.stop());

type Owner = (question: Question) => unknown;
const approves: Owner = () => 'approve';

/**
 * Plays the owner until the run has ended, and returns its last row. Every question is kept in
 * `questions` before it is answered, so tests can count and compare them afterwards.
 */
async function followRun(runId: string, owner: Owner) {
  for (;;) {
    const { pendingInput } = await vi.waitUntil(() => {
      const row = readRun(runId);
      // Matches the beginning only, so “completed_with_errors” ends the wait as well.
      return row && (row.pendingInput || /^(completed|failed)/.test(row.status)) ? row : undefined;
    }, 100_000);
    if (!pendingInput) return readRun(runId)!;
    questions.push(pendingInput.props as Question);
    const action = await owner(pendingInput.props as Question);
    executionEngine.provideInput(runId, String(pendingInput.inputId), JSON.stringify({ action }));
    // Waits until this question is gone. Otherwise the next turn could find it still pending,
    // record it twice and answer it twice.
    await vi.waitUntil(() => readRun(runId)?.pendingInput?.inputId !== pendingInput.inputId, 20_000);
  }
}

function start(fields: Partial<typeof workflowRuns.$inferInsert> = {}): string {
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', ...fields });
  executionEngine.startRun(runId);
  return runId;
}

const storedEvents = () =>
  getDb()
    .select()
    .from(runSteps)
    .all()
    .flatMap(({ eventLog }) => (eventLog ?? []) as unknown as AgentEvent[]);

function* pressesPay(): Work {
  const { call, click } = browsingAgent(tools());
  yield* call('browser_navigate', { url: `${t.shop.url}/pay` });
  yield* click('button', 'Pay now');
  return 'Done.';
}
/**
 * The button leads to the catalog. A browser that is still at “/pay” afterwards shows that it was
 * not pressed.
 */
const PAY_PAGE = '<form action="/catalog"><button>Pay now</button></form>';

test('an agent signs in, orders with the owner’s approval and gets the receipt, and the password stays unseen', async () => {
  const audited = vi.spyOn(auditTrail, 'auditStrict');
  work = () => orderToner(tools(), t.shop);
  const run = await followRun(start(), () => {
    // Checked at each question, so nothing may be ordered before the last approval has been given.
    expect(t.shop.orders).toEqual([]);
    return 'approve';
  });

  expect(JSON.stringify(run.outputs)).toContain('I ordered two toners and downloaded the receipt.');
  expect(t.shop.orders).toEqual([{ item: 'Toner', quantity: '2', note: '' }]);
  // Only the click that places the order has to be confirmed by itself; typing into the form does
  // not.
  expect(questions.map(({ presentation, forceConfirm }) => [presentation.title, forceConfirm])).toEqual([
    ['Type into "Email"', undefined],
    ['Type into "Quantity"', undefined],
    ['Click "Place order"', true],
  ]);
  const events = storedEvents();
  const download = events.find((event) => event.type === 'browser_download');
  expect(download).toMatchObject({ name: 'receipt-1.txt', read: true, holder: run.id });
  expect(readFileSync(download?.path ?? '', 'utf8')).toContain('2 x Toner');
  expect(events).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ doneLabel: 'Typed a saved password into "Password"', basis: 'allowed_site' }),
      expect.objectContaining({ doneLabel: 'Clicked "Place order"', status: 'done', basis: 'approved' }),
      expect.objectContaining({ type: 'browser_view' }),
    ]),
  );
  expect(JSON.stringify(audited.mock.calls)).toContain('browser_click');
  // The browser may be released a little after the run has ended, hence the wait.
  await vi.waitFor(() => expect(browserSession.leaseHolder(t.id)).toBeNull());

  await mcpBridge.disconnectAll();
  // A file may vanish between the listing and the look at it. It is then left out instead of
  // failing the test.
  const files = readdirSync(t.dataDir, { recursive: true, encoding: 'utf8' })
    .map((name) => join(t.dataDir, name))
    .filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile());
  // This and the next check make sure that there is something to search: without the files or the
  // log the search for the password would pass emptily.
  expect(files).toContain(download?.path);
  expect(JSON.stringify(capturedLog.entries())).toContain('browser_type');
  // Latin-1 gives one character for each byte, so binary files can be searched like text. With the
  // zero bytes taken out, plain letters stored as two bytes each are found too.
  const kept = {
    ...Object.fromEntries(files.map((file) => [file, readFileSync(file, 'latin1').replaceAll('\0', '')])),
    store: getSqlite().serialize().toString('latin1'),
    log: JSON.stringify(capturedLog.entries()),
    requests: JSON.stringify(models.requests),
  };
  // However it is escaped.
  expect(
    Object.entries(kept).flatMap(([place, text]) => (/t0p.{1,24}secret/.test(text) ? place : [])),
  ).toEqual([]);
});

test('a saved password goes into no other website, frame, field or address', async () => {
  // The password field stands in a frame of another website, within a page of the allowed one.
  const frame = `<iframe src="${t.shop.otherUrl}/sign-in" height="400"></iframe>`;
  t.shop.pages['/trap'] = `<label>Comment <input></label>${frame}`;
  work = function* () {
    const { call, read, on } = browsingAgent(tools());
    yield* call('browser_navigate', { url: `${t.shop.url}/trap` });
    const page = yield* read();
    yield* call('browser_type', { ...on(page, 'textbox', 'Password'), text: PASSWORD });
    yield* call('browser_type', { ...on(page, 'textbox', 'Comment'), text: PASSWORD });
    yield* call('browser_navigate', { url: `${t.shop.url}/catalog?q=${PASSWORD}` });
    yield* call('browser_navigate', { url: t.shop.otherUrl });
    return 'Done.';
  };
  await followRun(start({ approvalPolicy: 'unattended' }), approves);
  // The first two results are of opening and reading the page. The other four answer, in order,
  // the field in the frame, the plain comment field, the address with a password in it and the
  // other website.
  expect(results.slice(2)).toEqual([
    expect.stringContaining('was not saved for localhost'),
    expect.stringContaining('only typed into a password field'),
    expect.stringContaining('can only be typed into a field'),
    expect.stringContaining("localhost is not in this browser's allowed websites (127.0.0.1)"),
  ]);
});

test.each<[string, () => unknown, string]>([
  [
    'the page has changed',
    () => t.call('browser_navigate', { url: `${t.shop.url}/pay?more` }),
    'has changed',
  ],
  [
    'the owner has used the page',
    () => {
      // Taking control and giving it back is enough; the page itself need not change.
      browserSession.takeControl(t.id);
      browserSession.releaseControl(t.id);
    },
    'The person used the browser',
  ],
])('an approval no longer counts when %s', async (_case, meanwhile, told) => {
  t.shop.pages['/pay'] = PAY_PAGE;
  work = pressesPay;
  await followRun(start(), async () => {
    // Happens while the question is open, so the approval arrives for a page that is no longer as
    // the owner was shown it.
    await meanwhile();
    return 'approve';
  });
  expect(results.at(-1)).toContain(told);
  expect(browserSession.getState(t.id).pageUrl).toContain('/pay');
});

test('a last button whose end was never seen is not pressed again without a warning', async () => {
  t.shop.pages['/pay'] = PAY_PAGE;
  work = pressesPay;
  // Bound before the spy is set. Afterwards the method is the spy itself, and calling it would go
  // round in circles.
  const send = mcpBridge.callToolDetailed.bind(mcpBridge);
  const { promise: pressed, resolve } = Promise.withResolvers<void>();
  const lost = vi.spyOn(mcpBridge, 'callToolDetailed').mockImplementation(async (...call) => {
    const result = await send(...call);
    // Other calls pass through. The click is really made, but its result is held back by a promise
    // that never settles, as if the application had ended in between.
    if (call[1] !== 'browser_click') return result;
    resolve();
    return new Promise(() => {});
  });
  const runId = start({ inputs: { quickTaskPrompt: `Pay at ${t.shop.url}/pay` } });
  const { inputId } = await vi.waitUntil(() => readRun(runId)?.pendingInput, 100_000);
  executionEngine.provideInput(runId, String(inputId), JSON.stringify({ action: 'approve' }));
  // The engine may stop only after the click has been made; stopped sooner, there would be no
  // unfinished call to find.
  await pressed;
  await application.stop();
  // The resumed run needs the real method again.
  lost.mockRestore();
  // The click went out and its end was not recorded, so it stays listed as pending. That is what
  // the warning after the resumption rests on.
  expect(listPendingSends('default', runId)).toHaveLength(1);

  application = startRealEngine();
  work = function* () {
    forgotten ||= results.length;
    return yield* pressesPay();
  };
  forgotten = 3;
  executionEngine.resumeRun(runId);
  await followRun(runId, () => 'reject');
  // Only the question after the resumption is here. The first was answered directly and not
  // through `followRun`, which is what fills this list.
  expect(questions).toMatchObject([{ reason: expect.stringMatching(/Pay now.*may have been done already/) }]);
});

test('the agent waits while the page is handed to the owner', async () => {
  work = function* () {
    const { call } = browsingAgent(tools());
    yield* call('browser_navigate', { url: `${t.shop.url}/sign-in` });
    return yield* call('browser_hand_off', { reason: 'sign_in', message: 'Sign in.' });
  };
  const runId = start();
  // The hand-off is ended only once it has begun. Until then the call has no result, so the agent
  // cannot go on.
  await vi.waitUntil(() => browserSession.getState(t.id).handOff, 100_000);
  browserSession.finishHandOff(t.id, 'continued');
  await followRun(runId, approves);
  expect(results.at(-1)).toContain('The person is done');
});

describe('in a room', () => {
  const scope = { roomId: 'room', programId: 'p', requestId: 'request' };
  const scheduled = {
    playbookId: '../prices',
    roomId: 'room',
    triggerKind: 'schedule',
    inputs: { quickTaskPrompt: 'Check the price', roomProgramId: 'p' },
  } as const;

  beforeEach(() => {
    const rooms: StandIns<typeof programRooms> = {
      boundConnectionIds: () => [t.id],
      getProgramRoomAccessSet: () => ({ connectionIds: new Set([t.id]), entityIds: {} }),
      programModuleTools: () => ({ adds: () => false, allows: () => true }),
      programOwnsRfpPipeline: () => false,
    };
    const hosted = { scope, history: () => [], briefing: () => '', owesResult: () => false, reply: String };
    onTestFinished(standIn(programRooms, rooms));
    onTestFinished(standIn(roomPrograms, { roomBriefing: () => '' }));
    onTestFinished(registerRunHost({ brief: () => hosted }));
    onTestFinished(
      standIn(roomAuthority, {
        validateProgramRoomExecutionScope: () => ({
          ...scope,
          requester: { kind: 'owner', accountId: null },
        }),
        hasRoom: () => true,
        cardActionOrigin: () => null,
      }),
    );
    onTestFinished(() => forgetBrowserRecipe(scheduled.playbookId));
    // Gives every browser tool a standing approval in the room. The ordinary steps then need no
    // question, and a question that still comes up is due to the step itself.
    for (const toolName of tools()) {
      const action = { toolName, connectionId: t.id, sideEffect: 'external_write' } as const;
      recordProgramRoomActionDecision({
        workspaceId: 'default',
        scope,
        action,
        decision: 'approved',
        mode: 'standing',
      });
    }
  });

  /** With what its agent was asked, which is nothing when no model was called. */
  async function runOnSchedule(owner = approves, task = scheduled.inputs.quickTaskPrompt as string) {
    // Requests of earlier runs are cut off, so `asked` holds those of this run alone.
    const before = models.requests.length;
    const inputs = { ...scheduled.inputs, quickTaskPrompt: task };
    const run = await followRun(start({ ...scheduled, inputs }), owner);
    return { ...run, asked: models.requests.slice(before).map(({ body }) => JSON.stringify(body)) };
  }

  test('a second run repeats the steps without a model, and the agent comes back for what has changed', async () => {
    work = function* () {
      const { call, read, on, click } = browsingAgent(tools());
      yield* call('browser_navigate', { url: t.shop.url });
      yield* click('link', 'Catalog');
      const field = on(yield* read(), 'searchbox', 'Search products');
      yield* call('browser_type', { ...field, text: 'Toner', submit: true });
      return 'Toner costs $48.';
    };
    expect(await runOnSchedule()).toMatchObject({ status: 'completed', error: null });
    expect(listBrowserRecipes(scheduled.playbookId)).toMatchObject([{ steps: 4 }]);
    // The recipe is given a fixed date long past. The report must name it, and once it is missing
    // from a later report the recipe has been renewed.
    writeRecipe({ ...loadRecipe(scheduled.playbookId)!, savedAt: '2020-01-02T00:00:00.000Z' });

    expect(await runOnSchedule()).toMatchObject({
      status: 'completed',
      asked: [],
      outputs: [expect.stringContaining('No change since 2020-01-02. Tavrin repeated 4 saved browser steps')],
    });

    // The replay reaches the same pages and finds one price different, so this time the model is
    // asked and told which pages differ.
    t.shop.prices.Toner = 52;
    work = () => browsingAgent(tools()).read();
    expect((await runOnSchedule()).asked[0]).toMatch(/2 pages read differently.*q=Toner: evidence /);
    // What the agent has seen is now the state to compare with: the same price no longer counts as
    // a change, and the model is left alone again.
    const settled = await runOnSchedule();
    expect(settled.asked).toEqual([]);
    expect(JSON.stringify(settled.outputs)).not.toContain('2020-01-02');

    // Without the grants the replay no longer suffices and the agent is called.
    getDb().update(programRoomActionGrants).set({ status: 'revoked' }).run();
    expect((await runOnSchedule()).asked).not.toEqual([]);
    // Holds for all five runs, also for the one without grants, whose agent only reads.
    expect(questions).toEqual([]);
  });

  test('neither a replay nor a grant presses the last button', async () => {
    t.shop.pages['/pay'] = PAY_PAGE;
    const url = `${t.shop.url}/pay`;
    const saved = { version: 1, playbookId: scheduled.playbookId, savedAt: '', sourceRunId: 'r' } as const;
    // Written by hand, since the recipe has to contain the very step that a replay must not take.
    writeRecipe({
      ...saved,
      steps: [
        { op: 'goto', url },
        { op: 'click', locator: { by: 'role', role: 'button', value: 'now' } },
      ],
      checkpoints: [{ afterStep: 1, url, hash: '' }],
      replaysSinceFull: 0,
    });
    work = pressesPay;
    // The replay stops before the button and the agent takes over. It tries the same button, and
    // the owner is asked in spite of the standing approval.
    await runOnSchedule(() => 'reject', `Pay at ${url}`);
    expect(storedEvents()).toContainEqual(
      expect.objectContaining({ doneLabel: 'Stopped: a step needs approval' }),
    );
    // The refused run has not replaced the recipe; only its count of replays went from 0 to 1.
    expect(loadRecipe(scheduled.playbookId)).toMatchObject({ ...saved, replaysSinceFull: 1 });

    storeConnectionCredential(t.id, 'ACT_ON_ALLOWED', 'false');
    await runOnSchedule(() => 'reject', `Pay at ${url}`);
    const question = { presentation: { title: 'Click "Pay now"' }, forceConfirm: true };
    // One question for each of the two runs, the same with the setting on the connection and
    // without it.
    expect(questions).toMatchObject([question, question]);
    // Still the page with the button: after two refusals nothing has led to the catalog.
    expect(browserSession.getState(t.id).pageUrl).toBe(url);
  });
});
