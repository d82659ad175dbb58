/*
 * Work that was held back while the owner was away is followed from the first run to its end. The
 * first three tests drive the real engine with queued model replies: a run without an owner holds
 * a call back and ends with errors, a retry brings the question up again, and the owner's answer
 * lets the run complete. The other tests skip the engine's work and store ended runs with a ready
 * event log, then check what the next run of a job or the owner is told. Replies have to be queued
 * before the step that uses them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { heldMessages } from '#main/contracts/heldMessages.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, playbooks, runSteps, timestamp } from '#main/db/index.ts';
import { hasWorkReadOutside, markWork } from '#main/lib/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { agentRuntime, updatePlaybook } from '#main/runtime/index.ts';
import { useTestRuntime, useTool } from '#main/runtime/runtime.fixture.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { FELL_SHORT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { answerJobTool } from '../answers/answerJobTool.ts';
import { answerHeldQuestion, listHeldQuestions } from '../answers/heldQuestions.ts';
import { answerRun, retryStep } from '../answers/ownerCommands.ts';
import { insertRunCommand } from '../answers/insertRunCommand.ts';
import { sinceLastRun } from '../briefing/sinceLastRun.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { askUserTool } from '../gates/askUserTool.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import { chatSendStream, recordSendCommitted, recordSendPending } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';
import { ACCOUNT_GONE, heldBackReason } from './heldBack.ts';
import { listHeldMessages, listWaitingPeople } from './heldMessages.ts';
import { writtenAlready } from './writtenAlready.ts';

const { models } = useModelStandIns();
useTestRuntime();

let running: ReturnType<typeof startRealEngine>;
// The void makes the hook return nothing, since Vitest would take a returned function for a
// cleanup.
beforeEach(() => void (running = startRealEngine()));
afterEach(() => running.stop());

/**
 * Runs stored with the same playbookId count as runs of one job, so storing this again gives the
 * next run of the job that a test has just looked at.
 */
const job = {
  playbookId: 'answers',
  playbookSnapshot: {},
  triggerKind: 'schedule',
  triggeredBy: 'hook',
} as const;

test('a message that could not leave when its owner came for it waits on, and leaves once', async () => {
  const sent: unknown[] = [];
  let isAway = true;
  useTool({
    name: 'send_mail',
    sideEffects: 'external_send',
    sideEffectClass: 'write',
    // The flag is read at each call, so the same tool fails on the first approved retry and works
    // on the second.
    execute: async (input) => {
      // Two sentences on purpose: whyFailed keeps the first for the owner, and the second is meant
      // for the agent.
      if (isAway) throw new Error('The mailbox does not answer. Tell the user.');
      return { sent: sent.push(input) };
    },
  });
  const message = { to: 'bob@mill.example', text: 'Yes, gladly' };
  models.reply({ calls: [{ name: 'send_mail', input: message }] });
  models.reply('Written.');
  const model = 'claude-sonnet-4-6';
  const runId = storeQueuedRun({ ...job, model, approvalPolicy: 'unattended' });
  running.engine.startRun(runId);
  // The condition yields the row itself once the status fits, so waitUntil hands back the run and
  // not just true.
  const ended = async (status: string) =>
    vi.waitUntil(() => readRun(runId)?.status === status && readRun(runId), { timeout: 20_000 });
  await ended('completed_with_errors');

  // The run asks anew after each retry, and the answer must carry the id of that question, so it
  // is read from the pending input first.
  const retry = async () => {
    retryStep(runId);
    const asked = await vi.waitUntil(() => readRun(runId)?.pendingInput, { timeout: 20_000 });
    answerRun({ runId, inputId: String(asked.inputId), answer: '{"action":"approve"}' });
  };
  // In a train, neither the mailbox nor the model can be reached.
  models.reply({ fail: 'invalidKey' });
  await retry();
  const failed = await ended('failed');
  // Though the run has now failed, it keeps the mark that something is held back. The next run of
  // the job must still learn of the message, or it would write it again.
  expect(failed).toMatchObject({ inputs: { [HELD_BACK_INPUT_KEY]: true } });
  expect(failed && failed.error).toContain(
    'The message to bob@mill.example could not leave: The mailbox does not answer.',
  );
  const next = readRun(storeQueuedRun(job))!;
  expect(writtenAlready(next)).toContain('bob@mill.example');

  isAway = false;
  models.reply('Sent.');
  await retry();
  await ended('completed');
  // The failed attempt threw before the push, so one entry means that the message left exactly
  // once.
  expect(sent).toEqual([message]);
});

test('what a job asks while nobody is there waits for its owner, and the work goes on with his answer', async () => {
  useTool(askUserTool);
  const question = 'ana@mill.example books only with a photo booth. Do you bring one?';
  models.reply({ calls: [{ name: 'ask_user', input: { question, options: ['Yes', 'No'] } }] });
  models.reply('Ana waits for your word.');
  const model = 'claude-sonnet-4-6';
  const runId = storeQueuedRun({ ...job, model, approvalPolicy: 'unattended' });
  running.engine.startRun(runId);
  const ended = async (status: string) =>
    vi.waitUntil(() => readRun(runId)?.status === status && readRun(runId), { timeout: 20_000 });
  const waiting = await ended('completed_with_errors');
  expect(waiting && waiting.error).toContain(question);

  // Only the first run is marked here. That the next one turns out marked as well shows that the
  // mark travels with the question, whose words may come from outside.
  markWork(readRun(runId)!.workspaceId, runId);
  const next = storeQueuedRun(job);
  expect(writtenAlready(readRun(next)!)).toContain(question);
  expect(hasWorkReadOutside(next)).toBe(true);
  // A question stays with its own job: a run of another playbook is not told of it.
  expect(writtenAlready(readRun(storeQueuedRun({ ...job, playbookId: 'other' }))!)).toBeUndefined();

  // Meanwhile the owner has written the job anew, and what it does with his answer follows that.
  const written = {
    name: 'Answers',
    instructions: 'Answer Ana.',
    createdAt: timestamp(),
    lastModified: timestamp(),
  };
  // The run itself holds an empty snapshot, so the new instructions can reach the model only
  // through this row. It must exist before the update below can change it.
  getDb()
    .insert(playbooks)
    .values({ ...written, id: job.playbookId, workspaceId: readRun(runId)!.workspaceId })
    .run();
  const instructions = 'Answer Ana by letter only.';
  updatePlaybook({ id: job.playbookId, instructions }, { byOwner: true });

  models.reply('Told her.');
  retryStep(runId);
  const asked = await vi.waitUntil(() => readRun(runId)?.pendingInput, { timeout: 20_000 });
  expect(asked).toMatchObject({ props: { question, options: ['Yes', 'No'] } });
  // While the question stood there, he had a chat write to her, and to somebody else.
  const { workspaceId } = readRun(runId)!;
  // The question names ana and not bob, so of the two messages only hers belongs in what the job
  // is told when it goes on.
  for (const addressee of ['ana@mill.example', 'bob@mill.example']) {
    const key = { stream: chatSendStream('chat'), keyHash: addressee };
    recordSendPending(workspaceId, key, { tool: TOOL, call: `Sent to ${addressee}`, addressee });
    recordSendCommitted(workspaceId, key, { tool: TOOL });
  }
  // He has it open on Home, and answers in a chat all the same.
  const [open] = listHeldQuestions(workspaceId);
  // The answer goes by the id of the listed question and not by that of the pending input, and
  // must still reach the run that already stands open with it.
  answerHeldQuestion(workspaceId, open!.id, { answer: 'Yes, for 350' });
  await ended('completed');
  expect(JSON.stringify(models.requests.at(-1))).toContain('Yes, for 350');
  expect(JSON.stringify(models.requests.at(-1))).toContain(instructions);
  expect(JSON.stringify(models.requests.at(-1))).toContain('Sent to ana@mill.example');
  expect(JSON.stringify(models.requests.at(-1))).not.toContain('Sent to bob@mill.example');
});

test('what the owner answers in a chat ends the question on Home, and its job goes on with his own words', async () => {
  useTool(askUserTool);
  useTool(answerJobTool);
  const model = 'claude-sonnet-4-6';
  const question = 'Erik wants a photo booth. Do you bring one?';
  models.reply({ calls: [{ name: 'ask_user', input: { question } }] });
  models.reply('Erik waits for your word.');
  const runId = storeQueuedRun({ ...job, playbookName: 'Bookings', model, approvalPolicy: 'unattended' });
  const { workspaceId } = readRun(runId)!;
  // Marked before the start, so that the question counts as possibly written by a stranger and its
  // text is kept out of unrelated chats.
  markWork(workspaceId, runId);
  running.engine.startRun(runId);
  await vi.waitUntil(() => readRun(runId)?.status === 'completed_with_errors', { timeout: 20_000 });
  // The chat reaches the held questions through this contract. What provide returns is run at the
  // end, so that later tests do not get these lists.
  onTestFinished(provide(heldMessages, { list: listHeldMessages, questions: listHeldQuestions }));

  // Using the words as the session id gives each chat a session of its own, so nothing said in one
  // can show up in the request of another.
  const chat = (userMessage: string): AgentTask => ({
    type: 'chat',
    workspaceId,
    agentId: DEFAULT_ASSISTANT_AGENT_ID,
    sessionId: userMessage,
    userMessage,
    modelOverride: model,
  });
  const ask = async (words: string) => {
    await agentRuntime.executeStep(chat(words));
    return JSON.stringify(models.requests.at(-1));
  };
  // Of what a stranger may have written, a chat about something else gets the name alone.
  models.reply('Nobody.');
  const [asked] = listHeldQuestions(workspaceId);
  const others = await ask('Who owes us money?');
  // The id has to be there, since answer_job needs it to say which question is meant.
  expect([others.includes(asked!.id), others.includes(question)]).toEqual([true, false]);

  models.reply({ calls: [{ name: 'answer_job', input: { id: asked!.id, answer: 'Yes, for $350' } }] });
  const words = 'Photo booth yes, 350, tell him';
  models.reply('Bookings goes on.');
  models.reply('Told him.');
  await ask(words);
  await vi.waitUntil(() => readRun(runId)?.status === 'completed', { timeout: 20_000 });
  // All requests are searched and not just the last, since the chat and the job it sets going both
  // send some.
  const requests = models.requests.map((request) => JSON.stringify(request));
  // The tool was given a shortened answer, Yes, for $350. The job must get the owner's full
  // sentence next to its question, so that a chat's wrong reading of him does not go unnoticed.
  expect(
    requests.some(
      (request) => request.includes(question) && request.includes('<notes>') && request.includes(words),
    ),
  ).toBe(true);
  expect(requests.some((request) => request.includes('meaning') && request.includes(words))).toBe(true);
  models.reply('Nothing.');
  // With the question answered nothing waits any more, and the tool's name must be gone from the
  // request.
  expect(await ask('What is new?')).not.toContain('answer_job');
});

const TOOL = 'mcp_mail_send';
const ANSWER = { to: 'ana@mill.example', inReplyTo: 'm1' };
/**
 * By default the call is rejected without being marked as held. Each test turns it into a held,
 * declined or failed one through the fields it passes, which are spread last.
 */
const answered = (result: Partial<Extract<AgentEvent, { type: 'tool_result' }>>): AgentEvent[] => [
  { type: 'tool_call', tool: TOOL, input: ANSWER, id: '1' },
  { type: 'tool_result', tool: TOOL, output: {}, id: '1', durationMs: 1, outcome: 'rejected', ...result },
];

/**
 * The given fields come after the status, so a test can store another ending. The single step
 * borrows the id of its run.
 */
function storeEnded(fields: Parameters<typeof storeQueuedRun>[0], eventLog: AgentEvent[] = []): string {
  const runId = storeQueuedRun({ ...job, status: 'completed', ...fields });
  const events = eventLog.map((event) => ({ ...event }));
  getDb()
    .insert(runSteps)
    .values({ id: runId, runId, name: 'Write', type: 'action', eventLog: events })
    .run();
  return runId;
}

const HELD = { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true } } as const;

// A held approval does not move the start back, since that work is done but for a yes. A run that
// also fell short, or was only a rehearsal, has left Tuesday's span uncovered, so the next run
// begins at Monday again.
test.each<[string, 'Monday' | 'Tuesday', Parameters<typeof storeQueuedRun>[0]]>([
  ['is done', 'Tuesday', {}],
  ['waits for a yes', 'Tuesday', HELD],
  [
    'waits for a yes and has missed a mailbox',
    'Monday',
    { ...HELD, inputs: { ...HELD.inputs, [FELL_SHORT_INPUT_KEY]: true } },
  ],
  ['was a rehearsal', 'Monday', { mode: 'rehearsal' }],
])('a job whose run of Tuesday %s catches up since %s', (_what, day, fields) => {
  storeEnded({ startTime: '2026-03-02T09:00:00.000Z' });
  storeEnded({ startTime: '2026-03-03T09:00:00.000Z', ...fields });
  const next = readRun(storeQueuedRun({ ...job, startTime: '2026-03-04T09:00:00.000Z' }))!;
  expect(sinceLastRun(next)).toContain(`began on ${day}`);
});

test('an answer that the owner has declined is written no more, also where he had started the work himself', () => {
  const runId = storeEnded({ startTime: timestamp() }, answered({ declined: true }));
  // This puts an answer of the owner on record for the run. The declined message must be reported
  // all the same.
  insertRunCommand({ runId, type: 'provide_input', payload: { inputId: 'i', answer: '{}' } });
  expect(writtenAlready(readRun(storeQueuedRun(job))!)).toContain('in answer to message m1');
});

test.each<[string, object, string, string | undefined]>([
  ['an answer that another job has ready', { playbookId: 'urgent' }, TOOL, 'in answer to message m1'],
  ['what a room works on', { playbookId: 'urgent', roomId: 'secret' }, TOOL, undefined],
  ['an answer whose account was removed', {}, 'mcp_removed_send', undefined],
])('a job is told of %s', (_what, fields, tool, told) => {
  // The connection named mail is what gives mcp_mail_send an account. There is none named removed,
  // so the last row's answer could not be sent and is not reported as ready.
  addConnection('mail', { transport: 'stdio', command: 'mail', args: [], env: {} }, { status: 'connected' });
  const held = answered({ output: { heldBack: true } }).map((event) => ({ ...event, tool }));
  storeEnded({ ...HELD, ...fields }, held as AgentEvent[]);
  const text = writtenAlready(readRun(storeQueuedRun(job))!);
  expect(text).toEqual(told && expect.stringContaining(told));
});

test('a job that may not end itself asks for it once, and not each morning', () => {
  const change = answered({ output: { heldBack: true } }).map((event) => ({
    ...event,
    tool: 'update_playbook',
  }));
  storeEnded(HELD, change as AgentEvent[]);
  // The pattern is anchored at the end, so update_playbook must come last in the text, and the s
  // flag lets it match across lines.
  expect(writtenAlready(readRun(storeQueuedRun(job))!)).toMatch(/turning this job off.*: update_playbook$/s);
});

// Two jobs hold a message to the same person. Asking by run or by job gives her once, and a job
// without held calls gives an empty list.
test('who would be left without an answer is known before a run or its job is deleted', () => {
  const runId = storeEnded(HELD, answered({ output: { heldBack: true } }));
  storeEnded({ ...HELD, playbookId: 'urgent' }, answered({ output: { heldBack: true } }));
  const people = (of: Parameters<typeof listWaitingPeople>[1]) =>
    listWaitingPeople(readRun(runId)!.workspaceId, of);
  expect([
    people({ runId }),
    people({ playbookId: job.playbookId }),
    people({ playbookId: 'other' }),
  ]).toEqual([['ana@mill.example'], ['ana@mill.example'], []]);
});

test('an answer that was declined in one job is asked for by no other', () => {
  const runId = storeEnded({ startTime: timestamp(), playbookId: 'urgent' }, answered({ declined: true }));
  insertRunCommand({ runId, type: 'provide_input', payload: { inputId: 'i', answer: '{}' } });
  expect(writtenAlready(readRun(storeQueuedRun(job))!)).toContain('did not want sent');
});

test('the owner reads that a message cannot leave through an account that he has removed', () => {
  const [call, held] = answered({ output: { heldBack: true } });
  const again = answered({ outcome: 'error', output: { error: `${ACCOUNT_GONE} Use list_entities.` } });
  // The repeated call needs its own id, and only the call says what it repeats. The failed result
  // finds that through its id, and the failure is then noted on the held message, which goes on
  // waiting.
  const repeated = again.map((event) => ({
    ...event,
    id: '2',
    ...(event.type === 'tool_call' && { repeats: '1' }),
  }));
  const run = readRun(storeQueuedRun(job))!;
  const events = [call!, held!, ...repeated] as AgentEvent[];
  // Only the first sentence of the error survives, which equals ACCOUNT_GONE exactly. That
  // equality makes the call count as a message even if the registry knows no effect for its tool,
  // and it chooses the advice to answer from another account.
  expect(heldBackReason(run, readPreparedPlaybook(run), events)).toBe(
    `The message to ana@mill.example could not leave: ${ACCOUNT_GONE} See the run to read it, and answer from another account.`,
  );
});
