/*
 * Drives the runs router as the owner would, with a real engine, a test database and scripted
 * agents in place of a model. The engine works on after a call has returned, so tests wait for a
 * status in the database before they act, then check rows, audit events or progress. The script,
 * the engine, the audit list and the undo functions are shared and set afresh before each test. A
 * restart is played by shutting the engine down and providing a new one over the same database.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { storeNamedCredential } from '#main/connections/index.ts';
import { type AgentTask } from '#main/contracts/agents.ts';
import { keychain } from '#main/contracts/desktop.ts';
import {
  type AuditEvent,
  getDb,
  playbooks,
  runCommands,
  runPlanState,
  runSteps,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { insertRunCommand } from '#main/engine/answers/insertRunCommand.ts';
import { createExecutionEngine } from '#main/engine/createExecutionEngine.ts';
import {
  createScriptedRuntime,
  provideScriptedAgents,
  storeQueuedRun,
  type AgentScript,
} from '#main/engine/engine.fixture.ts';
import {
  listCommittedSends,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
} from '#main/engine/outward/sendRecords.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { readRun } from '#main/engine/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { standIn } from '#tests/support/standIn.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { playbooksRouter } from './playbooks.ts';
import { runsRouter } from './runs.ts';

useTestDatabase();

const runs = runsRouter.createCaller({});
const audited: AuditEvent[] = [];
let script: AgentScript;
let engine: ExecutionEngine;
/**
 * Undo functions, called from the front. What covers an earlier provision is added with unshift,
 * so that it is taken back first.
 */
let withdraw: (() => void)[] = [];

beforeEach(() => {
  audited.length = 0;
  script = async () => 'Done.';
  // The script is read when the engine creates a runtime, not now, so a test may still replace it
  // before it starts a run.
  engine = createExecutionEngine({ createRuntime: () => createScriptedRuntime(script) });
  // The agents read the script at each turn, for the same reason.
  withdraw = [
    provideScriptedAgents((turn) => script(turn)),
    provide(executionEngine, engine),
    replaceAuditTrail({
      auditStrict: () => null,
      auditLenient: (_workspaceId, event) => {
        audited.push(event);
        return null;
      },
    }),
  ];
});

afterEach(async () => {
  // The engine is stopped while it and its agents are still provided; taking those back first
  // would leave running turns without them.
  await executionEngine.shutdown();
  withdraw.forEach((takeBack) => takeBack());
});

/**
 * Stores a playbook and starts it. The given fields come last and so override the defaults.
 * Because the id is always 'p', a test that wants a second run calls runs.start itself.
 */
async function start(fields: Partial<typeof playbooks.$inferInsert> = {}): Promise<string> {
  const now = timestamp();
  const playbook = { id: 'p', workspaceId: 'w', name: 'Report', instructions: 'Write it.', createdAt: now };
  getDb()
    .insert(playbooks)
    .values({ ...playbook, defaultAgentId: '__assistant__', lastModified: now, ...fields })
    .run();
  // Returns once the run is started, not when it is done, so callers wait for the status they
  // need.
  return (await runs.start({ playbookId: 'p', workspaceId: 'w' })).runId;
}

/**
 * Reads the table anew on each call, which lets vi.waitFor poll it. Without such a run it gives
 * undefined.
 */
const statusOf = (runId: string) =>
  getDb()
    .select()
    .from(workflowRuns)
    .all()
    .find(({ id }) => id === runId)?.status;

/**
 * Settles only when the progress stream closes. Tests that watch a live run therefore keep the
 * promise and await it after they have made the run end.
 */
async function follow(runId: string): Promise<RunProgressEvent['type'][]> {
  const types: RunProgressEvent['type'][] = [];
  for await (const event of await runs.onProgress({ runId })) types.push(event.type);
  return types;
}

it('starts a run, and tells whoever watches it how it ends, also afterwards', async () => {
  // Does nothing until the script has been called and put the real one in its place, so the test
  // waits for the running step before it calls finish.
  let finish = () => {};
  script = () => new Promise((resolve) => (finish = () => resolve('Done.')));
  const runId = await start();
  const seen = follow(runId);
  await vi.waitFor(() => expect(statusOf(runId)).toBe('step_running'));
  finish();
  expect((await seen).at(-1)).toBe('run_completed');
  // Someone who comes after the end gets just the final event, and the stream closes.
  expect(await follow(runId)).toEqual(['run_completed']);
});

it('lets the owner approve a run, once however often he clicks', async () => {
  const runId = await start({ approvalRequired: true });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
  const stepId = getDb().select().from(runSteps).get()!.id;
  // Stands for a click already stored when the two calls below arrive, which makes three approvals
  // of one question.
  insertRunCommand({ runId, stepId, type: 'approve' });
  await runs.approve({ runId, stepId, approved: true, origin: 'room' });
  await runs.approve({ runId, stepId, approved: true });
  // Three approvals, one entry in the audit trail.
  expect(audited.map(({ action }) => action).filter((action) => action.startsWith('approval'))).toEqual([
    'approval.granted',
  ]);
  await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
  // The array has to match in length too, so this also proves that the repeated clicks added no
  // row.
  expect(getDb().select().from(runCommands).all()).toMatchObject([
    { dedupeKey: `${runId}:${stepId}:approve:0`, commandSeq: 1, consumedAt: expect.any(String) },
  ]);
});

it('stores the approval of a step that asks again after a stop', async () => {
  let turns = 0;
  // The first turn hangs until it is aborted and then fails; the second finishes at once.
  script = ({ signal }) =>
    ++turns === 1
      ? new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
      : Promise.resolve('Done.');
  const runId = await start({ approvalRequired: true });
  // Each round answers one question of the same step. The first is cut short by the pause, so the
  // resumed step asks again.
  for (const turn of [1, 2]) {
    await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
    await runs.approve({ runId, stepId: getDb().select().from(runSteps).get()!.id, approved: true });
    // Without this wait the pause could come before the approved turn has begun, and there would
    // be nothing to interrupt.
    await vi.waitFor(() => expect(turns).toBe(turn));
    if (turn === 1) executionEngine.pauseRun(runId);
    if (turn === 1) await runs.resume({ runId });
  }
  await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
  // The second approval has the same run, step and type as the first, yet must not be dropped as
  // its duplicate, or the run would wait forever.
  expect(getDb().select().from(runCommands).all()).toMatchObject([{ commandSeq: 1 }, { commandSeq: 2 }]);
});

/** The next process finds the run as this one has left it. */
async function restart(): Promise<void> {
  // The old engine has to stop first, so that two engines do not work on the same run.
  await executionEngine.shutdown();
  // Put in front, so that the new engine is withdrawn before the one it covers.
  withdraw.unshift(
    provide(executionEngine, createExecutionEngine({ createRuntime: () => createScriptedRuntime(script) })),
  );
}

/**
 * Takes the first row of the table, which is enough for tests with a single step.
 */
const onlyStep = () => getDb().select().from(runSteps).get()!;

it('takes a double click on the second question of a step as one approval', async () => {
  // The turn stays open until it is aborted, so the restart catches the approved step in the
  // middle of its work.
  script = ({ signal }) => new Promise((resolve) => signal.addEventListener('abort', () => resolve('')));
  const runId = await start({ approvalRequired: true });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
  const stepId = onlyStep().id;
  await runs.approve({ runId, stepId, approved: true });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('step_running'));
  await restart();
  await runs.resume({ runId });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));

  // Both clicks are stored without an await between them or before the check below, so the engine
  // gets no chance to use the first one in between. That is why consumedAt is still null.
  for (const _click of [1, 2]) insertRunCommand({ runId, stepId, type: 'approve' });
  expect(getDb().select().from(runCommands).all()).toMatchObject([{ commandSeq: 1 }, { consumedAt: null }]);
  // One entry for each of the two questions, although three approvals were given.
  expect(audited.filter(({ action }) => action === 'approval.granted')).toHaveLength(2);
});

it.each(['approves', 'resumes and approves'])(
  'delivers the result that the owner saw when he %s after a restart',
  async (how) => {
    // A second turn would answer 900 dollars, so the price in the output tells whether the agent
    // was asked again after the restart.
    const prices = ['100 dollars', '900 dollars'];
    script = async () => prices.shift()!;
    // With approvalMode 'after' the step runs first, and the owner is asked about its result.
    const runId = storeQueuedRun({ playbookSnapshot: { steps: [{ approvalMode: 'after' }] } });
    executionEngine.startRun(runId);
    await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
    await restart();
    // In the other case the approval reaches a run that the new engine has not yet been told to
    // resume.
    if (how !== 'approves') {
      await runs.resume({ runId });
      await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
    }
    await runs.approve({ runId, stepId: onlyStep().id, approved: true });
    await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
    // The owner approved 100 dollars; anything else would be a result he never saw.
    expect(JSON.stringify(getDb().select().from(workflowRuns).get()?.outputs)).toContain('100 dollars');
  },
);

it('lets no approval pass a result that did not exist when it was given', async () => {
  // The test holds the result back, so it can approve while the step is still running.
  const { promise: result, resolve: finish } = Promise.withResolvers<string>();
  script = () => result;
  const runId = storeQueuedRun({ playbookSnapshot: { steps: [{ approvalMode: 'after' }] } });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(statusOf(runId)).toBe('step_running'));
  await runs.approve({ runId, stepId: onlyStep().id, approved: true });
  finish('900 dollars');
  // The early approval must not count for the 900 dollars, so the run still stops to ask.
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
});

it("hands the owner's answer to the agent that asked", async () => {
  // The turn waits at ask until an answer arrives, then puts it into its result.
  script = async ({ ask }) => `Sent to ${await ask('ask_user', { question: 'To whom?' })}.`;
  const runId = await start();
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_input'));
  const inputId = String(getDb().select().from(workflowRuns).get()?.pendingInput?.inputId);
  // The same answer given twice is accepted without an error, but stored once, as the last check
  // shows. A different second answer is refused in the next test.
  for (const _click of [1, 2]) await runs.provideInput({ runId, inputId, answer: 'Ann' });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
  expect(JSON.stringify(getDb().select().from(workflowRuns).get()?.outputs)).toContain('Sent to Ann.');
  expect(getDb().select().from(runCommands).all()).toMatchObject([{ payload: { inputId, answer: 'Ann' } }]);
});

it('tells the owner of a decision that came too late to be used', async () => {
  script = async ({ ask }) => `Sent to ${await ask('ask_user', { question: 'To whom?' })}.`;
  // Waits until the run has asked, since the id of the question is not stored before that. The row
  // is picked by run id because this test has two runs.
  const waiting = async ({ runId }: { runId: string }) => {
    await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_input'));
    const run = getDb().select().from(workflowRuns).where(eq(workflowRuns.id, runId)).get();
    return { runId, inputId: String(run?.pendingInput?.inputId) };
  };
  const answered = await waiting({ runId: await start() });
  await runs.provideInput({ ...answered, answer: 'Ann' });
  // The first answer stands. Bob is told of the conflict rather than being ignored.
  await expect(runs.provideInput({ ...answered, answer: 'Bob' })).rejects.toMatchObject({ code: 'CONFLICT' });
  await vi.waitFor(() => expect(statusOf(answered.runId)).toBe('completed'));

  // The playbook is already stored by the first start, so only a new run is started.
  const cancelled = await waiting(await runs.start({ playbookId: 'p', workspaceId: 'w' }));
  await runs.cancel({ runId: cancelled.runId });
  await expect(runs.provideInput({ ...cancelled, answer: 'Ann' })).rejects.toThrow('This run has ended');
  const step = getDb().select().from(runSteps).where(eq(runSteps.runId, cancelled.runId)).get();
  // An approval of a cancelled run is refused with the same words as an answer to it.
  const late = runs.approve({ runId: cancelled.runId, stepId: step?.id ?? '', approved: true });
  await expect(late).rejects.toThrow('This run has ended');
});

it('cancels a run, and says so to whoever watches it', async () => {
  // This turn can end only through its abort signal, so the test also depends on the cancel
  // reaching the agent.
  script = ({ signal }) =>
    new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  const runId = await start();
  // Opened before the cancel, to see the event arrive live.
  const seen = follow(runId);
  await vi.waitFor(() => expect(statusOf(runId)).toBe('step_running'));
  await runs.cancel({ runId });
  expect((await seen).at(-1)).toBe('run_cancelled');
  expect(statusOf(runId)).toBe('cancelled');
});

it('stops telling a window that has gone', async () => {
  script = ({ signal }) => new Promise((resolve) => signal.addEventListener('abort', () => resolve('')));
  const runId = await start();
  const off = vi.spyOn(engine, 'off');
  // Leaving the loop closes the stream, as a closed window would, and its listener on the engine
  // must go with it. The run itself is still going then.
  for await (const _ of await runs.onProgress({ runId })) break;
  expect(off).toHaveBeenCalledTimes(1);
});

it('tells the owner before a run what keeps a playbook from running', async () => {
  // The draft is checked as it is, without being stored first.
  const draft = { instructions: 'Write it.', defaultAgentId: 'gone' };
  const report = await playbooksRouter.createCaller({}).validate({ workspaceId: 'w', draft });
  expect(report).toMatchObject({ ok: false, errors: [{ code: 'agent-not-found', fix: { view: 'agents' } }] });
});

it('briefs the agent with the playbook and its inputs, and keeps a secret among them from everybody', async () => {
  // Nothing else here provides a keychain, so its place among the undo functions does not matter.
  withdraw.push(provide(keychain, testKeychain()));
  storeNamedCredential('w', 'bank', 'key', 's3cr3t-value');
  const input = { kind: 'prompt', type: 'text', label: 'Key', required: false } as const;
  let task: AgentTask | undefined;
  // Keeps the task as the agent receives it, for the checks after the run.
  script = async (turn) => {
    task = turn.task;
    return 'All payments are in order.';
  };
  const runId = await start({
    instructions: 'Check the payments of {{today}}.',
    guardrails: ['Never be rude.'],
    inputs: [{ ...input, id: 'key', name: 'key', defaultValue: '{{credential:bank.key}}' }],
    planData: { steps: [], forbiddenActions: ['pay_bill', 'external_send'] },
  });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
  const run = await runs.getById({ id: runId });
  // The first ten characters of the start time are its year, month and day, which is what
  // {{today}} turns into.
  expect(task?.userMessage).toContain(`Check the payments of ${run?.startTime.slice(0, 10)}.`);
  // The agent sees the placeholder, not the value behind it.
  expect(task?.userMessage).toContain('- **key**: {{credential:bank.key}}');
  // The forbidden actions are split: external_send becomes a denied side effect, while pay_bill
  // goes to the list of denied tools.
  expect(task).toMatchObject({ deniedSideEffects: ['external_send'] });
  expect(task?.agentToolDenylist).toContain('pay_bill');
  // Looks for the beginning of the secret only, so a shortened copy in the run or the task would
  // be found as well.
  expect(JSON.stringify([run, task])).not.toContain('s3cr3t');
});

it('tells the agent of a run that goes on which steps it has done', async () => {
  const messages: (string | undefined)[] = [];
  script = async ({ task, call, signal }) => {
    await call('web_search', { query: 'bids' });
    // push returns the new length: 1 on the first turn, which then hangs until aborted, and 2 on
    // the resumed one, which finishes.
    if (messages.push(task.userMessage) > 1) return 'Three bids were found.';
    return new Promise((resolve) => signal.addEventListener('abort', () => resolve('')));
  };
  const planData = { id: 'plan', version: 1, steps: [{ id: 'find', goal: 'Find', toolName: 'web_search' }] };
  const runId = storeQueuedRun({ inputs: {}, playbookSnapshot: { instructions: 'Find bids.', planData } });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(messages).toHaveLength(1));
  // Marks the step as done. If such an entry is already there, the insert below leaves it alone.
  const step = { stepId: 'find', stepIndex: 0, state: 'observed', createdAt: timestamp() } as const;
  getDb()
    .insert(runPlanState)
    .values({ entryId: 'e', workspaceId: 'default', runId, planId: 'plan', planVersion: 1, ...step })
    .onConflictDoNothing()
    .run();
  await restart();
  await runs.resume({ runId });
  await vi.waitFor(() => expect(messages).toHaveLength(2));
  expect(messages[0]).not.toContain('Resuming');
  // The s flag lets the dots run across line breaks, from the heading down to the finished step.
  expect(messages[1]).toMatch(/## Resuming an interrupted run.*- \*\*find\*\*/s);
});

it('keeps the answers to two questions of one step apart', () => {
  const runId = storeQueuedRun();
  // Three answers to two questions: the repeated 'when' adds no row, while 'who' and 'when' each
  // keep their own, although they share a step.
  for (const inputId of ['who', 'when', 'when']) {
    insertRunCommand({ runId, stepId: 's', type: 'provide_input', payload: { inputId, answer: 'Yes' } });
  }
  expect(getDb().select().from(runCommands).all()).toMatchObject([{ commandSeq: 1 }, { commandSeq: 2 }]);
});

it('counts a run whose steps the owner has approved at once as approved by a person', async () => {
  const runId = await start({ approvalRequired: true });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
  // A double click here too is granted once, as the audit trail shows.
  for (const _click of [1, 2]) await runs.approveAll({ runId, stepId: onlyStep().id });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('completed'));
  expect(audited.filter(({ action }) => action === 'approval.granted')).toHaveLength(1);
  expect(audited.find(({ action }) => action === 'run.complete')?.details).toMatchObject({
    autonomyLevel: 'human_approved',
  });
});

it('passes notes on while somebody can read them, and says when nobody can', async () => {
  const runtime = createScriptedRuntime((turn) => script(turn));
  // Records the notes that reach the runtime, to compare them with the commands that are stored.
  const steer = vi.spyOn(runtime, 'steerRun');
  withdraw.unshift(standIn(agentRuntime, runtime));
  const runId = await start({ approvalRequired: true });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
  const stepId = onlyStep().id;
  for (const _twice of [1, 2]) await runs.steer({ runId, message: 'Shorter' });
  // Refused because the run still waits for approval; a step can be retried only after a failure.
  await expect(runs.retryStep({ runId, stepId, note: 'Early' })).rejects.toThrow('Only a run that failed');
  // Turning the step down makes the run fail, which ends steering and opens the way for a retry.
  await runs.approve({ runId, stepId, approved: false });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('failed'));
  await expect(runs.steer({ runId, message: 'Late' })).rejects.toThrow('has ended');
  await runs.retryStep({ runId, stepId, note: 'Again' });
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
  // Shorter is passed on twice but stored once, as the rows below show. Early and Late were
  // refused and appear in neither list.
  expect(steer.mock.calls.map(([, note]) => note)).toEqual(['Shorter', 'Shorter', 'Again']);
  expect(getDb().select().from(runCommands).all()).toMatchObject([
    { type: 'steer', payload: { message: 'Shorter' } },
    { type: 'reject' },
    { type: 'steer', payload: { message: 'Again' } },
  ]);
});

it('does anew what was left lying for days, with what that run was given', async () => {
  const old = await start({ approvalRequired: true });
  await vi.waitFor(() => expect(statusOf(old)).toBe('awaiting_approval'));
  // A run that is merely waiting for approval cannot be started again.
  await expect(runs.startAgain({ runId: old })).rejects.toThrow('can no longer be started again');
  const inputs = { ...readRun(old)?.inputs, customer: 'Dana', _heldBack: true };
  // Sets the interrupted state by hand, together with one ordinary input and one that must not be
  // carried over.
  getDb().update(workflowRuns).set({ status: 'interrupted', inputs }).where(eq(workflowRuns.id, old)).run();
  const sent = { tool: 'gmail_send', addressee: 'books@example.com' };
  // The record belongs to the old run's stream, so the new run can know of the mail only if it is
  // handed over.
  const key = { stream: runSendStream(old), keyHash: 'k' };
  recordSendPending('w', key, sent);
  recordSendCommitted('w', key, sent);
  const again = () => runs.startAgain({ runId: old });
  // Both presses are under way at once and must end in the same new run, not in two.
  const [{ runId }, pressedTwice] = await Promise.all([again(), again()]);
  expect(pressedTwice).toMatchObject({ runId });
  expect(statusOf(old)).toBe('cancelled');
  // Else the same people would get it a second time.
  expect(listCommittedSends('w', runId)).toMatchObject([sent]);
  expect(readRun(runId)).toMatchObject({ inputs: { customer: 'Dana' }, triggerKind: 'manual' });
  // The customer is carried over, but this mark is dropped.
  expect(readRun(runId)?.inputs).not.toHaveProperty('_heldBack');
  // The approval is asked for afresh in the new run.
  await vi.waitFor(() => expect(statusOf(runId)).toBe('awaiting_approval'));
});

it('says before a start that it would be refused', async () => {
  // The playbook is stored before its start is refused, so the preflight below finds it and
  // reports it as blocked.
  await expect(start({ defaultAgentId: 'gone' })).rejects.toThrow(/agent/i);
  expect(await runs.preflight({ playbookId: 'p', workspaceId: 'w' })).toMatchObject({ status: 'blocked' });
});
