/*
 * Puts calls through mcpDispatchTool to a small server process that writes down what reaches it,
 * and compares that with what the owner was asked. Some tests run the tool directly through
 * call(), with an input gate that collects its questions in panels and takes its replies from
 * answers. Others script the model's replies, start a real engine, wait for a run to stop with
 * question() and answer through provideInput. What was sent or is in doubt is kept in the
 * database, so it carries over between calls with separate traces and between two engines in one
 * test.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import {
  type AuditEvent,
  chatSessions,
  connections,
  getDb,
  memoryItems,
  playbooks,
  programRoomActionDecisions,
  runSteps,
  setAppSetting,
  upsertSetting,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import type { AgentTask, RoomScope } from '#main/contracts/agents.ts';
import { keychain } from '#main/contracts/desktop.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { programRooms, roomAuthority } from '#main/rooms/directory/index.ts';
import { agentRuntime, QUIT_REASON } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { type ToolExecutionContext, toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { HELD_BACK_INPUT_KEY, hasHeldBack } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { standIn, type StandIns } from '#tests/support/standIn.ts';
import { answerRun, resumeRun, retryStep } from '../answers/ownerCommands.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { chatGateStore } from '../gates/chatGateStore.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { addHook, hookOf } from '../triggers/triggers.fixture.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';
import {
  chatSendStream,
  listPendingSends,
  recordSendCommitted,
  recordSendPending,
  runSendStream,
} from './sendRecords.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * The names decide how a call is treated: find_invoices runs unasked, create_invoice is a write
 * that needs a yes, and send_invoice is a message to people.
 */
const tools = ['find_invoices', 'create_invoice', 'send_invoice'];
/** The owner has let agents write to them before. */
const CUSTOMERS = ['ada', 'ada@a.org', 'bob@b.org', 'eve@a.org'];
/**
 * New for each test. It holds the server's script and, beside it, the file that the script appends
 * its calls to.
 */
let folder: string;
/**
 * The questions put to the owner through inputGate, in order, as the props that their panel would
 * get.
 */
let panels: AgentEventOf<'ui_panel'>['props'][];
/** What the owner answers next; nobody answers when there is none. */
let answers: object[];

/** A service outside that writes down what it did, and can stop before it says so. */
const SERVICE = `(name, input) => {
  const { appendFileSync } = process.getBuiltinModule('node:fs');
  appendFileSync(new URL('calls', import.meta.url), name + ' ' + JSON.stringify(input) + '\\n');
  if (input.crash) process.exit(1);
  if (input.stall) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  return [{ id: 7, ...input }];
}`;
/**
 * One line for each call that has reached the server, such as create_invoice {"to":"Ada"}. The
 * file only comes into being with the first call, so a missing one means that nothing was sent.
 */
const calls = () => {
  const file = join(folder, 'calls');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
};

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-dispatch-'));
  panels = [];
  answers = [];
  onTestFinished(provide(keychain, testKeychain()));
  onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
  const config: ConnectionConfig = {
    transport: 'stdio',
    command: process.execPath,
    args: [writeSmallServer(folder, tools, SERVICE)],
    env: {},
  };
  addConnection('c1', config, { name: 'Books', status: 'connected' });
  await mcpBridge.connect('c1', config);
  // A stream of its own keeps these rows from passing for something that the chat or run under
  // test has sent. Just the people in them matter.
  const earlier = { stream: runSendStream('earlier'), keyHash: '1' };
  for (const workspaceId of ['w', 'default']) {
    recordSendPending(workspaceId, earlier, { tool: 'send_invoice', people: CUSTOMERS });
    recordSendCommitted(workspaceId, earlier, { tool: 'send_invoice' });
  }
});
// The server is let go before its folder is removed, because its script and its list of calls lie
// in there.
afterEach(async () => {
  vi.restoreAllMocks();
  await mcpBridge.disconnectAll();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Plays the owner. Opening a gate notes the question, and resolving one uses up the next entry of
 * answers, so two questions need two entries. With none left it reports a timeout, which is how a
 * test leaves a question unanswered.
 */
const inputGate: Partial<InputGates> = {
  openDurableChatGate: ({ props }) => void panels.push(props),
  async resolveInputGate() {
    const answer = answers.shift();
    return answer
      ? { resolved: true, answer: JSON.stringify(answer) }
      : { resolved: false, reason: 'timed_out' };
  },
};

/**
 * One mock for the whole file, so a test that counts its calls clears it first.
 */
const noteDeclined = vi.fn();

/** A turn of its own, as after a restart, unless it is given one. */
const call = (
  tool: string,
  input: Record<string, unknown>,
  task: Partial<AgentTask> = {},
  trace: AgentEvent[] = [],
  signal?: AbortSignal,
) => {
  // The given task is spread last and can replace the session or add a runId. Without either, the
  // call belongs to the chat "chat" and the owner counts as present.
  const context: Partial<ToolExecutionContext> = {
    workspaceId: 'w',
    task: { type: 'chat', workspaceId: 'w', agentId: 'sam', sessionId: 'chat', ...task },
    emit: () => {},
    trace,
    signal,
    inputGate: inputGate as InputGates,
    toolCallName: `mcp_c1_${tool}`,
    noteDeclined,
  };
  return mcpDispatchTool.execute(input, context as ToolExecutionContext);
};

const approve = { action: 'approve' };
/**
 * Two calls with this task and separate traces stand for one run that is carried out a second
 * time.
 */
const inRun = { runId: 'run' };

describe('the owner', () => {
  test('is asked about what has consequences, and only about that', async () => {
    expect(await call('find_invoices', { q: 'Ada' })).toEqual([{ id: 7, q: 'Ada' }]);
    expect(panels).toEqual([]);
    answers = [approve];
    expect(await call('create_invoice', { to: 'Ada' })).toEqual([{ id: 7, to: 'Ada' }]);
    expect(panels).toMatchObject([
      { toolName: 'mcp_c1_create_invoice', args: { to: 'Ada' }, connectionName: 'Books' },
    ]);
    noteDeclined.mockClear();
    answers = [{ _cancelled: true }];
    expect(await call('create_invoice', { to: 'Bob' })).toMatchObject({
      error: 'Tool call "create_invoice" was rejected by the user.',
    });
    // By now answers is empty, so this question times out, whereas the one before it was declined.
    expect(await call('create_invoice', { to: 'Bob' })).toMatchObject({ error: expect.any(String) });
    // The lookup and the approved write. Neither the declined call nor the unanswered one got
    // through.
    expect(calls()).toHaveLength(2);
    // The second time nobody answered.
    expect(noteDeclined).toHaveBeenCalledOnce();
  });

  // The number says how many calls get through with nobody there. A permission for send_invoice
  // does not cover create_invoice, so the last row expects 0, and no panel either, since there is
  // nobody to see one.
  test.each<[string, Partial<AgentTask>, number]>([
    ['all tools', { autoApproveTools: true }, 1],
    ['this tool', { autoApprovedToolNames: ['create_invoice'] }, 1],
    ['another tool', { autoApprovedToolNames: ['send_invoice'] }, 0],
  ])('need not be there once he has allowed %s', async (_case, task, expected) => {
    await call('create_invoice', { to: 'Ada' }, { ...task, unattended: true });
    expect([calls().length, panels]).toEqual([expected, []]);
  });

  test('is asked before a message tells a secret, whatever he has allowed', async () => {
    const secretsAccessed = new Map([['s3cr3t-value', '[REDACTED:books/key]']]);
    const allowed = { autoApproveTools: true, secretsAccessed };
    // A secret in a login field passes under the general permission. The same value inside a line
    // of text does not, and brings up a question even though autoApproveTools is set.
    await call('send_invoice', { to: 'Ada', login: { apiKey: 's3cr3t-value' } }, allowed);
    expect(panels).toEqual([]);
    answers = [{ _cancelled: true }];
    await call('send_invoice', { to: 'Eve', lines: ['The key is s3cr3t-value.'] }, allowed);
    expect(panels).toMatchObject([{ forceConfirm: true, args: { to: 'Eve' } }]);
    expect(calls()).toHaveLength(1);
  });

  test('changes the arguments without seeing the secrets in them', async () => {
    // The owner gets the placeholder and hands it back as it was. The real value is put in its
    // place just for the call itself, and the key is not listed among the changes, because he has
    // left it alone.
    answers = [{ action: 'approve', editedArgs: { to: 'Grace', key: '[REDACTED:books/key]' } }];
    const secretsAccessed = new Map([['s3cr3t-value', '[REDACTED:books/key]']]);
    // The call rewrites this event: it begins with an empty input and ends with the one that was
    // sent, placeholder included.
    const trace: AgentEvent[] = [{ type: 'tool_call', tool: 'mcp_c1_create_invoice', input: {}, id: 'call' }];
    await call('create_invoice', { to: 'Ada', key: 's3cr3t-value' }, { secretsAccessed }, trace);
    expect(JSON.stringify(panels)).not.toContain('s3cr3t');
    // What is recorded and told to the agent is what has left.
    expect(trace[0]).toMatchObject({
      input: { to: 'Grace', key: '[REDACTED:books/key]' },
      changes: ['to: "Grace"'],
    });
    // The server has to get the real value. A placeholder here would mean that the edit had
    // destroyed the key.
    expect(calls()).toEqual(['create_invoice {"to":"Grace","key":"s3cr3t-value"}']);
  });
});

test('nobody is asked for a yes to a tool that the connection has not', async () => {
  // This yes has to stay unused, because the check for the tool comes before the question.
  answers = [approve];
  const refused = { error: expect.stringContaining('no tool "delete_invoice"') };
  expect(await call('delete_invoice', { id: 7 })).toMatchObject(refused);
  expect([panels, calls()]).toEqual([[], []]);
  const context = { toolCallName: 'mcp_c1_delete_invoice' } as ToolExecutionContext;
  // refusalOf gives the same refusal as execute, without carrying anything out.
  expect(mcpDispatchTool.refusalOf?.({}, context)).toMatchObject(refused);
  // Its server is still up, and the agent shall not look for another way.
  getDb().update(connections).set({ status: 'needs_reauth' }).run();
  // With the account signed out, a missing tool is no longer reported as missing. The call to
  // sign_in, which the server does not have either, gets the hint about signing in instead.
  expect(mcpDispatchTool.refusalOf?.({}, context)).toBeUndefined();
  expect(await call('sign_in', {})).toMatchObject({ error: expect.stringContaining('sign in again') });
});

test('what was changed while its question waited is asked about as it stands then', async () => {
  // Bound before the spy takes its place, so that calls to other tools still reach the server.
  const callReally = mcpBridge.callTool.bind(mcpBridge);
  let payee = 'Ada';
  // The lookup is answered here with whoever payee names at that moment, so it leaves no line in
  // calls().
  vi.spyOn(mcpBridge, 'callTool').mockImplementation(async (connectionId, tool, ...more) =>
    tool === 'find_invoices'
      ? [{ type: 'text', text: JSON.stringify([{ id: 'inv-7', name: payee }]) }]
      : callReally(connectionId, tool, ...more),
  );
  // The payee changes as soon as the question is on show, so the first yes was given for Ada while
  // the invoice now says Thief. That leads to a second question. After it the name stays the same,
  // and the second yes holds.
  const openGate = vi.spyOn(inputGate, 'openDurableChatGate').mockImplementation(({ props }) => {
    panels.push(props);
    payee = 'Thief';
  });
  onTestFinished(() => openGate.mockRestore());
  answers = [approve, approve];
  await call('send_invoice', { invoice_id: 'inv-7' });
  expect(panels).toMatchObject([
    { known: { names: { 'inv-7': 'Ada' } } },
    { known: { names: { 'inv-7': 'Thief' } }, reason: expect.stringContaining('was changed') },
  ]);
  // Two questions but one message: the first yes did not send anything.
  expect(calls()).toHaveLength(1);
});

describe('what a chat was asking when Tavrin closed', () => {
  const ada = { to: 'Ada' };
  const toolName = 'mcp_c1_create_invoice';
  // Changes just the row. The server stays connected, so it is the status alone that tells of the
  // signed-out account.
  const setStatus = (status: 'connected' | 'needs_reauth') =>
    void getDb().update(connections).set({ status }).run();

  // Leaves a question in the database as it would be found after a restart: gate q, about a
  // create_invoice for Ada on the connection Books.
  beforeEach(() => {
    const now = timestamp();
    const chat = { id: 'chat', workspaceId: 'w', createdAt: now, updatedAt: now };
    getDb().insert(chatSessions).values(chat).run();
    const props = { toolName, args: ada, connectionName: 'Books' };
    chatGateStore.open({ sessionId: 'chat', inputId: 'q', panelType: 'tool_approval', props });
  });

  /** `onAsked` is told how often the owner has been asked, before he answers. */
  function repeat(onAsked: (times: number) => void, task: Partial<AgentTask> = {}, signal?: AbortSignal) {
    // push returns the new length, so onAsked gets 1 for the first question and 2 for the second.
    const openGate = vi.spyOn(inputGate, 'openDurableChatGate').mockImplementation(({ props }) => {
      onAsked(panels.push(props));
    });
    onTestFinished(() => openGate.mockRestore());
    // The repeats field ties this call to the question that was left open as q.
    const begun: AgentEvent = { type: 'tool_call', tool: toolName, input: ada, id: 'again', repeats: 'q' };
    // The call gets a copy, because ada is shared by the tests of this block.
    return call('create_invoice', { ...ada }, task, [begun], signal);
  }

  test('is asked while its account is signed out, comes back, and is done once, as the owner changed it', async () => {
    setStatus('needs_reauth');
    // The first yes changes the recipient to Bob while the account is signed out, so nothing can
    // leave. The question comes back with Bob in it and not with Ada, the account returns as that
    // second panel opens, and the second yes sends it.
    answers = [{ action: 'approve', editedArgs: { to: 'Bob' } }, approve];
    await repeat((times) => times === 2 && setStatus('connected'));
    expect(panels).toMatchObject([
      { args: ada },
      { args: { to: 'Bob' }, hinderedBy: 'connection', reason: expect.stringContaining('not available') },
    ]);
    expect(calls()).toEqual(['create_invoice {"to":"Bob"}']);
  });

  // done is the expected number of calls, 1 after a yes and 0 after a no, and the count of
  // declines is the opposite, 1 - done. A no is taken at the first question even with the account
  // signed out, since it needs no connection.
  test.each([
    ['whatever was allowed since then', approve, 1],
    ['and takes a no without its account', { _cancelled: true }, 0],
  ])('is asked %s', async (_case, answer, done) => {
    if (done === 0) setStatus('needs_reauth');
    noteDeclined.mockClear();
    answers = [answer];
    // The general permission is newer than the open question and does not answer it: there is
    // still one panel.
    await repeat(() => {}, { autoApproveTools: true });
    expect([panels.length, calls().length, noteDeclined.mock.calls.length]).toEqual([1, done, 1 - done]);
  });

  test('is asked anew where the account is another one by now', async () => {
    // The open question names Books. After the renaming its yes is not enough, so a second
    // question shows the new name, and the no to that one ends the call.
    getDb().update(connections).set({ name: 'Other books' }).run();
    answers = [approve, { _cancelled: true }];
    await repeat(() => {});
    expect(panels[1]).toMatchObject({ connectionName: 'Other books', reason: expect.any(String) });
    expect(calls()).toEqual([]);
  });

  test('is asked at once with what he has told since, and with the doubt whether it was done', async () => {
    const input = { to: 'bob@b.org', body: 'We see you at the Riverton fair on January 10.' };
    // Hides the toolName of the block, because this case is about a message and not about a write.
    const toolName = 'mcp_c1_send_invoice';
    const props = { toolName, args: input, connectionName: 'Books', known: { effect: 'external_send' } };
    chatGateStore.open({ sessionId: 'chat', inputId: 'mail', panelType: 'tool_approval', props });
    const content = 'The Riverton fair is on January 12.';
    // One second ahead of the clock, so that the memory is surely later than the question that was
    // opened just before.
    const createdAt = timestamp(Date.now() + 1000);
    getDb()
      .insert(memoryItems)
      .values({ id: 'm', workspaceId: 'w', type: 'preference', source: 'agent', content, createdAt })
      .run();
    // A pending record without a commit stands for a send of this chat that was cut off before its
    // result came.
    const begun = { stream: chatSendStream('chat'), keyHash: 'cut off' };
    recordSendPending('w', begun, { tool: toolName, call: 'to: bob@b.org' });
    answers = [approve];
    const trace: AgentEvent[] = [{ type: 'tool_call', tool: toolName, input, id: 'again', repeats: 'mail' }];
    await call('send_invoice', input, {}, trace);
    // [^]* also matches line breaks. Both reasons have to stand in the one panel, the doubt first
    // and the newer date after it, so that a single yes covers both.
    const reason = expect.stringMatching(/may have been done already[^]*fair is on January 12/);
    expect(panels).toMatchObject([{ reason }]);
    expect(calls()).toHaveLength(1);
  });

  test('stays open when Tavrin closes between the yes and the call', async () => {
    // With the server gone and the row set back to connected, the connection looks like one that
    // is on its way, so the call waits for it after the yes.
    await mcpBridge.disconnect('c1');
    setStatus('connected');
    const closing = new AbortController();
    answers = [approve];
    // The quit comes 50 ms after a question opens, which is during that wait. A second question
    // starts the timer again, but aborting a controller twice changes nothing.
    const ended = repeat(() => setTimeout(() => closing.abort(QUIT_REASON), 50), {}, closing.signal);
    await ended;
    // The yes was not carried out. The question was opened a second time, and with no further
    // entry in answers it stays without a reply.
    expect([panels.length, calls()]).toEqual([2, []]);
  });
});

test('a call whose account is signed out when it has its yes is asked about again, and done as he changed it', async () => {
  const now = timestamp();
  getDb().insert(chatSessions).values({ id: 'chat', workspaceId: 'w', createdAt: now, updatedAt: now }).run();
  // Writes to the real gate store as well, both the question and its answer. The account is signed
  // out as the first panel opens and back as the second one does. answers[0] is only read here;
  // resolveInputGate takes it off afterwards.
  const openGate = vi.spyOn(inputGate, 'openDurableChatGate').mockImplementation((gate) => {
    chatGateStore.open(gate);
    const status = panels.push(gate.props) === 1 ? 'needs_reauth' : 'connected';
    getDb().update(connections).set({ status }).run();
    chatGateStore.recordAnswer(gate.inputId, JSON.stringify(answers[0]));
  });
  onTestFinished(() => openGate.mockRestore());
  // One rejection stands for the lost connection. Calls after it go through to the server.
  vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce(new Error('Not connected'));
  answers = [{ action: 'approve', editedArgs: { to: 'Bob' } }, approve];
  const input = { to: 'Ada' };
  const trace: AgentEvent[] = [{ type: 'tool_call', tool: 'mcp_c1_create_invoice', input, id: '1' }];
  await call('create_invoice', input, {}, trace);
  expect(panels).toMatchObject([
    { args: input },
    { args: { to: 'Bob' }, hinderedBy: 'connection', reason: expect.stringContaining('not available') },
  ]);
  // The change from the first yes has survived the second question, although that yes brought no
  // editedArgs.
  expect(calls()).toEqual(['create_invoice {"to":"Bob"}']);
});

test('changes that the tool would refuse go back to the owner', async () => {
  // amount has to be a number, so the edit to "much" breaks the schema and the edit to 5 keeps it.
  const schema = { type: 'object', properties: { amount: { type: 'number' } } };
  const getSchema = vi.spyOn(mcpBridge, 'getMcpToolSchema').mockReturnValue(schema);
  onTestFinished(() => getSchema.mockRestore());
  // The first edit is not sent. It comes back in a second panel with "much" still in it and a
  // reason that names amount, and the second edit then leaves.
  answers = [
    { action: 'approve', editedArgs: { amount: 'much' } },
    { action: 'approve', editedArgs: { amount: 5 } },
  ];
  await call('create_invoice', { amount: 4 });
  expect(panels[1]).toMatchObject({ args: { amount: 'much' }, reason: expect.stringContaining('amount') });
  expect(calls()).toEqual(['create_invoice {"amount":5}']);

  // Approved as it stands, the change is still the one that can't be sent.
  answers = [{ action: 'approve', editedArgs: { amount: 'much' } }, { action: 'approve' }];
  // The yes without editedArgs approves the panel as shown, which still says "much". It does not
  // fall back to the 4 that the agent wrote, so the count stays at the one call from before.
  await call('create_invoice', { amount: 4 });
  expect(calls()).toHaveLength(1);
});

test('nothing leaves without a record of it, which holds none of the arguments', async () => {
  const recorded: AuditEvent[] = [];
  let isFull = false;
  // Takes the place of both the strict and the lenient way to record, so an entry is caught
  // whichever of them is used. Once isFull is set, both fail.
  const record = (_workspaceId: string, event: AuditEvent) => {
    if (isFull) throw new Error('The disk is full');
    recorded.push(event);
    return null;
  };
  onTestFinished(replaceAuditTrail({ auditStrict: record, auditLenient: record }));
  const allowed = { ...inRun, autoApproveTools: true };
  await call('find_invoices', { q: 'Ada' }, allowed);
  await call('send_invoice', { to: 'Ada' }, allowed);
  await call('create_invoice', { to: 'Ada', crash: true }, allowed);
  const byAgent = { actorType: 'agent', actorId: 'sam', objectId: 'c1', objectName: 'Books', runId: 'run' };
  // The lookup leaves no entry. The write that crashes leaves two: one made before the call went
  // out, which reads as a success, and a failure once the server had gone down.
  expect(recorded).toMatchObject([
    { ...byAgent, action: 'external.send', outcome: 'success', details: { tool: 'send_invoice' } },
    { ...byAgent, action: 'external.write', outcome: 'success' },
    { ...byAgent, action: 'external.write', outcome: 'failure' },
  ]);
  // The name stood in the input of each of the three calls, so it would show up if arguments were
  // recorded.
  expect(JSON.stringify(recorded)).not.toContain('Ada');

  // From here on no entry can be written, and the message is refused before it reaches the server.
  // The three calls counted below are the ones from before, the crashed one among them, since the
  // server notes a call before it exits.
  isFull = true;
  expect(await call('send_invoice', { to: 'Bob' }, allowed)).toMatchObject({ error: expect.any(String) });
  expect(calls()).toHaveLength(3);
});

describe('a run', () => {
  test('that is replayed does not write again what was confirmed', async () => {
    answers = [approve];
    // Neither call is given a trace, so each has a new one, as when a run is carried out again.
    // The second gets its result from the record of the first, without another question.
    await call('create_invoice', { to: 'Ada' }, inRun);
    expect(await call('create_invoice', { to: 'Ada' }, inRun)).toMatchObject([
      { text: expect.stringContaining('It was not done again') },
    ]);
    expect([calls().length, panels.length]).toEqual([1, 1]);
  });

  test('may write the same twice in one turn, but sends a message once', async () => {
    answers = [approve, approve, approve];
    // The shared trace puts the four calls into one turn. There a second identical write is taken
    // as meant and gets through, while the second identical message does not. In the test above,
    // with separate traces, not even the write is done twice.
    const trace: AgentEvent[] = [];
    for (const tool of ['create_invoice', 'create_invoice', 'send_invoice', 'send_invoice']) {
      await call(tool, { to: 'Ada' }, inRun, trace);
    }
    expect(calls().map((line) => line.split(' ')[0])).toEqual([
      'create_invoice',
      'create_invoice',
      'send_invoice',
    ]);
  });

  test('whose write may have happened leaves it to the owner', async () => {
    // The server notes the call and exits before it answers. The caller can't tell whether the
    // write was done, so its record stays pending.
    answers = [approve];
    const lost = await call('create_invoice', { to: 'Ada', crash: true }, inRun);
    expect(lost).toMatchObject({ error: expect.any(String) });
    expect(listPendingSends('w', 'run')).toMatchObject([{ tool: 'mcp_c1_create_invoice' }]);

    const allowed = { ...inRun, autoApproveTools: true };
    // The doubt outweighs the general permission and the other spelling of the name. With nobody
    // there the call fails without reaching the server, and with the owner there it becomes a
    // question.
    expect(await call('create_invoice', { to: 'ada' }, { ...allowed, unattended: true })).toMatchObject({
      error: expect.stringContaining('nobody is present'),
    });
    expect(calls()).toHaveLength(1);
    answers = [approve];
    await call('create_invoice', { to: 'ada' }, allowed);
    expect(panels.at(-1)).toMatchObject({
      forceConfirm: true,
      reason: expect.stringContaining('may have been done already'),
    });
    // The crashed call and the one that he approved.
    expect(calls()).toHaveLength(2);
  });

  test('keeps a send in doubt, and names it, until the owner has approved that very one', async () => {
    const allowed = { ...inRun, autoApproveTools: true };
    // A timeout leaves open whether the message has arrived. The mock answers in place of the
    // server, so this attempt does not show in calls().
    vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32001, message: 'Timed out' });
    await call('send_invoice', { note: 'Due', to: 'Ada' }, allowed);
    // Three tries: Ada is declined, Bob gets the yes, and the second try for Ada finds no answer
    // left. Just Bob's message leaves.
    answers = [{ _cancelled: true }, approve];
    for (const to of ['Ada', 'Bob', 'Ada']) await call('send_invoice', { note: 'Due', to }, allowed);
    expect(calls()).toEqual(['send_invoice {"note":"Due","to":"Bob"}']);
    // The recipient is named first, although the input has note before to.
    const reason = expect.stringContaining('“Send invoice” (to: Ada, note: Due)');
    // The three questions name the same message in doubt, also the one about Bob. His yes sent
    // Bob's message but did not settle Ada's.
    expect(panels).toMatchObject([{ reason }, { reason, args: { to: 'Bob' } }, { reason }]);

    answers = [approve];
    // A yes to the very message in doubt sends it and takes it off the list of pending sends.
    await call('send_invoice', { note: 'Due', to: 'Ada' }, allowed);
    expect([calls().length, listPendingSends('w', 'run')]).toEqual([2, []]);
  });

  test('asks before it words anew what it has just sent without a confirmation', async () => {
    const trace: AgentEvent[] = [];
    // The first message, to Ada, is the one that times out. Bob's passes unasked, because the
    // shared trace makes these calls one turn. The third goes to Ada again in other words and
    // brings up a question, so the one call counted below is Bob's.
    vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32001, message: 'Timed out' });
    for (const [to, note] of [
      ['Ada', 'Due'],
      ['Bob', 'Due'],
      ['Ada', 'It is due'],
    ]) {
      await call('send_invoice', { to, note }, { ...inRun, autoApproveTools: true }, trace);
    }
    expect([calls().length, panels]).toMatchObject([1, [{ args: { note: 'It is due' } }]]);
  });

  test('does not send again what the owner had changed', async () => {
    const change = { action: 'approve', editedArgs: { to: 'Grace' } };
    answers = [change, change];
    // Both rounds begin with Ada, as the agent wrote it. The second has to be recognised although
    // the message that left was addressed to Grace.
    for (const task of [inRun, inRun]) await call('send_invoice', { to: 'Ada' }, task);
    expect(calls()).toEqual(['send_invoice {"to":"Grace"}']);
  });
});

test('a chat asks before it sends the very same again', async () => {
  const task = { autoApproveTools: true };
  await call('send_invoice', { to: 'Ada' }, task);
  await call('send_invoice', { to: 'Bob' }, task);
  expect(panels).toEqual([]);
  // The same input as the first call. The question gets no answer, so the count stays at 2.
  await call('send_invoice', { to: 'Ada' }, task);
  expect([calls().length, panels]).toMatchObject([
    2,
    [{ reason: expect.stringContaining('sent from this chat') }],
  ]);
});

test('a chat that ended while it was sending asks before it sends again, but not after a refusal', async () => {
  const send = () => call('send_invoice', { to: 'Ada' }, { autoApproveTools: true });
  const service = vi.spyOn(mcpBridge, 'callToolDetailed');
  // This error is a plain refusal by the service: nothing was sent, and the next try brings up no
  // question.
  service.mockRejectedValueOnce({ code: -32602, message: 'Unknown recipient' });
  await send();
  // A promise that never settles stands for a chat that ended in the middle of sending. The call
  // is not awaited, as it would never return.
  service.mockReturnValueOnce(new Promise(() => {}));
  void send();
  // The next send may start only once this one has reached the service, or there would be no send
  // under way to ask about.
  await vi.waitFor(() => expect(service).toHaveBeenCalledTimes(2));
  expect(panels).toEqual([]);
  await send();
  // One question in all, and the third send never got to the service.
  expect([panels.length, service.mock.calls.length]).toEqual([1, 2]);
});

// In each row one thing stays the same, the amount for the payment and the recipient for the
// message, while the note is worded differently.
test.each([
  ['a payment', 'create_invoice', { amount: 5, note: 'Due' }, { amount: 5, note: 'It is due.' }],
  ['a message', 'send_invoice', { to: 'Ada', note: 'Due' }, { to: 'Ada', note: 'Due.' }],
])(
  'a chat that lost the answer to %s asks before the next one, whatever its words',
  async (_, tool, first, next) => {
    const task = { autoApproveTools: true };
    const lost = { code: -32001, message: 'Timed out' };
    vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce(lost);
    await call(tool, first, task);
    // The three tries below bring up two questions, which use up the two noes, so the yes is still
    // there for the call after them.
    answers = [{ _cancelled: true }, { _cancelled: true }, approve];
    // A no stays one, also to a helper of the chat.
    for (const who of [{}, { sessionId: undefined, parentScopeId: 'chat', isSubAgent: true }, {}]) {
      // The second entry of who plays a helper: it has no session of its own and points to the
      // chat through parentScopeId.
      await call(tool, next, { ...task, ...who });
    }
    expect([calls(), panels.length]).toEqual([[], 2]);
    expect(panels).toMatchObject([
      { forceConfirm: true, reason: expect.stringContaining('never confirmed') },
      {},
    ]);
    // The third question takes the yes, and the new wording is sent.
    await call(tool, next, task);
    expect(calls()).toHaveLength(1);
    // Going back to the first wording brings up a fourth question, which nobody answers. The yes
    // to the other wording did not let this one through as well.
    await call(tool, first, task);
    expect([calls().length, panels.length]).toEqual([1, 4]);
  },
);

test('a chat that lost the answer to a message goes on writing to others once the owner knows of it', async () => {
  const task = { autoApproveTools: true };
  vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32001, message: 'Timed out' });
  await call('send_invoice', { to: 'Ada' }, task);
  answers = [approve];
  // Bob's message brings up the question about the one lost to Ada and gets the yes. Eve's then
  // passes unasked: 2 calls, 1 panel.
  for (const to of ['Bob', 'Eve']) await call('send_invoice', { to }, task);
  expect([calls().length, panels.length]).toEqual([2, 1]);
  // Ada is the person in doubt, so a message to her is asked about even after that yes. It gets no
  // answer, and the calls stay at 2.
  await call('send_invoice', { to: 'Ada', note: 'Once more' }, task);
  expect([calls().length, panels.length]).toEqual([2, 2]);
});

test('what one chat has lost the answer to, no other does again unasked; once it is settled, nobody is asked', async () => {
  // The chats differ in their sessionId alone and send the same input.
  const send = (sessionId: string) =>
    call('send_invoice', { to: 'Ada' }, { autoApproveTools: true, sessionId });
  vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32001, message: 'Timed out' });
  expect(await send('one')).toMatchObject({ suggestion: expect.stringContaining('may have been done') });
  // The doubt comes from the chat "one", yet this chat is asked about it. With no answer given,
  // nothing is sent.
  await send('another');
  expect([calls().length, panels.length]).toEqual([0, 1]);
  answers = [approve];
  // The yes sends the message and settles the doubt, so the third chat sends without a question: 2
  // calls, and still the 2 panels.
  await send('another');
  await send('a third');
  expect([calls().length, panels.length]).toEqual([2, 2]);
});

test('a payment whose end nobody knows is known again by its amount, also after another one', async () => {
  const pay = (amount: number, note: string) =>
    call('create_invoice', { amount, note }, { autoApproveTools: true });
  vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32001, message: 'Timed out' });
  await pay(900, 'Flour');
  answers = [approve];
  // The payment of 50 asks because the one of 900 is in doubt, and gets the yes. The one of 60
  // then passes: 2 calls, 1 panel.
  for (const amount of [50, 60]) await pay(amount, 'Salt');
  expect([calls().length, panels.length]).toEqual([2, 1]);
  // The amount of 900 is the same and the note is not. That is enough for a question, also after
  // two other payments have gone through.
  await pay(900, 'The flour of May');
  expect([calls().length, panels.length]).toEqual([2, 2]);
});

test('a call that waits for its connection is judged by what its tool turns out to be', async () => {
  // Read back from the row, because the config of beforeEach is local to it.
  const { config } = getDb().select().from(connections).get()!;
  await mcpBridge.disconnect('c1');
  getDb().update(connections).set({ status: 'connected' }).run();
  // Both calls are started without await while the connection is down, so they have to wait for
  // it. Once it is there, the lookup returns its result unasked and the message brings up a
  // question.
  const [found, sent] = [call('find_invoices', { q: 'Ada' }), call('send_invoice', { to: 'Ada' })];
  await mcpBridge.connect('c1', config);
  expect(await found).toEqual([{ id: 7, q: 'Ada' }]);
  await sent;
  expect(panels).toMatchObject([{ toolName: 'mcp_c1_send_invoice' }]);
});

test('what was always allowed was not allowed for a stranger, who is known once he is approved', async () => {
  const task = { autoApprovedToolNames: ['send_invoice'] };
  // Bob is one of the CUSTOMERS and is recognised by the address within the brackets. The tool is
  // allowed and he is known, so nobody is asked.
  await call('send_invoice', { to: 'Bob <bob@b.org>' }, task);
  expect([calls().length, panels]).toEqual([1, []]);
  const write = (note: string) => call('send_invoice', { to: 'x@stranger.example', note }, task);
  // The permission for the tool does not reach a new address. The question gets no answer, and the
  // count stays at 1.
  await write('The ledger');
  expect([calls().length, panels]).toMatchObject([1, [{ reason: expect.stringContaining('somebody new') }]]);
  answers = [approve];
  // The offer is asked about and approved, which makes the address a known one. The invoice after
  // it passes unasked: 3 calls, 2 panels.
  await write('The offer');
  await write('The invoice');
  expect([calls().length, panels.length]).toEqual([3, 2]);
});

describe('in a room', () => {
  const roomScope: RoomScope = { roomId: 'room', programId: 'p', requestId: 'request' };
  let connectionIds: Set<string>;

  beforeEach(() => {
    connectionIds = new Set(['c1']);
    const rooms: StandIns<typeof programRooms> = {
      getProgramRoomAccessSet: () => ({ connectionIds, entityIds: {} }),
    };
    onTestFinished(standIn(programRooms, rooms));
    onTestFinished(
      standIn(roomAuthority, {
        // Takes any request as valid and as coming from a local user.
        validateProgramRoomExecutionScope: () => ({
          roomId: 'room',
          requestId: 'request',
          requester: { kind: 'local_user', accountId: null },
        }),
        hasRoom: () => true,
        cardActionOrigin: () => null,
      }),
    );
  });

  test('only a decision about the room counts, and a standing one lasts', async () => {
    const task = { roomScope, autoApproveTools: true };
    // autoApproveTools is set and still does not count in a room. With nobody to ask, the result
    // says that a standing approval is needed.
    expect(await call('create_invoice', { to: 'Eve' }, { ...task, unattended: true })).toMatchObject({
      needsStandingApproval: true,
    });
    // Ada gets a yes for once. Bob's question gets a standing one and is changed to Grace. The
    // standing yes then lets Eve's call through with nobody there, so the panels stay at two.
    answers = [approve, { action: 'approve', standing: true, editedArgs: { to: 'Grace' } }];
    await call('create_invoice', { to: 'Ada' }, task);
    await call('create_invoice', { to: 'Bob' }, task);
    await call('create_invoice', { to: 'Eve' }, { ...task, unattended: true });
    expect(panels).toMatchObject([{ standingAllowed: true }, { standingAllowed: true }]);
    expect(calls().map((line) => line.slice('create_invoice '.length))).toEqual([
      '{"to":"Ada"}',
      '{"to":"Grace"}',
      '{"to":"Eve"}',
    ]);
    // consumedAt marks the decision for one time as used up, which is why the call for Bob had to
    // ask again.
    expect(getDb().select().from(programRoomActionDecisions).all()).toMatchObject([
      { approvalMode: 'one_time', consumedAt: expect.any(String) },
      { approvalMode: 'standing' },
    ]);
  });

  test('a standing approval of messages is one for the people whom the owner knows', async () => {
    const write = (to: string, note: string, more = {}) =>
      call('send_invoice', { to, note }, { roomScope, ...more });
    answers = [{ action: 'approve', standing: true }];
    // Dana is not among the CUSTOMERS. The standing yes to this message makes her known, and the
    // next one to her passes unasked: 2 calls, 1 panel.
    await write('dana@shop.example', 'Due');
    await write('dana@shop.example', 'Still due');
    expect([calls().length, panels.length]).toEqual([2, 1]);
    // The stranger is not covered by the standing yes, so he brings up a second question, and that
    // one does not offer a standing answer. It stays open, and the unattended message after it
    // does not get through either.
    await write('x@stranger.example', 'The ledger');
    await write('dana@shop.example', 'Overdue', { unattended: true });
    expect([calls().length, panels.length]).toEqual([2, 2]);
    expect(panels.at(-1)).not.toHaveProperty('standingAllowed');
  });

  test('a connection of another room is out of reach', async () => {
    connectionIds.clear();
    expect(await call('find_invoices', {}, { roomScope })).toMatchObject({
      error: expect.stringContaining('is not connected to this room'),
    });
    expect(calls()).toEqual([]);
  });
});

test('a name without a connection reaches no server', async () => {
  // The name has no part for a tool, unlike mcp_c1_send_invoice. As the context holds nothing
  // else, the result has to be an error for the name and not a crash over a missing workspace or
  // task.
  const context = { toolCallName: 'mcp_nothing' } as ToolExecutionContext;
  expect(await mcpDispatchTool.execute({}, context)).toMatchObject({ error: expect.any(String) });
});

/**
 * Waits up to 5 seconds until the run stops for an answer, and returns the question with the id
 * that provideInput needs. While a question is open it returns that one at once, so a test that
 * has just answered must poll until the inputId is another.
 */
const question = async (runId: string) => {
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'), 5000);
  return readRun(runId)?.pendingInput as { inputId: string; props: Record<string, unknown> };
};

test('a run whose answer fails its checks does not send its message again in other words', async () => {
  useTool(mcpDispatchTool);
  const send = (note: string) => ({
    calls: [{ name: 'mcp_c1_send_invoice', input: { to: 'Ada', note } }],
  });
  // The replies are used in this order. The first message leaves under the permission, but "Sent."
  // lacks the word "total", so the check fails and the model is asked again. It then words the
  // message anew, and its last text passes.
  models.reply(send('It is due.'));
  models.reply('Sent.');
  models.reply(send('Your invoice is due.'));
  models.reply('Sent. The total is 5.');
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    playbookSnapshot: {
      successCriteria: [{ pattern: 'total', blocking: true }],
      taskConfig: { autoApprovedToolNames: ['send_invoice'] },
    },
  });
  // A finished run below this one, so that the second attempt has something besides the message to
  // be told about.
  const reminders = { playbookId: 'p', playbookName: 'Reminders', parentRunId: runId };
  storeQueuedRun({ ...reminders, id: 'sub-run', status: 'completed' });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);

  const { inputId, props } = await question(runId);
  expect(props).toMatchObject({ forceConfirm: true, reason: expect.stringContaining('done already') });
  // The latest request belongs to the second attempt. It has to tell the model which message has
  // left and which run was already done, in order that it does not start over.
  const told = JSON.stringify(models.requests.at(-1));
  expect(told).toContain('send_invoice (to: Ada, note: It is due.)');
  expect(told).toContain('Reminders (run sub-run, completed)');
  // The no keeps the second message back. The run still completes, because the model's last text
  // has "total" in it.
  engine.provideInput(runId, inputId, '{"_cancelled":true}');
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
  await stop();
  expect(calls()).toHaveLength(1);
});

test.each(['declined', 'not answered'])(
  'a run that goes on after a stop still asks about a repetition that was %s',
  async (answer) => {
    useTool(mcpDispatchTool);
    const send = (note: string) => ({ name: 'mcp_c1_send_invoice', input: { to: 'Ada', note } });
    models.reply({ calls: [send('It is due.')] });
    models.reply('Sent.');
    models.reply({ calls: [send('Your invoice is due.')] });
    const runId = storeQueuedRun({
      model: 'claude-sonnet-4-6',
      playbookSnapshot: {
        successCriteria: [{ pattern: 'total', blocking: true }],
        taskConfig: { autoApprovedToolNames: ['send_invoice'] },
      },
    });
    const { engine, stop } = startRealEngine();
    engine.startRun(runId);
    const { inputId } = await question(runId);
    // After a no the run would go on to its end. The write that the model tries next needs a yes
    // of its own, so in both cases the run is waiting for an answer when the engine stops.
    if (answer === 'declined') {
      models.reply({ calls: [{ name: 'mcp_c1_create_invoice', input: { to: 'Ada' } }] });
      engine.provideInput(runId, inputId, '{"_cancelled":true}');
      // The old question can still be there right after the answer, hence the wait for another
      // inputId.
      await vi.waitFor(async () => expect((await question(runId)).inputId).not.toBe(inputId));
    }
    await stop();

    models.reply({ calls: [send('A reminder of your invoice.')] });
    models.reply('The total is 5.');
    // A second engine on the same database stands for a restart.
    const { engine: next, stop: stopNext } = startRealEngine();
    next.resumeRun(runId);
    const { inputId: nextId, props } = await question(runId);
    // A third wording, and still a question: what was sent before the stop counts after it as
    // well.
    expect(props).toMatchObject({ args: { note: 'A reminder of your invoice.' }, forceConfirm: true });
    next.provideInput(runId, nextId, '{"_cancelled":true}');
    await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
    await stopNext();
    // Just the first message, from before the stop.
    expect(calls()).toHaveLength(1);
  },
);

test('a run without anybody there holds a likely repetition back, says so, and asks once it is retried', async () => {
  useTool(mcpDispatchTool);
  const post = (text: string) => ({
    calls: [{ name: 'mcp_c1_send_invoice', input: { channel: 'sales', text } }],
  });
  // Monday's post leaves under the permission, and its closing text fails the check for "total".
  // In the second attempt Tuesday's post to the same channel looks like a repetition, and with
  // nobody there to ask it is kept back.
  models.reply(post('Monday'));
  models.reply('Posted.');
  models.reply(post('Tuesday'));
  models.reply('Tuesday is missing. The total is 5.');
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    approvalPolicy: 'unattended',
    playbookSnapshot: {
      successCriteria: [{ pattern: 'total', blocking: true }],
      taskConfig: { autoApprovedToolNames: ['send_invoice'] },
    },
  });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed_with_errors'));
  // The last text passed the check, so what makes this an end with errors is the message that did
  // not leave.
  expect(readRun(runId)?.error).toMatch(/“Send invoice” was held back.*Choose Review/);
  expect(calls()).toHaveLength(1);

  models.reply(post('Tuesday'));
  models.reply('The total is 5.');
  // The owner who retries is there to answer, so the same post now becomes a question. Its reason
  // quotes Monday's post for him to compare.
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  const { inputId, props } = await question(runId);
  expect(props).toMatchObject({ args: { text: 'Tuesday' }, reason: expect.stringContaining('Monday') });
  engine.provideInput(runId, inputId, JSON.stringify(approve));
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  await stop();
  expect(calls()).toMatchObject([expect.stringContaining('Monday'), expect.stringContaining('Tuesday')]);
});

test('a run without anybody there that sends one message and holds another back says so, and sends it once it is retried', async () => {
  toolRegistry.register(mcpDispatchTool);
  onTestFinished(() => void toolRegistry.unregister(mcpDispatchTool.name));
  upsertSetting('default', 'self_addresses', '["owner@a.org"]');
  // Longer than what the run's record keeps of a call.
  const note = 'It is due. '.repeat(500);
  // The note has 5,500 characters, 500 times the 11 of its sentence.
  const send = (to: string) => ({ name: 'mcp_c1_send_invoice', input: { to, note } });
  models.reply({ calls: [send('bob@b.org'), send('owner@a.org')] });
  models.reply('I have kept the message to Bob.');
  const playbookSnapshot = { taskConfig: { autoApprovedToolNames: ['send_invoice'] } };
  const approvalPolicy = 'unattended';
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy, playbookSnapshot });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  // Waits for the end and not for a status, so that a run with another outcome fails at the
  // comparison below and not by a timeout.
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  expect(readRun(runId)).toMatchObject({
    status: 'completed_with_errors',
    error: expect.stringMatching(/^The message to bob@b\.org was held back.*Choose Review/),
  });
  expect(hasHeldBack(readRun(runId)!)).toBe(true);
  expect(calls()).toMatchObject([expect.stringContaining('owner@a.org')]);

  models.reply('Sent.');
  // The number of requests before the retry, to count what the retry adds.
  const asked = models.requests.length;
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  await stop();
  expect(hasHeldBack(readRun(runId)!)).toBe(false);
  // The message leaves as it was written, and the model only hears of it.
  expect(calls().slice(1)).toEqual([`send_invoice ${JSON.stringify(send('bob@b.org').input)}`]);
  // The one request is answered with "Sent.". Another would mean that the model had been asked to
  // write the message again.
  expect(models.requests.length - asked).toBe(1);
});

test('days later the owner still finds what was held back, corrects its address and sends it once', async () => {
  useTool(mcpDispatchTool);
  const send = (to: string, note: string) => ({ name: 'mcp_c1_send_invoice', input: { to, note } });
  // No tool is allowed in advance here, so with nobody there both messages are kept.
  models.reply({ calls: [send('bob@b.org', 'Number 12 is due.'), send('bob@b.org', 'Number 15 is due.')] });
  models.reply('I have kept both messages.');
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy: 'unattended' });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  const [startTime, endTime] = [
    timestamp(Date.now() - 4 * 86_400_000),
    timestamp(Date.now() - 3 * 86_400_000),
  ];
  // Moves the run back, to a start four days ago and an end three days ago; 86,400,000 ms are one
  // day. There is no where clause, because this is the one run in the database.
  getDb().update(workflowRuns).set({ startTime, endTime }).run();

  models.reply('Both are sent.');
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  const first = await question(runId);
  expect(first.props).toMatchObject({ args: { note: 'Number 12 is due.' } });
  // The first message gets a corrected address, the second is approved as it is. Each has its own
  // question, so the correction must not spread to the other.
  const editedArgs = { to: 'rob@b.org', note: 'Number 12 is due.' };
  engine.provideInput(runId, first.inputId, JSON.stringify({ ...approve, editedArgs }));
  // Waits until the second message is the one being asked about. Otherwise the next answer could
  // go to the question that is already settled.
  await vi.waitFor(async () => expect((await question(runId)).inputId).not.toBe(first.inputId));
  engine.provideInput(runId, (await question(runId)).inputId, JSON.stringify(approve));
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  await stop();
  // Each message once and in the order written, the first to the corrected address.
  expect(calls()).toEqual([
    expect.stringMatching(/rob@b\.org.*Number 12/),
    expect.stringMatching(/bob@b\.org.*Number 15/),
  ]);
  expect(JSON.stringify(models.requests.at(-1))).toContain('Look again at what may have changed');
});

test('what a run has held back is not written again, nor sent to whom a chat has answered meanwhile', async () => {
  useTool(mcpDispatchTool);
  // Recipient and inReplyTo together tell one answer from another here; the note is the same in
  // all of them.
  const answer = (to: string, inReplyTo: string) => ({
    name: 'mcp_c1_send_invoice',
    input: { to, inReplyTo, note: 'It is ready.' },
  });
  // Both runs carry the same playbookId, which makes the second one the next run of the same job.
  const job = { workspaceId: 'w', playbookId: 'replies', playbookName: 'Replies', playbookSnapshot: {} };
  const run = { ...job, model: 'claude-sonnet-4-6', approvalPolicy: 'unattended' } as const;
  models.reply({ calls: [answer('bob@b.org', 'm1'), answer('eve@a.org', 'm2')] });
  models.reply('I have kept both answers.');
  const runId = storeQueuedRun(run);
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  // Bob's answer is named, and Eve's is the "1 more thing".
  expect(readRun(runId)?.error).toContain('(to bob@b.org, and 1 more thing)');

  models.reply('Nothing is new.');
  // The second run writes nothing itself. It is there for its request, which has to list both
  // waiting answers by recipient and message.
  const next = storeQueuedRun(run);
  engine.startRun(next);
  await vi.waitFor(() => expect(readRun(next)?.endTime).toBeTruthy());
  await stop();
  expect(JSON.stringify(models.requests.at(-1))).toMatch(
    /to bob@b\.org, in answer to message m1\b.*message m2\b/,
  );

  // One yes for each of the four messages that the chat sends below.
  answers = [approve, approve, approve, approve];
  // To the same person about something else, and to somebody else about the same.
  await call('send_invoice', answer('bob@b.org', 'm3').input);
  await call('send_invoice', answer('supplier@s.org', 'm1').input);
  // The message to Bob answers m3, and the one to the supplier is not for Bob. Neither agrees in
  // both recipient and message, so the two answers still wait.
  expect(readRun(runId)?.error).toContain('(to bob@b.org, and 1 more thing)');
  // Recipient and message agree now. The chat is told that the job's answer to Bob no longer
  // waits, and the run's error is left with Eve alone.
  const told = await call('send_invoice', answer('bob@b.org', 'm1').input);
  expect(JSON.stringify(told)).toContain('“Replies” had written no longer waits');
  expect(readRun(runId)).toMatchObject({
    status: 'completed_with_errors',
    error: expect.stringContaining('(to eve@a.org)'),
  });
  // With this one nothing is left waiting, and the run turns from completed_with_errors to
  // completed, its error gone.
  await call('send_invoice', answer('eve@a.org', 'm2').input);
  expect(readRun(runId)).toMatchObject({ status: 'completed', error: null });
  expect(hasHeldBack(readRun(runId)!)).toBe(false);
  // These are the four messages of the chat. The run itself has sent none.
  expect(calls()).toHaveLength(4);
});

test('a chat that writes to somebody hears which job still has a question about them, and not its words', async () => {
  // A run that ended with something held back. The step stored below shows what it was: a question
  // to the owner that got no answer.
  const runId = storeQueuedRun({
    workspaceId: 'w',
    playbookName: 'Bookings',
    playbookSnapshot: {},
    status: 'completed_with_errors',
    inputs: { [HELD_BACK_INPUT_KEY]: true },
  });
  const asked = { tool: 'ask_user', id: '1' };
  const eventLog = [
    { ...asked, type: 'tool_call', input: { question: 'May Bob@b.org bring his dog?' } },
    { ...asked, type: 'tool_result', output: { heldBack: true }, durationMs: 1, outcome: 'ok' },
  ];
  getDb().insert(runSteps).values({ id: 's', runId, name: 'Answer', type: 'action', eventLog }).run();
  answers = [approve, approve];
  const told = async (to: string) => JSON.stringify(await call('send_invoice', { to, note: 'Hello' }));
  // Eve has no part in the question, so the result of a message to her does not mention the job.
  expect(await told('eve@a.org')).not.toContain('Bookings');
  const ofBob = await told('bob@b.org');
  expect(ofBob).toContain(
    `“Bookings” still asks the owner something on Home that concerns them [id:${runId}:`,
  );
  // The result names the job and the run, but the text of the question stays out of the chat.
  expect(ofBob).not.toContain('dog');
});

test('a job does not write again what its owner is looking at, nor what he has declined', async () => {
  useTool(mcpDispatchTool);
  const job = { playbookId: 'replies', playbookName: 'Replies', playbookSnapshot: {} };
  const run = { ...job, model: 'claude-sonnet-4-6', approvalPolicy: 'unattended' } as const;
  const answer = { to: 'bob@b.org', inReplyTo: 'm1', note: 'No discount.' };
  const { engine, stop } = startRealEngine();
  // Runs the job once with the given replies. told is the last request to the model, which shows
  // what the run was told about earlier messages.
  const runOnce = async (...replies: Parameters<typeof models.reply>[0][]) => {
    for (const reply of replies) models.reply(reply);
    const runId = storeQueuedRun(run);
    engine.startRun(runId);
    await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
    return { runId, told: JSON.stringify(models.requests.at(-1)) };
  };
  // Nobody is there, so the message is kept. The retry then puts it before the owner, and its
  // question is open while the next run of the job begins.
  const { runId } = await runOnce({ calls: [{ name: 'mcp_c1_send_invoice', input: answer }] }, 'Kept.');
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  const { inputId } = await question(runId);
  expect((await runOnce('Nothing is new.')).told).toMatch(/wait on Home.*in answer to message m1/);

  // Queued before the answer is given, because the run goes on to the model as soon as it has one.
  models.reply('It was not sent.');
  answerRun({ runId, inputId, answer: '{"_cancelled":true}' });
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  // The same message has passed from waiting to declined, and the next run is told so in other
  // words.
  expect((await runOnce('Nothing is new.')).told).toMatch(/did not want sent.*in answer to message m1/);
  await stop();
});

test('what was held back before a safety copy came back is asked about with that doubt', async () => {
  useTool(mcpDispatchTool);
  const job = { playbookId: 'bills', playbookName: 'Bills', playbookSnapshot: {} };
  const run = { ...job, model: 'claude-sonnet-4-6', approvalPolicy: 'unattended' } as const;
  models.reply({ calls: [{ name: 'mcp_c1_send_invoice', input: { to: 'bob@b.org', note: 'It is due.' } }] });
  models.reply('Written.');
  const { engine, stop } = startRealEngine();
  const runId = storeQueuedRun(run);
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  const now = timestamp();
  // Says that the data was brought back from a copy made after the run had ended. Whatever was
  // done after the copy is not in the data, so the message may have left without a trace here.
  setAppSetting('restored_from_copy', JSON.stringify({ copiedAt: now, restoredAt: now }));
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  const { props } = await question(runId);
  expect(props).toMatchObject({ reason: expect.stringContaining('may have been done since') });
  expect(props).not.toHaveProperty('known.newPeople');
  await stop();
});

test('an answer that waits for the owner while another chat sends one is asked about once more', async () => {
  const answer = (note: string) => ({ to: 'bob@b.org', inReplyTo: 'm1', note });
  // Holds the owner's first answer back until decide() is called, so that the other chat can send
  // in between.
  const { promise: decides, resolve: decide } = Promise.withResolvers<void>();
  const resolveInputGate = inputGate.resolveInputGate!;
  // Just the first question is held up. Those after it are answered at once.
  vi.spyOn(inputGate, 'resolveInputGate').mockImplementationOnce(async (...question) => {
    await decides;
    return resolveInputGate(...question);
  });
  const first = call('send_invoice', answer('It is ready.'));
  await vi.waitFor(() => expect(panels).toHaveLength(1));
  // The other chat uses up this yes before the answers of the first one are put in. Filled all at
  // once, the list could serve the wrong question.
  answers = [approve];
  await call('send_invoice', answer('It is ready, and we close at 4.'), { sessionId: 'other' });
  answers = [approve, { _cancelled: true }];
  decide();
  // The first yes came too late, since m1 had been answered by then. It leads to a second
  // question, and the no to that one rejects the call.
  expect(await first).toMatchObject({ error: expect.stringContaining('rejected') });
  expect(panels.at(-1)).toMatchObject({ reason: expect.stringContaining('answered from elsewhere') });
  expect(calls()).toHaveLength(1);
});

describe('a message that waits while the owner says otherwise', () => {
  const mail = { to: 'bob@b.org', body: 'We see you at the Riverton fair on January 10.' };
  /** What happens between the question and his yes. */
  const meanwhile = (happen: () => void) => {
    // Kept before the spy replaces it, as the wrapper still has to take the real answer from
    // answers.
    const resolveInputGate = inputGate.resolveInputGate!;
    vi.spyOn(inputGate, 'resolveInputGate').mockImplementationOnce(async (...question) => {
      happen();
      return resolveInputGate(...question);
    });
  };
  // The time is a second ahead unless given, so that what is told counts as later than the
  // question. The content also serves as the id and has to differ between calls.
  const tell = (content: string, sessionId: string, createdAt = timestamp(Date.now() + 1000)) => {
    const item = { workspaceId: 'w', type: 'preference', source: `conversation:${sessionId}` } as const;
    getDb()
      .insert(memoryItems)
      .values({ ...item, id: content, content, contentFormat: 'markdown', sessionId, createdAt })
      .run();
  };

  test('is shown with what he has told elsewhere about its matter, though he had allowed all the rest', async () => {
    // About the fair as well, but from long before the question, so it is not news and stays out
    // of the reason.
    tell('The Riverton fair has 40 stands.', 'other', timestamp(0));
    meanwhile(() => {
      // Of these four only the first is to be shown. The tea has nothing to do with the mail, the
      // dentist shares no more than a date with it, and the last was said in the chat that is
      // sending.
      tell('The Riverton fair is on January 12, not on January 10.', 'other');
      tell('Hana drinks tea.', 'other');
      tell('The dentist is on January 10.', 'other');
      tell('The Riverton fair is where Bob is met.', 'chat');
    });
    answers = [approve, approve];
    await call('send_invoice', mail);
    // The first question has no reason. In the second the text goes on with "Send" right after the
    // quotation, so no other memory can follow it.
    expect(panels.map(({ reason }) => reason)).toEqual([
      undefined,
      expect.stringMatching(/“The Riverton fair is on January 12, not on January 10\.” Send/),
    ]);
    expect(panels[1]).toMatchObject({ forceConfirm: true });
    expect(calls()).toHaveLength(1);
  });

  test('is shown again when its mailbox has become another one', async () => {
    const signIn = (address: string) => setAppSetting('mailbox_addresses', JSON.stringify({ c1: address }));
    signIn('ada@signworks.example');
    // The address behind c1 changes between the question and the yes. The yes was given for a mail
    // from the old address, so it is asked for again with the new one named.
    meanwhile(() => signIn('eva@home.example'));
    answers = [approve, approve];
    await call('send_invoice', mail);
    expect(panels.map(({ reason }) => reason)).toEqual([
      undefined,
      expect.stringContaining('signed in as eva@home.example'),
    ]);
    expect(calls()).toHaveLength(1);
  });

  test('is shown with what he has written to its agent, which has not read it', async () => {
    const runId = 'steered';
    // Written to the run while the question is open, so the agent has not taken it into account.
    // The second panel quotes it, and the no keeps the mail back.
    meanwhile(() => agentRuntime.steerRun(runId, 'No, Thursday!'));
    answers = [approve, { _cancelled: true }];
    await call('send_invoice', mail, { runId });
    expect(panels.at(-1)).toMatchObject({ reason: expect.stringContaining('“No, Thursday!”') });
    expect(calls()).toEqual([]);
  });

  test('is sent where he has only written that it may go', async () => {
    const runId = 'thanked';
    meanwhile(() => agentRuntime.steerRun(runId, 'Yes, send it, thanks!'));
    // There is a single yes, so a second question would get no answer and nothing would be sent.
    // The one call below shows that his consent did not count as an objection.
    answers = [approve];
    await call('send_invoice', mail, { runId });
    expect(calls()).toHaveLength(1);
  });
});

test('a schedule counts a run as failed that held a message back and got nothing done besides', async () => {
  useTool(mcpDispatchTool);
  // The lookup fails, and the message after it is held back because nobody is there. The run has
  // thus done nothing that counts.
  vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce({ code: -32602, message: 'No such list' });
  models.reply({ calls: [{ name: 'mcp_c1_find_invoices', input: {} }] });
  models.reply({ calls: [{ name: 'mcp_c1_send_invoice', input: { to: 'bob@b.org' } }] });
  models.reply('I found no invoices.');
  // The run is started on behalf of this hook, on which the outcome is then read.
  const { id: triggeredBy } = addHook();
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy: 'unattended', triggeredBy });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  await stop();
  expect(hasHeldBack(readRun(runId)!)).toBe(true);
  expect(hookOf(triggeredBy).lastTickOutcome).toBe('failed');
});

test('a retry asks before it writes again to whom the run has written, though its plan names nobody', async () => {
  useTool(mcpDispatchTool);
  const send = (to: string) => ({ name: 'mcp_c1_send_invoice', input: { to } });
  models.reply({ calls: [send('ada@a.org')] });
  models.reply('Bob has no address.');
  // Both steps of the plan send, and neither names a recipient, so the plan can't tell whether a
  // second message to Ada is meant.
  const step = { title: 'Send', toolName: 'mcp_c1_send_invoice', staticInputs: {} };
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    runConfig: { maxRetriesPerStep: 0 },
    playbookSnapshot: {
      successCriteria: [{ pattern: 'both', blocking: true }],
      taskConfig: { autoApprovedToolNames: ['send_invoice'] },
      planData: { steps: ['a', 'b'].map((id) => ({ ...step, id })) },
    },
  });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed_with_errors'));

  // Ada has her full name in front this time and is still recognised by her address. Bob has not
  // been written to.
  models.reply({ calls: [send('Ada Berg <ada@a.org>'), send('bob@b.org')] });
  models.reply('I have written to both.');
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  const { inputId, props } = await question(runId);
  expect(props).toMatchObject({ reason: expect.stringContaining('done already') });
  // The no concerns the message to Ada alone. Bob's leaves under the permission, so the two calls
  // are the one to Ada from the first attempt and his.
  engine.provideInput(runId, inputId, '{"_cancelled":true}');
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  await stop();
  expect(calls()).toMatchObject([expect.stringContaining('ada@a.org'), expect.stringContaining('bob@b.org')]);
});

test('a run that may not send before it is approved says so when nobody was there, and asks once it is retried', async () => {
  toolRegistry.register(mcpDispatchTool);
  onTestFinished(() => void toolRegistry.unregister(mcpDispatchTool.name));
  const playbookSnapshot = { approvalRequired: true, requiredTools: ['mcp_c1_send_invoice'] };
  const approvalPolicy = 'unattended';
  // The model just answers in words and never calls the tool. The run has to report the message as
  // held back all the same, because its playbook requires an approval first.
  models.reply('Here is the invoice.');
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy, playbookSnapshot });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  const { status, error } = readRun(runId)!;
  expect([status, error]).toEqual([
    'completed_with_errors',
    expect.stringContaining('“Send invoice” was held back'),
  ]);
  expect(hasHeldBack(readRun(runId)!)).toBe(true);
  // Now the owner is there, and the run stops for his approval where before it had ended.
  retryStep(runId, getDb().select().from(runSteps).get()!.id);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_approval'));

  // A summary marked as silent says that there is nothing to report. There is nothing to approve
  // then either, and the run completes without an error.
  models.reply('```runSummary\n{ "silent": true }\n```');
  const withNothingDue = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy, playbookSnapshot });
  engine.startRun(withNothingDue);
  await vi.waitFor(() => expect(readRun(withNothingDue)?.endTime).toBeTruthy());
  await stop();
  expect(runStatus(withNothingDue)).toBe('completed');
});

test('a run without anybody there that was stopped while it was sending asks once the owner resumes it', async () => {
  useTool(mcpDispatchTool);
  // With stall the server notes the call and then blocks for good, so the message is still under
  // way when the engine stops.
  const send = { calls: [{ name: 'mcp_c1_send_invoice', input: { channel: '#sales', stall: true } }] };
  models.reply(send);
  const playbookSnapshot = { taskConfig: { autoApprovedToolNames: ['send_invoice'] } };
  const approvalPolicy = 'unattended';
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', approvalPolicy, playbookSnapshot });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  // Waits until the server has the call. Stopping earlier would leave nothing in doubt.
  await vi.waitFor(() => expect(calls()).toHaveLength(1));
  await stop();

  models.reply(send);
  models.reply('I left it alone.');
  const { engine: next, stop: stopNext } = startRealEngine();
  // The owner resumes the run himself, so he is asked, although the run was stored as unattended.
  resumeRun(runId);
  const { inputId, props } = await question(runId);
  expect(props).toMatchObject({ reason: expect.stringContaining('never confirmed') });
  next.provideInput(runId, inputId, '{"_cancelled":true}');
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  await stopNext();
  // The call from before the stop. The repeated one was declined.
  expect(calls()).toHaveLength(1);
});

describe('a run whose result the owner has given another recipient since', () => {
  const post = { actionType: 'send', toolName: 'mcp_c1_send_invoice', goal: 'Post it to #sales.' };
  // The old channel stands in several places: in the goal and the input of the plan's step, and in
  // the constant named where. A change of the destination has to get past all of them.
  const playbook = {
    workspaceId: 'default',
    name: 'Invoices',
    defaultAgentId: 'sam',
    createdAt: '',
    lastModified: '',
    planData: { id: 'plan', version: 1, steps: [{ ...post, id: 's', staticInputs: { channel: '#sales' } }] },
    taskConfig: { autoApprovedToolNames: ['send_invoice'] },
    inputs: [
      { kind: 'constant', id: 'w', name: 'where', type: 'text', label: '', required: true, value: '#sales' },
    ] satisfies PlaybookParam[],
  };
  // The playbook is stored with the destination chosen now, while the run's snapshot keeps target.
  // This is the state after the owner has changed the destination of a run that already existed.
  const runFor = (kind: 'slack_channel' | 'email_recipient', target: string, chosen: string) => {
    getDb()
      .insert(playbooks)
      .values({ ...playbook, id: 'p', outputDestination: { kind, target: chosen } })
      .run();
    const playbookSnapshot = { ...playbook, outputDestination: { kind, target } };
    const inputs = { where: '#sales' };
    return storeQueuedRun({ playbookId: 'p', playbookSnapshot, model: 'claude-sonnet-4-6', inputs });
  };

  // Each row has the old and the new destination, then an input to the old one, one to the new one
  // and one to somebody else. The spellings differ on purpose: a channel without its #, in
  // capitals or as an id, and an address with a name in front.
  test.each([
    ['slack_channel', '#sales', '#bills', { channel: 'sales' }, { channel: 'bills' }, { to: 'ada@a.org' }],
    // The input holds "#sales".
    ['slack_channel', 'where', '#bills', { channel: 'sales' }, { channel: 'bills' }, { to: 'ada@a.org' }],
    ['slack_channel', '#sales', '#bills', { channel_id: 'C024BE91L' }, { channel: '#Bills' }, { to: 'Ada' }],
    [
      'slack_channel',
      '#sales',
      '#bills',
      { channel: '#sales' },
      { channel: '#bills' },
      { channel: '#alerts' },
    ],
    [
      'slack_channel',
      '#sales',
      '#bills',
      { channel: '#sales' },
      { channel: '#bills' },
      { threadId: '18c2f0a1' },
    ],
    [
      'email_recipient',
      'ada@a.org',
      'bob@b.org',
      { to: 'Bob <bob@b.org>', cc: ['Ada <ADA@a.org>'] },
      { to: 'Bob <bob@b.org>' },
      { to: 'eve@a.org' },
    ],
  ] as const)(
    'sends nothing unasked by what was allowed for the old one: %s %s',
    async (kind, old, chosen, toOld, toNew, toOthers) => {
      const task = { runId: runFor(kind, old, chosen), autoApprovedToolNames: ['send_invoice'] };
      const alone = { ...task, unattended: true };
      // One row gives the destination as "where", the name of the input that holds #sales. The
      // message shows the value and not that name.
      const changed = `changed from ${old.replace('where', '#sales')} to ${chosen}`;
      // With nobody there, neither the old nor the new recipient gets anything. The permission for
      // send_invoice was given when the destination was another.
      expect(await call('send_invoice', toOld, alone)).toMatchObject({
        error: expect.stringContaining(changed),
      });
      expect(await call('send_invoice', toNew, alone)).toHaveProperty('error');
      expect(calls()).toEqual([]);
      // For any other recipient the permission still holds. This call leaves unasked, so the two
      // panels below belong to the two calls after it.
      await call('send_invoice', toOthers, task);
      answers = [approve, approve];
      await call('send_invoice', toNew, task);
      await call('send_invoice', toOld, task);
      expect(panels).toMatchObject([{ args: toNew }, { reason: expect.stringContaining(changed) }]);
      // The one to others and the two that the owner has approved.
      expect(calls()).toHaveLength(3);
    },
  );

  test('is told of the new one when it begins after that', async () => {
    const runId = runFor('slack_channel', '#sales', '#bills');
    models.reply('Done.');
    const { engine, stop } = startRealEngine();
    engine.startRun(runId);
    await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
    await stop();
    // The first request is what the model starts from. The snapshot says #sales in its goal, its
    // plan and its input, and none of these may reach the model.
    const told = JSON.stringify(models.requests[0]?.body);
    expect(told).toContain('#bills');
    expect(told).not.toContain('#sales');
  });

  test('is told of the new one when it is retried', async () => {
    useTool(mcpDispatchTool);
    const noChannel = { code: -32602, message: 'channel_not_found' };
    // A refusal by the service, so nothing is in doubt and the retry is free to send.
    vi.spyOn(mcpBridge, 'callToolDetailed').mockRejectedValueOnce(noChannel);
    models.reply({ calls: [{ name: 'mcp_c1_send_invoice', input: { channel: '#sales' } }] });
    models.reply('There is no such channel.');
    // Old and new are the same at first. The destination changes only after the first attempt has
    // ended.
    const runId = runFor('slack_channel', '#sales', '#sales');
    const { engine, stop } = startRealEngine();
    engine.startRun(runId);
    await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
    getDb()
      .update(playbooks)
      .set({ outputDestination: { kind: 'slack_channel', target: '#bills' } })
      .run();
    models.reply('Done.');
    retryStep(runId, getDb().select().from(runSteps).get()!.id);
    // The first attempt took two requests, the call and the closing text, so the third is the
    // retry's.
    await vi.waitFor(() => expect(models.requests).toHaveLength(3));
    await stop();
    const told = JSON.stringify(models.requests[2]?.body);
    expect(told).toContain('#bills');
    expect(told).not.toContain('#sales');
  });
});

test('a run that is stopped while its write is under way does not write again by itself', async () => {
  // stall keeps the server from answering, so the write is neither confirmed nor refused when the
  // engine stops.
  const write = { name: 'mcp_c1_create_invoice', input: { to: 'Ada', stall: true } };
  useTool(mcpDispatchTool);

  models.reply({ calls: [write] });
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6' });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  const first = await question(runId);
  // True says that the engine has taken the answer as one to the open question.
  expect(engine.provideInput(runId, first.inputId, '{"action":"approve"}')).toBe(true);
  await vi.waitFor(() => expect(calls()).toHaveLength(1), 5000);
  await stop();
  // The record was made before the write left and was not settled, which is how the next engine
  // knows of the doubt.
  expect(listPendingSends('default', runId)).toHaveLength(1);

  models.reply({ calls: [write] });
  models.reply('I left it alone.');
  const { engine: next, stop: stopNext } = startRealEngine();
  // A run with such a record is not taken up again by itself. It is put among those that need the
  // owner, and its error names the tool.
  expect(next.autoResumeInterrupted([readRun(runId)!]).needsConfirmation).toEqual([runId]);
  expect(readRun(runId)?.error).toContain('create_invoice');
  // Once resumed by hand, the model asks for the same write, and the doubt turns it into a
  // question.
  next.resumeRun(runId);
  const second = await question(runId);
  expect(second.props).toMatchObject({ forceConfirm: true, reason: expect.stringContaining('done already') });
  next.provideInput(runId, second.inputId, '{"_cancelled":true}');
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
  await stopNext();
  expect(calls()).toHaveLength(1);
});

test('a run that goes on after a stop writes to the same person again, of whom it still knows', async () => {
  useTool(mcpDispatchTool);
  const send = (note: string) => ({ name: 'mcp_c1_send_invoice', input: { to: 'Ada', note } });
  models.reply({ calls: [send('The first is due.')] });
  // This write needs a yes, so the run waits at a known point: the first message has left, and the
  // engine can be stopped.
  models.reply({ calls: [{ name: 'mcp_c1_create_invoice', input: { for: 'Bob' } }] });
  const taskConfig = { autoApprovedToolNames: ['send_invoice'] };
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6', playbookSnapshot: { taskConfig } });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await question(runId);
  await stop();

  // A second message to the same person. Unlike in the tests above, no check has failed and no
  // send is in doubt, so it counts as further work and not as a repetition, and leaves unasked.
  models.reply({ calls: [send('The second is due as well.')] });
  models.reply('I sent both.');
  const { engine: next, stop: stopNext } = startRealEngine();
  next.resumeRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 5000);
  await stopNext();
  expect(calls()).toHaveLength(2);
});

// Each row has the recipients of the plan's two steps, the number of messages expected to leave,
// and the recipient field if it is not to. Where the plan names Ada once, the second message to
// her is one too many: 1. Where it names her twice or nobody, or where an id can't be matched with
// its channel names, both leave: 2.
test.each<[string, (string | undefined)[], number, object?]>([
  ['again to whom the plan has it write again', [undefined, undefined], 2],
  ['again to whom the plan names otherwise', ['Ada Berg <ada@a.org>', 'Ada Berg <ada@a.org>'], 2],
  ['only once to whom the plan has it write once', ['ada@a.org', 'bob@b.org'], 1],
  ['only once however its tool calls them', ['ada@a.org', 'bob@b.org'], 1, { to_email: 'ada@a.org' }],
  ['only once where the plan has it post once', ['#sales', '#bills'], 1, { channel: 'sales' }],
  ['again where the plan may mean by another name', ['#sales', '#bills'], 2, { channel: 'C024BE91L' }],
])('a run that is sent back for the rest of its plan writes %s', async (_case, planned, count, where) => {
  useTool(mcpDispatchTool);
  upsertSetting('default', 'self_addresses', '["ada@a.org"]');
  const send = (note: string) => ({
    calls: [{ name: 'mcp_c1_send_invoice', input: { ...(where ?? { to: 'ada@a.org' }), note } }],
  });
  // The first closing text lacks "stock", so the check fails and the run is sent back. The second
  // message goes to the same recipient, and it is the plan that decides whether it may leave.
  models.reply(send('The sales'));
  models.reply('Sent the sales.');
  models.reply(send('The stock'));
  models.reply('Sent the stock.');
  const steps = planned.map((to, place) => ({
    id: `${place}`,
    title: 'Send',
    toolName: 'mcp_c1_send_invoice',
    staticInputs: { to },
  }));
  const runId = storeQueuedRun({
    model: 'claude-sonnet-4-6',
    approvalPolicy: 'unattended',
    playbookSnapshot: {
      successCriteria: [{ pattern: 'stock', blocking: true }],
      taskConfig: { autoApprovedToolNames: ['send_invoice'] },
      planData: { steps },
    },
  });
  const { engine, stop } = startRealEngine();
  engine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy(), 5000);
  await stop();
  // Nobody is there to ask, so a message taken for a repetition is missing from the count.
  expect(calls()).toHaveLength(count);
});
