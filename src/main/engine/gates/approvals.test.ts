/*
 * Checks that a tool which sends something outward waits for the owner and acts on the answer
 * exactly once. The chat tests answer through the test runtime, with and without a restart. The
 * run tests stop a real engine at the question, store something in between and resume with a
 * second engine on the same database. Model replies are queued beforehand and used in order, so
 * each test must queue as many as its agent will ask for.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getDb, runCommands, timestamp, type workflowRuns } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { AgentRuntime } from '#main/runtime/index.ts';
import { SESSION, useTestRuntime, useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import { RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { steerRun } from '../answers/ownerCommands.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import { readRun } from '../runs.ts';
import { startOwnerGates } from '../startOwnerGates.ts';
import { runStatus } from '../stateMachine.ts';
import { chatGateStore } from './chatGateStore.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

let sent: unknown[];

beforeEach(() => {
  sent = [];
  // `startOwnerGates` returns its own undo, which runs when the test finishes.
  onTestFinished(startOwnerGates());
  useTool({
    name: 'send_offer',
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    async execute(input) {
      sent.push(input);
      return { sent: true };
    },
  });
});

/**
 * Queues one model reply that calls the tool; nothing is sent at this point.
 */
const callSendOffer = () => models.reply({ calls: [{ name: 'send_offer', input: { to: 'Ada' } }] });

describe('a chat whose agent wants to send something', () => {
  // Each row holds a name, the owner's answer and the inputs that the tool should have received.
  test.each<[string, Record<string, unknown>, unknown[]]>([
    ['sends what the owner approves', { action: 'approve' }, [{ to: 'Ada' }]],
    [
      'sends it as the owner has changed it',
      { action: 'approve', editedArgs: { to: 'Grace' } },
      [{ to: 'Grace' }],
    ],
    ['sends nothing that the owner declines', { _cancelled: true }, []],
  ])('%s', async (_case, answer, expected) => {
    callSendOffer();
    // The second reply is for the turn after the tool call has been settled, whether by sending or
    // by declining.
    models.reply('That is all.');
    const end = t.ask('Send the offer');
    const { inputId } = await t.next('ui_panel');
    expect(t.runtime.liveChat(SESSION)?.pendingPanel).toMatchObject({ inputId, panelType: 'tool_approval' });
    expect(chatGateStore.getPending(SESSION)).toHaveLength(1);
    // True means that a waiter took the answer.
    expect(t.runtime.provideInput(inputId, JSON.stringify(answer), SESSION)).toBe(true);
    expect(await end).toMatchObject({ type: 'complete', content: 'That is all.' });
    expect(sent).toEqual(expected);
    // The question is used up, so a late approval is refused.
    expect(t.runtime.provideInput(inputId, '{"action":"approve"}', SESSION)).toBe(false);
  });

  test('tells the owner after a restart that the question is closed', async () => {
    callSendOffer();
    const end = t.ask('Send the offer');
    const { inputId } = await t.next('ui_panel');
    // Quitting while the question is open ends the chat as stopped, not as failed.
    await t.runtime.shutdown();
    expect(await end).toMatchObject({ type: 'complete', stopped: true });

    // Starting the gates again, with a new runtime below, plays the restart; the database stays
    // the same.
    onTestFinished(startOwnerGates());
    const next = new AgentRuntime();
    expect(next.provideInput(inputId, '{"action":"approve"}', SESSION)).toBe(false);
    // Nothing was sent, and the chat no longer has an open question.
    expect([sent, chatGateStore.getPending(SESSION)]).toEqual([[], []]);
  });
});

describe('a run that was interrupted at a question', () => {
  let running: ReturnType<typeof startRealEngine>;
  // Stores the newest engine in `running`, so `afterEach` stops the one that was started last.
  const start = () => (running = startRealEngine()).engine;
  afterEach(() => running.stop());

  const humanApproval = { title: 'Offer', instructions: 'Check the name' };
  const steps = [
    { id: 'price', title: 'Find the price', toolName: 'find_price' },
    { id: 'send', title: 'Send the offer', toolName: 'send_offer', humanApproval },
  ];

  // The last column holds the replies that the model gives before it wants to send. The workflow
  // case first finds the price and marks that step done, so the interruption falls in its second
  // step.
  test.each<[string, Partial<typeof workflowRuns.$inferInsert>, Part[]]>([
    ['an agent', {}, []],
    [
      'a workflow that had reached its second step',
      { playbookSnapshot: { planData: { steps } } },
      [
        { calls: [{ name: 'find_price', input: {} }] },
        { calls: [{ name: 'update_plan', input: { index: 0, status: 'done' } }] },
      ],
    ],
  ])('sends once, with the answer that was given in between: %s', async (_case, fields, before) => {
    useTool({ name: 'find_price', execute: async () => 40 });
    // The real `update_plan` is used here, since the workflow case depends on its effect on the
    // plan.
    const updatePlan = builtInTools({}).find(({ name }) => name === 'update_plan');
    if (updatePlan) useTool(updatePlan);
    for (const part of before) models.reply(part);
    callSendOffer();
    const policy = { profile: 'internal', autoRetryAllowed: true, maxVerifierRetries: 0 };
    const runId = storeQueuedRun({
      model: 'claude-sonnet-4-6',
      inputs: {
        quickTaskPrompt: 'Send the offer',
        [RETRY_POLICY_INPUT_KEY]: policy,
        roomPendingFollowups: [{ content: 'In a friendly tone', state: 'queued' }],
      },
      ...fields,
    });
    start().startRun(runId);
    await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'), 5000);
    // Read before the stop, because the stored answer below must name this very question.
    const inputId = String(readRun(runId)?.pendingInput?.inputId);
    await running.stop();
    expect(runStatus(runId)).toBe('interrupted');
    // A follow-up that was already queued with the run has to be in the first request to the
    // model.
    expect(JSON.stringify(models.requests[0]?.body)).toContain('In a friendly tone');

    const engine = start();
    const answer = '{"action":"approve"}';
    // Written straight to the table, like an answer given while no engine is running.
    getDb()
      .insert(runCommands)
      .values({ id: 'a', runId, type: 'provide_input', payload: { inputId, answer }, createdAt: timestamp() })
      .run();
    // False, because nobody waits in the new engine yet; the stored command has to carry the
    // answer over.
    expect(engine.provideInput(runId, inputId, answer)).toBe(false);
    // It has not heard of a result, so the agent calls again.
    callSendOffer();
    models.reply('Sent.');
    engine.resumeRun(runId);
    await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
    // The model asked for the call twice, yet one offer went out: the first call was still waiting
    // for approval when the engine stopped.
    expect(sent).toEqual([{ to: 'Ada' }]);
  });

  test('still hears what the owner told it in between', async () => {
    callSendOffer();
    const runId = storeQueuedRun({ model: 'claude-sonnet-4-6' });
    start().startRun(runId);
    await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'), 5000);
    // Sent while the run still waits, so the first engine stops before the agent has heard it.
    steerRun({ runId, message: 'Do not write to Ada' });
    await running.stop();

    models.reply('I have not.');
    start().resumeRun(runId);
    await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
    // The last request is the one made after the resume.
    expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Do not write to Ada');
    // The message is also marked as consumed, so it does not remain open for a later resume.
    expect(getDb().select().from(runCommands).get()?.consumedAt).not.toBeNull();
  });
});
