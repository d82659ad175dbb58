/*
 * Checks how a trace of events moves a workflow along: when a step may be marked done or skipped,
 * which step is current, and which approval a write needs. All tests draw on one plan of four
 * steps and build traces from small event helpers. The order of events in a trace matters, since
 * an action counts for a step only if it falls within that step's turn.
 */
import { expect, test } from 'vitest';
import type { AgentTask, CompiledTurnStep } from '#main/contracts/agents.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { workflowApprovalForTool } from './workflowGuard.ts';
import { workflowActiveStep, workflowProgressError } from './workflowSteps.ts';

const approve = (title: string, instructions = '') => ({
  operationId: title.toLowerCase(),
  title,
  instructions,
});
/**
 * Tests address these steps by index: 0 and 1 need no approval, 2 and 3 do. Draft has no tool, so
 * it can be done without an action, and Post has empty instructions to bring out the default text.
 */
const steps: CompiledTurnStep[] = [
  { id: 'find', title: 'Find', toolName: 'search_bids' },
  { id: 'draft', title: 'Draft' },
  {
    id: 'send',
    title: 'Send',
    toolName: 'mcp_a1_send_mail',
    humanApproval: approve('Send', 'Check the address'),
  },
  { id: 'post', title: 'Post', allowedTools: ['post_bill'], humanApproval: approve('Post') },
];
const task = (fields: Partial<AgentTask> = {}): AgentTask => ({
  type: 'playbook-step',
  workspaceId: 'w',
  agentId: 'sam',
  compiledSteps: steps,
  ...fields,
});
/**
 * Tools missing here, such as post_bill, have an undefined effect in the lookup.
 */
const effects: Record<string, SideEffectType> = {
  search_bids: 'external_read',
  mcp_a1_send_mail: 'external_send',
  mcp_b2_send_mail: 'external_send',
  read_mail: 'external_read',
};

/**
 * Gives each call its own id, which its result repeats, so the two can be paired even when other
 * events stand between them.
 */
let calls = 0;
function ran(tool: string, output: unknown = 'done'): AgentEvent[] {
  const id = `call-${++calls}`;
  return [
    { type: 'tool_call', tool, input: {}, id },
    { type: 'tool_result', tool, output, outcome: 'ok', durationMs: 1, id },
  ];
}
const mark = (index: number, status = 'done'): AgentEvent => ({ type: 'plan_update', index, status });

const CURRENT = 'Complete the current workflow step';
const ACTION = 'Complete a successful action';
const SKIP = 'An explicit approval step cannot be skipped';
/**
 * Find is done and Draft skipped, which makes Send at index 2 the current step.
 */
const toSend = [mark(0), mark(1, 'skip')];
/**
 * Built once so that both events keep the same id; one case below places the call before Send's
 * turn and the result inside it.
 */
const mail = ran('mcp_a1_send_mail');

// Each row holds a name, the trace so far, the step index, the new status and the expected error.
// A result with an error in its output does not count, even though its outcome is "ok". Sending
// through mcp_b2_send_mail satisfies a step that names mcp_a1_send_mail, so the same tool of
// another connection is accepted.
test.each<[string, AgentEvent[], number, string, string | undefined]>([
  ['done without an action', [], 0, 'done', ACTION],
  ['done after its action', ran('search_bids'), 0, 'done', undefined],
  ['done after a failed action', ran('search_bids', { error: 'late' }), 0, 'done', ACTION],
  ['done before its turn', ran('search_bids'), 1, 'done', CURRENT],
  ['done although it is no step', [], 0.5, 'done', CURRENT],
  ['skipped without an approval', [], 0, 'skip', undefined],
  ['done without tools of its own', [mark(0)], 1, 'done', undefined],
  ['skipped although it needs approval', toSend, 2, 'skip', SKIP],
  ['done after an approved action', [...toSend, ...ran('mcp_b2_send_mail')], 2, 'done', undefined],
  ['done with an action of an earlier step', [...mail, ...toSend], 2, 'done', ACTION],
  ['done with a call of an earlier step', [mail[0]!, ...toSend, mail[1]!], 2, 'done', ACTION],
  [
    'done after it was marked as being worked on',
    [...toSend, ...ran('mcp_a1_send_mail'), mark(2, 'active')],
    2,
    'done',
    undefined,
  ],
  ['worked on again', [mark(0)], 0, 'active', undefined],
  ['done after all others', [...toSend, mark(2), mark(3)], 3, 'done', CURRENT],
])('a step can be marked %s: %#', (_, trace, index, status, error) => {
  const given = workflowProgressError(task(), { index, status }, trace, (name) => effects[name]);
  // The constants are fragments of the messages, hence a containment check instead of equality.
  if (error) expect(given).toContain(error);
  else expect(given).toBeUndefined();
});

test('a workflow without approvals has no rules, and an approval step needs more than reading', () => {
  // The first two steps carry no approval, so index 1 may be marked done with an empty trace,
  // which the full plan refuses.
  const free = task({ compiledSteps: steps.slice(0, 2) });
  expect(workflowProgressError(free, { index: 1, status: 'done' }, [], () => undefined)).toBeUndefined();
  // The step allows read_mail and the call succeeds, but its effect is external_read, so it cannot
  // complete a step that needs approval.
  const reading = task({
    compiledSteps: [{ id: 'a', title: 'A', allowedTools: ['read_mail'], humanApproval: approve('A') }],
  });
  const error = workflowProgressError(
    reading,
    { index: 0, status: 'done' },
    ran('read_mail'),
    (name) => effects[name],
  );
  expect(error).toContain(ACTION);
});

// Steps completed in the task and marks in the trace add up: "find" from the task and mark(1) lead
// to "send". A later "active" mark reopens a finished step, and an operation id selects its step
// directly. With all steps completed there is no current one.
test.each<[Partial<AgentTask>, AgentEvent[], string | undefined]>([
  [{}, [], 'find'],
  [{ workflowCompletedStepIds: ['find'] }, [mark(1)], 'send'],
  [{}, [mark(0), mark(1), mark(0, 'active')], 'find'],
  [{ workflowOperationId: 'post' }, [], 'post'],
  [{ workflowCompletedStepIds: steps.map(({ id }) => id) }, [], undefined],
])('with %o and %o the current step is %s', (fields, trace, id) =>
  expect(workflowActiveStep(task(fields), trace)?.id).toBe(id),
);

// Every trace stands at Send. The tool post_bill still gets the approval of Post, and delete_file,
// which no step names, gets both approvals combined.
test.each<[string, string, AgentEvent[], string | undefined]>([
  ['its own step', 'mcp_a1_send_mail', toSend, 'Send'],
  ['another step', 'post_bill', toSend, 'Post'],
  ['no step', 'delete_file', toSend, 'Workflow approval'],
  ['a step without approval', 'search_bids', toSend, undefined],
])('a write that belongs to %s is approved as %s', (_, tool, trace, title) => {
  const approval = workflowApprovalForTool(task(), tool, 'external_write', trace);
  expect(approval?.title).toBe(title);
  if (title === 'Workflow approval') {
    // Ids are joined with a comma in step order, and the empty instructions of Post give way to
    // the default sentence.
    expect(approval).toMatchObject({
      operationId: 'send,post',
      instructions: 'Send: Check the address\nPost: Review this action before proceeding.',
    });
  }
  // The same tools need no approval when the effect is only a read.
  expect(workflowApprovalForTool(task(), tool, 'external_read', trace)).toBeUndefined();
});
