import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, knowledgeSources, memoryItems, upsertSetting } from '#main/db/index.ts';
import { runMemory } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { AgentRuntime, agentRuntime } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools, runWorkbench } from '#main/tools/index.ts';
import { GLM_5_3, TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { patience } from '#tests/support/patience.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine } from './createExecutionEngine.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { withoutRunReports } from './realEngine.fixture.ts';
import { readRun } from './runs.ts';
import { startOwnerGates } from './startOwnerGates.ts';
import { runStatus } from './stateMachine.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

let runtime: AgentRuntime;
let stop: (() => unknown)[] = [];

beforeEach(() => {
  withoutRunReports();
  // Stands in for the shared agentRuntime. The engine does not use this instance for its runs but
  // makes its own through createRuntime.
  runtime = new AgentRuntime();
  stop = [
    standIn(agentRuntime, runtime),
    provide(executionEngine, createExecutionEngine({ createRuntime: () => new AgentRuntime() })),
  ];
});

afterEach(async () => {
  await executionEngine.shutdown();
  await runtime.shutdown();
  for (const withdraw of stop) withdraw();
});

// The first, since what follows an earlier test's run would take its replies.
it('has a run of the private route reported by the model of that route alone', async () => {
  credentials.accessToken = 'token';
  vi.stubEnv('TAVRIN_PROXY_URL', models.baseUrls.openai.replace(/\/v1$/, '/'));
  upsertSetting('default', 'default_model', TAVRIN_PRIVATE);
  onTestFinished(() => void vi.stubEnv('TAVRIN_PROXY_URL', undefined));
  vi.stubEnv('TAVRIN_DISABLE_RUN_SUMMARY', '');
  vi.stubEnv('TAVRIN_DISABLE_PUBLISHER_FEED', '');
  // Takes back the spy that withoutRunReports installed in beforeEach, because the model calls of
  // the real summary are among those counted below.
  vi.mocked(runMemory.summarizeRunCompletion).mockRestore();
  for (const tool of builtInTools({}).filter(({ name }) => name === 'output')) useTool(tool);
  const runId = storeQueuedRun({ playbookId: 'rota', playbookName: 'Rota' });
  const task = { workspaceId: 'default', runId };
  runWorkbench.writeEvidence({ task, sourceTool: 'fetch_web', url: 'https://a.org', content: 'Ada is ill.' });
  const note = { kind: 'context_file', payload: { title: 'Staff', content: 'Ada is often ill.' } };
  models.reply({ calls: [{ name: 'output', input: note }] });
  // The check of the note, the run's answer, its summary, its card on Home and its memory.
  for (let call = 0; call < 5; call++) models.reply('Ada is often ill.');
  executionEngine.startRun(runId);
  await vi.waitFor(() => {
    const remembered = getDb().select().from(memoryItems).all().length;
    // Six requests are the reply with the tool call plus the five texts. The one memory row shows
    // that the result of the remembering has been stored too, not just asked for.
    expect([models.requests.length, remembered]).toEqual([6, 1]);
  }, patience(10_000));
  // A set of one model over all six requests: a single report sent to another model would make it
  // larger.
  expect(new Set(models.requests.map(({ body }) => body.model))).toEqual(new Set([GLM_5_3]));
  expect(getDb().select().from(knowledgeSources).all()).toEqual([]);
});

it('lets the application’s own agents carry a run, through a pause, without doing anything twice', async () => {
  // Counts real executions of the tool, so a repeated payment shows even if the run ends well.
  let payments = 0;
  useTool({
    name: 'pay_bill',
    async execute() {
      payments++;
      return { paid: true };
    },
  });
  // Resolved from inside the second tool, so the pause comes only after the payment has returned
  // its result and while another call is still open.
  const { promise: waiting, resolve: wait } = Promise.withResolvers<void>();
  useTool({
    name: 'wait_for_post',
    execute(_input, { signal }) {
      wait();
      // Stays open until the signal aborts and then rejects, so this call cannot finish by itself
      // before the pause.
      return new Promise((_resolve, reject) =>
        signal?.addEventListener('abort', () => reject(new Error('Stopped'))),
      );
    },
  });
  models.reply({ calls: [{ name: 'pay_bill', input: { bill: 7 } }] });
  models.reply({ calls: [{ name: 'wait_for_post', input: {} }] });
  // Left over for the request after the resume. The replies are used in order, so none is there to
  // ask for the payment again.
  models.reply('Bill 7 is paid.');

  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', inputs: { quickTaskPrompt: 'Pay bill 7' } });
  executionEngine.startRun(runId);
  await waiting;
  executionEngine.pauseRun(runId);
  // What was spent shows although there is no answer.
  await vi.waitFor(() => expect(readRun(runId)?.cost).toBeGreaterThan(0));
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);

  expect(payments).toBe(1);
  // The request after the resume has to carry the result of the payment made before the pause. Its
  // quotes are escaped because the result is JSON text inside a body that is turned into JSON once
  // more.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('\\"paid\\":true');
  expect(readRun(runId)).toMatchObject({ error: null });
});

it('asks no more about tools once the owner has allowed all of them in the middle of a run', async () => {
  // Added to the list so that afterEach withdraws the gates as well.
  stop.push(startOwnerGates());
  const filed: unknown[] = [];
  useTool({
    name: 'file_offer',
    sideEffects: 'external_write',
    sideEffectClass: 'write',
    // push returns the new length, so the two calls answer with filed 1 and filed 2.
    execute: async (input) => ({ filed: filed.push(input) }),
  });
  models.reply({ calls: [{ name: 'file_offer', input: { title: 'Ada' } }] });
  models.reply({ calls: [{ name: 'file_offer', input: { title: 'Grace' } }] });
  models.reply('Both are filed.');
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6' });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'), 5000);
  // Set while the question about the first call is still open. The answer below settles that call,
  // and the second must then pass without a question; if it asked, the run would stay in
  // awaiting_input and the last wait would time out.
  executionEngine.setToolAutoApprovalForRun(runId);
  const inputId = String(readRun(runId)?.pendingInput?.inputId);
  executionEngine.provideInput(runId, inputId, '{"action":"approve"}');
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
  expect(filed).toEqual([{ title: 'Ada' }, { title: 'Grace' }]);
});

it('keeps a run to harmless work when nobody is there to give the approval that its playbook wants', async () => {
  const sent: unknown[] = [];
  useTool({
    name: 'mcp_shop_send_offer',
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    execute: async (input) => ({ sent: sent.push(input) }),
  });
  models.reply({ calls: [{ name: 'mcp_shop_send_offer', input: { to: 'Ada' } }] });
  models.reply('I could not send it.');
  // The playbook wants approval but also lists the tool as approved in advance, while the run is
  // unattended. The test holds that this listing is not enough to let the send through.
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    approvalPolicy: 'unattended',
    playbookSnapshot: {
      approvalRequired: true,
      taskConfig: { autoApprovedToolNames: ['mcp_shop_send_offer'] },
    },
  });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
  expect(sent).toEqual([]);
  // The refusal reaches the model as text, so the run can still end with an answer instead of
  // failing.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('may not change anything outside');
});
