import { afterEach, expect, test, vi } from 'vitest';
import { mcpBridge, type CachedTool } from '#main/connections/index.ts';
import { executionEngine, type ExecutionEngine, type RunProgressListener } from '#main/contracts/engine.ts';
import type { ChatGate, GateOutcome, InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, playbooks, runSteps, timestamp, workflowRuns } from '#main/db/index.ts';
import { hasWorkReadOutside, markWork } from '#main/lib/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { activateTools } from './activateTools.ts';
import { coerceStep } from './coerceStep.ts';
import { healthCheckConnection } from './healthCheckConnection.ts';
import { reportProgress } from './reportProgress.ts';
import { requestReview } from './requestReview.ts';
import { runPlaybook } from './runPlaybook.ts';

useTestDatabase();
/**
 * Holds the undo functions of provided services until the test is over.
 */
const takeBack: (() => void)[] = [];
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // splice(0) empties the list as it hands out its entries, so no undo runs a second time after a
  // later test.
  for (const undo of takeBack.splice(0)) undo();
});

/**
 * The default context is made anew for each call that passes none. A test that looks at the trace
 * or at what was emitted therefore has to make its own and pass it in.
 */
const call = async (tool: ToolDefinition, input: object, context = toolContext()) =>
  (await tool.execute({ ...input }, context)) as Record<string, unknown>;
const createdAt = timestamp();

// The rows fix the order of choice: a text is trimmed, a blank name gives way to the title, and
// the title wins over the text. An object with none of these is written as JSON, and null becomes
// an empty text.
test.each([
  [' Write ', 'Write'],
  [{ name: ' ', title: 'Write', text: 'no' }, 'Write'],
  [{ id: 1 }, '{"id":1}'],
  [3, '3'],
  [null, ''],
])('%j as a step of a plan is "%s"', (item, expected) => expect(coerceStep(item)).toBe(expected));

test('progress is shown at once and kept with the step that runs', async () => {
  getDb()
    .insert(workflowRuns)
    .values({ id: 'run', workspaceId: 'w', agentId: 'a', startTime: createdAt })
    .run();
  // One step is done and one is running, so the test can tell whether progress lands on the right
  // one. The running step already has an output that must survive.
  getDb()
    .insert(runSteps)
    .values([
      { id: 's1', runId: 'run', name: 'One', type: 'action', status: 'completed' },
      { id: 's2', runId: 'run', name: 'Two', type: 'action', status: 'running', output: { text: 'kept' } },
    ])
    .run();
  const context = toolContext({ runId: 'run' });
  // The percentage is given as a text on purpose: the trace below must hold the number 50.
  await call(reportProgress, { summary: 'Half', percentComplete: '50' }, context);
  await call(reportProgress, { summary: 'Done', phase: 'end' }, context);
  expect(context.trace).toEqual([
    { type: 'progress', summary: 'Half', percentComplete: 50 },
    { type: 'progress', summary: 'Done', phase: 'end' },
  ]);
  const [first, second] = getDb().select().from(runSteps).all();
  // The completed step must stay untouched.
  expect(first?.output).toBeNull();
  // Both reports are kept in the order of the calls, beside the text that was there before. The
  // time is only checked to be a string, because it differs from run to run.
  expect(second?.output).toMatchObject({
    text: 'kept',
    checkpoints: [{ summary: 'Half' }, { summary: 'Done', phase: 'end', timestamp: expect.any(String) }],
  });
});

/** An engine whose runs end with the event as soon as they start. */
function provideRuns(end: RunProgressEvent | null) {
  // Exposed to the tests, which check by its size that the tool has taken its listener off again.
  const listeners = new Set<RunProgressListener>();
  const prepareRun = vi.fn<ExecutionEngine['prepareRun']>(async () => ({ runId: 'run' }));
  const engine: Partial<ExecutionEngine> = {
    prepareRun,
    // The channel is ignored, as a test has one run at a time.
    on: (_channel, listener) => void listeners.add(listener),
    off: (_channel, listener) => void listeners.delete(listener),
    // Calls the listeners before it returns, so a tool that began to listen only after the start
    // would never see the end. With null the run goes on without an end, which lets a test stop
    // the turn while it waits.
    startRun: () => listeners.forEach((listen) => end && listen(end)),
  };
  // provide gives back the function that undoes it, which afterEach then calls.
  takeBack.push(provide(executionEngine, engine as ExecutionEngine));
  // Two playbooks share a name but not a workspace: "p" is in the workspace of the test context
  // and "other" is not.
  const owned = { createdAt, lastModified: createdAt, name: 'Weekly report' };
  getDb()
    .insert(playbooks)
    .values([
      { ...owned, id: 'p', workspaceId: 'w' },
      { ...owned, id: 'other', workspaceId: 'x' },
    ])
    .run();
  return { prepareRun, listeners };
}

// Paused and interrupted runs share one answer, since the tool gives up waiting on both. Only the
// completed run brings a cost, here 0.4.
test.each<[RunProgressEvent, object]>([
  [
    { type: 'run_completed', runId: 'run', totalCost: 0.4 },
    { status: 'completed', costUsd: 0.4 },
  ],
  [
    { type: 'run_failed', runId: 'run', error: 'x' },
    { status: 'failed', costUsd: 0 },
  ],
  [
    { type: 'run_paused', runId: 'run' },
    { status: 'paused', costUsd: 0 },
  ],
  [
    { type: 'run_interrupted', runId: 'run' },
    { status: 'paused', costUsd: 0 },
  ],
])('a playbook that ends with %j answers %j', async (end, outcome) => {
  const { prepareRun, listeners } = provideRuns(end);
  const context = toolContext();
  const answer = await call(runPlaybook, { playbookId: 'p', inputs: { week: 3 } }, context);
  // No row for the run is stored in this test, so the exact comparison also shows that no problem
  // is reported.
  expect(answer).toEqual({ runId: 'run', playbookName: 'Weekly report', ...outcome });
  // The stored playbook names no default agent, so the agent of the task has to step in.
  expect(prepareRun.mock.lastCall).toMatchObject([{ agentId: 'agent', inputs: { week: 3 } }]);
  expect(context.trace.map(({ type }) => type)).toEqual(['run_started', 'run_completed_event']);
  // A finished call must leave no listener behind on the engine.
  expect(listeners.size).toBe(0);
});

test('a run that an agent starts has read what the agent has read', async () => {
  provideRuns({ type: 'run_completed', runId: 'run', totalCost: 0 });
  // The first call is the control: the chat has not been marked yet, so its run must not be marked
  // either.
  await call(runPlaybook, { playbookId: 'p' });
  expect(hasWorkReadOutside('run')).toBe(false);
  // "chat" is the scope that the default context resolves to. From here on a run started from it
  // takes over the mark.
  markWork('w', 'chat');
  await call(runPlaybook, { playbookId: 'p' });
  expect(hasWorkReadOutside('run')).toBe(true);
});

test('a playbook whose run has missed its work is not reported as done', async () => {
  provideRuns({ type: 'run_completed', runId: 'run', totalCost: 0 });
  const error = 'The run stopped before its last step was done.';
  const run = { id: 'run', workspaceId: 'w', agentId: 'agent', startTime: createdAt };
  // The stored error is what matters here. The event says completed, and the answer must carry
  // both that status and the error as its problem.
  getDb()
    .insert(workflowRuns)
    .values({ ...run, status: 'completed_with_errors', error })
    .run();
  expect(await call(runPlaybook, { playbookId: 'p' })).toMatchObject({ status: 'completed', problem: error });
});

test('a playbook that cannot run says why, and a stopped turn no longer waits', async () => {
  // Null keeps the run open, which the last part of this test needs. The two calls before it end
  // sooner, at the lookup and at the preparation.
  const { prepareRun, listeners } = provideRuns(null);
  expect(await call(runPlaybook, { playbookId: 'other' })).toEqual({ error: 'Playbook not found: other' });
  // Fails a single call; the next one gets a run again.
  prepareRun.mockRejectedValueOnce(new Error('Gmail is not connected'));
  expect(await call(runPlaybook, { playbookId: 'p' })).toEqual({
    error: 'Cannot run "Weekly report": Gmail is not connected',
  });
  const turn = new AbortController();
  const waiting = call(runPlaybook, { playbookId: 'p' }, { ...toolContext(), signal: turn.signal });
  // The tool prepares the run asynchronously first. Waiting for its listener makes sure that the
  // abort meets a turn that is already waiting and not one that has yet to begin.
  await vi.waitFor(() => expect(listeners.size).toBe(1));
  turn.abort(new Error('stopped'));
  // The reason given to abort is the very error that the call throws.
  await expect(waiting).rejects.toThrow('stopped');
  expect(listeners.size).toBe(0);
});

test('tools are taken up by their names or for a purpose, also built-in ones, and what is missing is said', async () => {
  const tool = (name: string) => ({ name, description: name }) as CachedTool;
  const tools = [tool('mcp_a_gmail_search')];
  // Gives the same result whatever is asked for, so the tests below must check the arguments apart
  // from the answer.
  const resolve = vi.spyOn(mcpBridge, 'resolveToolsByName').mockReturnValue({ tools, notFound: ['gone'] });
  const found = [{ name: 'gmail_search', description: 'Searches mail', connectionId: 'a', score: 1 }];
  vi.spyOn(mcpBridge, 'searchToolsCatalog').mockReturnValue(found);
  // onCall lists built-in tools that are not taken up yet. Their descriptions are worded to share
  // words with the purposes used below.
  const context = {
    ...toolContext(),
    onCall: [
      { name: 'get_costs', description: 'What the models have cost' },
      { name: 'request_review', description: 'Have the owner look at what was done' },
    ],
  };
  expect(await call(activateTools, { tools: ['mcp_a_gmail_search', 'gone'] }, context)).toMatchObject({
    activated: [{ name: 'mcp_a_gmail_search' }],
    not_available: ['gone'],
  });
  // The prefix with the connection is taken off before the lookup, so "mcp_a_gmail_search" is
  // asked for as "gmail_search". A name without the prefix goes through as it is.
  expect(resolve).toHaveBeenLastCalledWith(['gmail_search', 'gone'], 'action');

  const taken = vi.spyOn(context, 'takeUp');
  await call(activateTools, { purpose: 'what did the models cost' }, context);
  // Only the tool that fits the purpose is taken up; request_review stays where it was.
  expect(taken.mock.lastCall?.[0]).toEqual(['get_costs']);

  // A tool that shares a word with the purpose is named, and costs the next questions nothing.
  expect(
    await call(activateTools, { purpose: 'look into the calendar for a free hour' }, context),
  ).toMatchObject({
    activated: [],
    other_tools: ['request_review', 'get_costs'],
  });
  // takeUp is still called, but with two empty lists, so nothing was added.
  expect(taken.mock.lastCall).toEqual([[], []]);

  // The room for it is called otherwise, and is named all the same.
  expect(await call(activateTools, { purpose: "look after the owner's mail" }, context)).toMatchObject({
    activated: [],
    other_tools: expect.arrayContaining(['get_costs']),
    other_rooms: expect.arrayContaining(['Inbox Triage']),
  });

  // From here neither the names nor the catalog yield a tool, which leaves only services that
  // could be connected.
  resolve.mockReturnValue({ tools: [], notFound: [] });
  vi.spyOn(mcpBridge, 'searchToolsCatalog').mockReturnValue([]);
  expect(await call(activateTools, { purpose: 'post a message to Slack' }, context)).toMatchObject({
    activated: [],
    could_be_connected: [{ service: 'Slack' }, { service: 'Browser' }],
    note: expect.stringContaining('Settings > Connections'),
  });

  // The service that holds the mail is called otherwise, too.
  expect(await call(activateTools, { purpose: 'remind whoever has not paid' }, context)).toMatchObject({
    other_services: expect.arrayContaining(['Google Workspace', 'Microsoft 365', 'QuickBooks']),
  });

  // What was at hand before is not news, and passes for the answer only where it does what was asked.
  resolve.mockReturnValue({ tools, notFound: [] });
  // Stands for a takeUp that finds the tool already in the list of the turn. The tool does mail,
  // so a request for Slack must still end with the hint to connect something.
  taken.mockReturnValue(tools);
  expect(await call(activateTools, { purpose: 'post a message to Slack' }, context)).toMatchObject({
    activated: [],
    note: expect.stringContaining('Settings > Connections'),
  });
  // Now the catalog finds the mail tool for a purpose that it does serve, so it is named as being
  // in the list already and still not as activated.
  vi.spyOn(mcpBridge, 'searchToolsCatalog').mockReturnValue(found);
  const answer = await call(activateTools, { purpose: 'search the mail' }, context);
  expect(answer).toMatchObject({ activated: [], in_your_list_already: ['mcp_a_gmail_search'] });
  // Neither tools nor a purpose is given, and that must come back as an error in the answer
  // instead of being thrown.
  expect(await call(activateTools, { names: ['x'] }, context)).toMatchObject({ error: expect.any(String) });
});

// The four rows cover plain words, a JSON decision, a cancelled panel and no answer in time.
test.each<[GateOutcome, object]>([
  [
    { resolved: true, answer: 'Send it' },
    { decision: 'continue', answer: 'Send it' },
  ],
  [
    { resolved: true, answer: '{"decision":"reject","answer":"No"}' },
    { decision: 'reject', answer: 'No' },
  ],
  [
    { resolved: true, answer: '{"_cancelled":true}' },
    { decision: 'cancelled', answer: '' },
  ],
  [
    { resolved: false, reason: 'timed_out' },
    { decision: 'no_response', answer: '' },
  ],
])('a question to the owner that ends with %j answers %j', async (outcome, expected) => {
  // Storing and emitting write to one list, which is what makes their order comparable.
  const steps: string[] = [];
  const gates: ChatGate[] = [];
  const context = toolContext();
  context.emit = ({ type }: AgentEvent) => void steps.push(type);
  context.inputGate = {
    openDurableChatGate: (gate: ChatGate) => {
      gates.push(gate);
      steps.push('stored');
    },
    resolveInputGate: async () => outcome,
  } as Partial<InputGates> as InputGates;
  const ask = () => call(requestReview, { question: 'Send?', options: ['Yes', ' '], inputId: 'q' }, context);
  expect(await ask()).toEqual(expected);
  // Asked twice with the same "q", for the check of the ids at the end.
  await ask();
  // The first three entries belong to the first call. If the panel came before the gate was
  // stored, a restart between the two could lose the question.
  expect(steps.slice(0, 3)).toEqual(['step_signal', 'stored', 'ui_panel']);
  // The blank option must not reach the owner.
  expect(gates[0]).toMatchObject({ sessionId: 'chat', props: { question: 'Send?', options: ['Yes'] } });
  expect(gates[0]?.inputId).not.toBe(gates[1]?.inputId);
});

test('what nobody is there to decide is left undone', async () => {
  const context = toolContext({ unattended: true });
  const answer = await call(requestReview, { question: 'Send?' }, context);
  expect(answer).toEqual({
    decision: 'leave_undone',
    answer: 'Nobody is there. Leave it undone.',
    heldBack: true,
  });
  // Just the signal was sent. A second event would be a panel that nobody answers.
  expect(context.emitted).toHaveLength(1);
});

test('the health of a connection is looked up by its name and remembered for a while', async () => {
  // Only Date is replaced, so that the test can move the clock while promises and real timers go
  // on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  // The workspace of this row is not that of the test context, and the tool must find the
  // connection all the same.
  const connection = {
    id: 'c',
    workspaceId: 'default',
    name: 'Gmail',
    type: 'x',
    createdAt,
    config: {} as never,
  };
  getDb()
    .insert(connections)
    .values({ ...connection, status: 'connected' })
    .run();
  const degraded = vi.spyOn(mcpBridge, 'isServiceDegraded').mockReturnValue(false);
  const check = (name: string, refresh?: boolean) => call(healthCheckConnection, { name, refresh });
  expect(await check('Gmail')).toMatchObject({ status: 'ok', cacheHit: false });
  // The bridge changes its mind, yet the next check must still say ok, because it answers from
  // what was remembered. The name in small letters has to hit the same entry.
  degraded.mockReturnValue(true);
  expect(await check('gmail')).toMatchObject({ status: 'ok', cacheHit: true });
  // Asking for a refresh passes over the remembered answer.
  expect(await check('gmail', true)).toMatchObject({ status: 'degraded', cacheHit: false });
  getDb().update(connections).set({ status: 'needs_reauth' }).run();
  // After a minute the remembered answer no longer counts, so the new status of the row comes
  // through without a refresh.
  vi.advanceTimersByTime(60_000);
  expect(await check('gmail')).toMatchObject({ status: 'down', reason: expect.stringContaining('Sign in') });
  expect(await check('CRM')).toMatchObject({ reason: 'No connection named "CRM" in this workspace.' });
});
