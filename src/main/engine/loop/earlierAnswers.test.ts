/*
 * Checks what becomes of the owner's answers when an interrupted run is resumed and its agent asks
 * the same things again. Each test stores a run whose event log has two unanswered calls, with the
 * answers to both in the command table, and resumes it through a real engine with a scripted
 * agent. The shared `tool` names the tool to be approved, in the stored log as in the script, so a
 * test must set it before it stores the run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, runCommands, runSteps } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine } from '../createExecutionEngine.ts';
import {
  createScriptedRuntime,
  provideScriptedAgents,
  storeQueuedRun,
  type AgentScript,
} from '../engine.fixture.ts';
import { recordSendPending, runSendStream } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';

useTestDatabase();

/** A tool of a connection, whose calls are on record. */
let tool = 'mcp_mail_send_email';
/**
 * A function, because `tool` changes between cases. The stored panel and the one asked anew must
 * have equal props, or they would not count as the same question.
 */
const approvalOf = () => ({ toolName: tool, args: { to: 'ann@example.com' } });

/**
 * Returns what it was told as its answer, so the output of the step shows which answers arrived.
 */
const script: AgentScript = async ({ call, ask }) => {
  const colour = await call('ask_user', {}, async () => ({
    answer: await ask('ask_user', { question: 'Which?' }),
  }));
  const approval = approvalOf();
  const sent = await call(tool, approval.args, () => ask('tool_approval', approval));
  return JSON.stringify({ colour, sent });
};

let stop: (() => unknown)[] = [];
beforeEach(() => {
  tool = 'mcp_mail_send_email';
  stop = [
    provideScriptedAgents(script),
    provide(executionEngine, createExecutionEngine({ createRuntime: () => createScriptedRuntime(script) })),
  ];
});
afterEach(async () => {
  // The engine is reached through the service, so it is shut down before it is withdrawn. The
  // short limit is for runs that still wait for an answer at the end of a test.
  await executionEngine.shutdown({ timeoutMs: 100 });
  for (const withdraw of stop) withdraw();
});

/** A run whose process ended after the owner had answered and before anything came of it. */
function storeStoppedRun(): string {
  const approval = approvalOf();
  const runId = storeQueuedRun({ status: 'interrupted' });
  const panel = { type: 'ui_panel', blocking: true };
  // Neither call has a `tool_result`, which is what keeps both questions open.
  const eventLog = [
    { type: 'tool_call', tool: 'ask_user', input: {}, id: '1' },
    { ...panel, panelType: 'ask_user', inputId: 'colour', props: { question: 'Which?' } },
    { type: 'tool_call', tool, input: approval.args, id: '2' },
    { ...panel, panelType: 'tool_approval', inputId: 'send', props: approval },
  ];
  getDb().insert(runSteps).values({ id: 's', runId, name: 'Work', type: 'action', eventLog }).run();
  const command = { runId, type: 'provide_input' as const, createdAt: '2026' };
  getDb()
    .insert(runCommands)
    .values([
      { ...command, id: 'a', payload: { inputId: 'colour', answer: '{"answer":"red"}' } },
      // The agent had it already.
      { ...command, id: 'b', payload: { inputId: 'send', answer: 'approve' }, consumedAt: '2026' },
    ])
    .run();
  return runId;
}

it('goes on with what the owner has answered already', async () => {
  const runId = storeStoppedRun();
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
  const { output } = getDb().select().from(runSteps).get()!;
  // The colour comes back as the result of the call that asked, parsed from its JSON text, while
  // the approval reaches the question that is asked anew.
  expect(output).toEqual({ content: '{"colour":{"answer":"red"},"sent":"approve"}' });
  // This includes the copy that was stored for the new question, so no answer is left over for
  // another one.
  expect(
    getDb()
      .select()
      .from(runCommands)
      .all()
      .every(({ consumedAt }) => consumedAt),
  ).toBe(true);
});

it('takes an answer for one question only', async () => {
  const runId = storeStoppedRun();
  // Asks for the same approval a second time in one attempt, when the first has used up the stored
  // answer.
  const again: AgentScript = async (turn) => {
    await script(turn);
    return String(await turn.ask('tool_approval', approvalOf()));
  };
  stop.push(provideScriptedAgents(again));
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.pendingInput).toMatchObject({ props: approvalOf() }));
  // The first approval has the same props, so the wait above might have caught that one. The pause
  // gives a run that has its answer time to move on.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(runStatus(runId)).toBe('awaiting_input');
});

// The flag says whether a send is recorded as pending. Only the first case needs it: a click's
// approval is not taken over, and an approval already consumed counts again only for a
// connection's tool.
it.each([
  ['a call that was handed over', 'mcp_mail_send_email', true],
  ['a click, whose page is gone', 'mcp_web_browser_click', false],
  ['a tool of Tavrin itself, of which nothing is on record either', 'send_room_reply', false],
])('asks again before an act that may have happened: %s', async (_case, name, isPending) => {
  tool = name;
  const runId = storeStoppedRun();
  // Must be on record before the run is resumed, since the doubt is looked up when the question is
  // asked again.
  if (isPending) recordSendPending('default', { stream: runSendStream(runId), keyHash: 'k' }, { tool });
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'));
  const pending = readRun(runId)?.pendingInput;
  expect(pending).toMatchObject({ panelType: 'tool_approval', props: approvalOf() });
  // The script returns a refusal like any other answer, so the run completes.
  expect(executionEngine.provideInput(runId, String(pending?.inputId), 'reject')).toBe(true);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'));
});
