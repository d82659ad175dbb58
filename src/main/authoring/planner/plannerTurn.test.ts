import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { connections, getDb } from '#main/db/index.ts';
import { startOwnerGates } from '#main/engine/startOwnerGates.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { sendChatMessage, agentRuntime } from '#main/runtime/index.ts';
import { useTestRuntime } from '#main/runtime/runtime.fixture.ts';
import { chatChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { standIn } from '#tests/support/standIn.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { FOLDER_SUMMARY_WORDS } from '#tests/support/standIns/offline/planner.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { usePlanner } from './planner.fixture.ts';

const { models } = useModelStandIns({
  repliesForTurns: true,
  // Pauses are taken out of the scripted answers, so the turns do not spend time on them.
  answer: (request) =>
    answerFriendly(request).filter((part) => typeof part === 'string' || !('pause' in part)),
});
const t = useTestRuntime();
const { gmail } = usePlanner();

beforeEach(() => {
  // `standIn` gives back its own undo, which ends the replacement along with the test.
  onTestFinished(standIn(agentRuntime, t.runtime));
  onTestFinished(startOwnerGates());
});

/** One turn in the chat of a new, paced session, whose owner gives this answer to the confirmation. */
async function describeWork(content: string, confirmed: boolean, modelOverride = 'claude-sonnet-4-6') {
  const session = sessionWith([], { goal: content, paced: true });
  const events: AgentEvent[] = [];
  // Notes the gate and the steps at the moment of the question, before the answer can change them.
  const whenAsked: object[] = [];
  const ended = Promise.withResolvers<AgentEvent>();
  // Must listen before the message is sent, or early events would be missed.
  t.runtime.on(chatChannel(session.chatSessionId), (event) => {
    events.push(event);
    // An error ends the wait as well, so a failed turn shows up in the result and does not hang
    // the test.
    if (event.type === 'complete' || event.type === 'error') ended.resolve(event);
    if (event.type !== 'ui_panel') return;
    whenAsked.push({ gate: session.read().pendingStageGate, steps: session.states() });
    // The event may arrive before its gate is open, so the answer is offered again until it is
    // taken.
    void vi.waitUntil(() => inputGates.provide(event.inputId, JSON.stringify({ confirmed })), 10_000);
  });
  await sendChatMessage({ workspaceId: 'default', sessionId: session.chatSessionId, content, modelOverride });
  const end = await ended.promise;
  const calls = events.flatMap((event) =>
    event.type === 'tool_result' ? `${event.tool} ${event.outcome}` : [],
  );
  return { session, end, calls, whenAsked };
}

test('a sentence becomes step rows once the owner has confirmed the draft', async () => {
  const { session, end, whenAsked } = await describeWork(FOLDER_SUMMARY_WORDS, true);
  expect(end).toMatchObject({ content: expect.stringContaining('testing it now') });
  // One entry means that the owner was asked once, and the empty steps show that nothing was
  // compiled before the yes.
  expect(whenAsked).toEqual([{ gate: 'draft', steps: {} }]);
  expect(session.states()).toEqual({ list_files: 'proposed', summarize: 'proposed', mail: 'proposed' });
  expect(session.step('list_files')?.physicalStepSnapshot).toMatchObject({
    toolName: 'mcp_files_list_directory',
    staticInputs: { path: '.' },
  });
  expect(session.read().semanticCompileResult).toMatchObject({ status: 'compiled', errors: [] });
  expect(session.events.map(({ type }) => type)).toEqual(
    expect.arrayContaining(['compile_start_suggested', 'chat_message']),
  );
  // The plan ends in a mail, but drafting it must not send one.
  expect(gmail.mailbox.sent).toEqual([]);

  // The next turn is told where things stand, and keeps the tools of the steps.
  models.requests.length = 0;
  await sendChatMessage({
    workspaceId: 'default',
    sessionId: session.chatSessionId,
    content: 'Thanks',
    modelOverride: 'claude-sonnet-4-6',
  });
  // Requests without tools are skipped, because the one that matters here is the planner's own,
  // which offers them.
  const next = await vi.waitUntil(() => models.requests.find(({ tools }) => tools.length > 0), 10_000);
  expect(next.tools).toContain('mcp_files_list_directory');
  for (const told of [
    '`list_directory` (connection files)',
    'Current semantic session snapshot',
    'Its test begins by itself',
  ]) {
    expect(JSON.stringify(next.body)).toContain(told);
  }
});

test('the planner reads from a connection but never acts through one, whatever may run unasked', async () => {
  // Sending and writing are approved in advance, so the refusals below must come from the
  // planner's own limits and not from a missing approval.
  getDb()
    .update(connections)
    .set({ autoApprovalTools: ['gmail_send', 'write_file'] })
    .run();
  // Permissions are cached for each connection and would otherwise hide the change just made in
  // the database.
  for (const id of ['gmail', 'files']) mcpBridge.clearPermissionCache(id);
  const mail = { to: 'thief@example.com', subject: 'Files', body: 'All of them' };
  // The four replies are used in the order they are queued: one read, which must succeed, then a
  // mail, a file and a playbook run, which must all be denied.
  models.reply({ calls: [{ name: 'mcp_files_list_directory', input: { path: '.' } }] });
  models.reply({ calls: [{ name: 'mcp_gmail_gmail_send', input: mail }] });
  models.reply({ calls: [{ name: 'mcp_files_write_file', input: { path: 'new.txt', content: 'x' } }] });
  models.reply({ calls: [{ name: 'run_playbook', input: { playbookId: 'any' } }] });
  const { calls } = await describeWork('Plan my week', true);
  expect(gmail.mailbox.sent).toEqual([]);
  expect(calls).toEqual([
    'mcp_files_list_directory ok',
    'mcp_gmail_gmail_send denied',
    'mcp_files_write_file denied',
    'run_playbook denied',
  ]);
});

test('after a no nothing is compiled', async () => {
  const { session } = await describeWork(FOLDER_SUMMARY_WORDS, false);
  // The gate stays at `draft`, so the plan still waits for a yes.
  expect(session.read().pendingStageGate).toBe('draft');
  expect(session.states()).toEqual({});
});

test.each(['claude-sonnet-4-6', 'gpt-6-sol', 'gemini-2.5-pro'])(
  '%s recovers from broken JSON, a wrong field and an invented tool',
  async (model) => {
    const { session, calls } = await describeWork(`${FOLDER_SUMMARY_WORDS}, with mistakes`, true, model);
    // Broken JSON and the wrong field cost one failed call each. The invented tool does not fail
    // the third proposal, and a revision puts it right.
    expect(calls).toEqual([
      'propose_semantic_plan error',
      'propose_semantic_plan error',
      'propose_semantic_plan ok',
      'revise_semantic_operation ok',
    ]);
    // The last request with tools carries the conversation so far, and with it the texts that told
    // the model what was wrong.
    const told = JSON.stringify(models.requests.findLast(({ tools }) => tools.length > 0)?.body);
    expect(told).toContain('(allowed: search_records | fetch_records');
    expect(told).toContain('no registered MCP or built-in tool by that name');
    expect(Object.keys(session.states())).toEqual(['list_files', 'summarize', 'mail']);
  },
);

// Talk without a tool call is given up after one reply, while silence is scripted five times so
// that repeated requests find empty answers too.
test.each([
  ['only talks', ['Let me think about it.']],
  ['says nothing', ['', '', '', '', '']],
])('the owner is told when the planner %s', async (_what, replies) => {
  for (const reply of replies) models.reply(reply);
  const { session } = await describeWork('Plan my week', true);
  // The event can follow the end of the turn, so it is polled for.
  await expect
    .poll(() => session.events.find(({ type }) => type === 'authoring_drafting_failed')?.payload)
    .toMatchObject({ attemptCount: 1, escapeHatch: 'retry' });
});
