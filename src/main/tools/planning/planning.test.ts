/*
 * Runs the planning tools through their execute method, with a test database and contexts from a
 * fixture. Calls that share a context share its trace, and the plan is rebuilt from that trace, so
 * the order of calls within a test matters. The owner's answer and the execution engine are stubs.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { agents, getDb, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { citeSources } from './citeSources.ts';
import { completeStep } from './completeStep.ts';
import { createPlan } from './createPlan.ts';
import { revisitStep } from './revisitStep.ts';
import { spawnSubAgent } from './spawnSubAgent.ts';
import { updatePlan } from './updatePlan.ts';

useTestDatabase();

/**
 * Without a context the call gets a new one with a trace of its own, so calls that build on each
 * other must pass the same one.
 */
const call = async (tool: ToolDefinition, input: object, context = toolContext()) =>
  (await tool.execute({ ...input }, context)) as Record<string, unknown>;

test('a plan is set up, followed, closed and opened again', async () => {
  const context = toolContext();
  expect(await call(updatePlan, { index: 0, status: 'done' }, context)).toHaveProperty('error');
  // The blank entry is dropped, which leaves Collect, Sort and Send as steps 0 to 2.
  await call(createPlan, { steps: ['Collect', { title: 'Sort' }, ' ', 'Send'] }, context);
  expect(await call(updatePlan, { index: 0, status: 'done' }, context)).toMatchObject({
    step: 'Collect',
    next: { index: 1, text: 'Sort' },
  });
  // No index is given: the step closed is Sort, the first one still open.
  expect(await call(completeStep, { summary: 'Sorted by date' }, context)).toMatchObject({ step: 'Sort' });
  // Had the blank entry been kept, Send would be step 3 and this call would succeed.
  expect(await call(updatePlan, { index: 3, status: 'done' }, context)).toEqual({
    error: 'The plan has the steps 0 to 2. There is no step 3.',
  });
  // No step sits between 1 and 2, and the index must not be rounded to either.
  expect(await call(updatePlan, { index: 1.5, status: 'done' }, context)).toHaveProperty('error');
  await call(updatePlan, { index: 2, status: 'skip' }, context);
  // Step 0 is open again, yet all count as marked: the search for the next step leaves out the one
  // just marked, and the others are done and skipped.
  expect(await call(revisitStep, { index: 0, reason: 'Two are missing' }, context)).toMatchObject({
    status: 'active',
    allStepsMarked: true,
  });
  expect(await call(completeStep, { summary: 'All there' }, context)).toMatchObject({ step: 'Collect' });
  // What listeners are told and what the trace keeps must agree, since the plan is read back from
  // the trace.
  expect(context.emitted).toEqual(context.trace);
  // The three refused calls left no event behind.
  expect(context.trace.filter(({ type }) => type === 'plan_update')).toEqual([
    { type: 'plan_update', index: 0, status: 'done' },
    { type: 'plan_update', index: 1, status: 'done' },
    { type: 'plan_update', index: 2, status: 'skip' },
    { type: 'plan_update', index: 0, status: 'active' },
    { type: 'plan_update', index: 0, status: 'done' },
  ]);
});

test.each([
  ['Go on', { success: true }],
  ['Leave out Riverton', { approved: false, ownerSaid: 'Leave out Riverton' }],
])('an agent that must ask first works by its plan once the owner has said "%s"', async (answer, told) => {
  const context = toolContext();
  const { agentId: id, workspaceId } = context.task;
  const agent = { id, workspaceId, name: 'Ben', planApproval: 'require_approval' } as const;
  // The row has the id and workspace of the context's task, which makes it the row of the agent
  // that sets up the plan.
  getDb()
    .insert(agents)
    .values({ ...agent, createdAt: timestamp() })
    .run();
  context.inputGate = {
    openDurableChatGate: () => {},
    resolveInputGate: async () => ({ resolved: true, answer }),
  } as Partial<InputGates> as InputGates;
  expect(await call(createPlan, { steps: ['Write to all', 'Report'] }, context)).toMatchObject(told);
});

test('the steps of a compiled workflow are the plan, and only update_plan moves them on', async () => {
  const compiledSteps = [{ id: 's1', title: 'Pay', humanApproval: { title: 'Pay', instructions: '' } }];
  // Both values are needed to fix the plan: compiled steps alone could still be replaced by a plan
  // event.
  const context = toolContext({ compiledSteps, compiledPlanProgress: true });
  await call(completeStep, { summary: 'Paid' }, context);
  // The signal is traced without a plan_update, so step 0 is still pending for the call below.
  expect(context.trace.map(({ type }) => type)).toEqual(['step_signal']);
  expect(await call(updatePlan, { index: 0, status: 'done' }, context)).toMatchObject({ step: 'Pay' });
});

test('citations are numbered, and must say what they back', async () => {
  const source = { metric: 'Sales rose by 4 %', tool: 'run_code' };
  // The first citation has no index and gets 1; the second keeps its own 7.
  expect(
    await call(citeSources, { citations: [source, { ...source, index: 7, query: 'SELECT 1' }] }),
  ).toEqual({
    citations: [
      { ...source, index: 1 },
      { ...source, index: 7, query: 'SELECT 1' },
    ],
  });
  // The last list clashes: its second source has no index, and numbering by place would give it
  // the 2 that the first one holds.
  for (const citations of [[], [{ tool: 'x' }], [{ ...source, index: 2 }, source]]) {
    expect(await call(citeSources, { citations })).toHaveProperty('error');
  }
});

test('a helper works under the limits of its parent and outside of its conversation', async () => {
  const executeDelegatedAgentTask = vi.fn<ExecutionEngine['executeDelegatedAgentTask']>(async () => ({
    content: 'Found three',
    tokenUsage: { input: 1, output: 1 },
    costUsd: 0.2,
  }));
  // What provide returns is run when the test ends, so the stub does not reach other tests.
  onTestFinished(provide(executionEngine, { executeDelegatedAgentTask } as unknown as ExecutionEngine));
  const limits: Partial<AgentTask> = {
    runId: 'run',
    deniedSideEffects: ['external_send'],
    agentToolDenylist: ['run_code'],
    roomScope: { roomId: 'r', programId: 'p', sessionId: 'chat' },
  };
  const executionAttempt = { id: 'attempt', runId: 'run', stepId: 'step' };
  const context = toolContext({ ...limits, executionAttempt, conversationHistory: ['earlier'] });
  const result = await call(spawnSubAgent, { task: 'Find chairs', context: 'Red ones' }, context);
  expect(result).toEqual({ answer: 'Found three', costUsd: 0.2 });

  // The argument passed over is the abort signal.
  const [task, , parentAttempt] = executeDelegatedAgentTask.mock.calls[0]!;
  expect(parentAttempt).toEqual(executionAttempt);
  // The denylist after the spread replaces the one in limits, because the helper's list is longer
  // than its parent's.
  expect(task).toMatchObject({
    ...limits,
    agentToolDenylist: expect.arrayContaining(['run_code', 'spawn_sub_agent']),
    isSubAgent: true,
    parentRunId: 'run',
    parentScopeId: 'run',
    userMessage: 'Find chairs\n\n# What you need to know\nRed ones',
  });
  expect(task).not.toHaveProperty('sessionId');
  expect(task).not.toHaveProperty('conversationHistory');
  // It must be the same Map and not an equal copy: only then does the parent see what the helper
  // adds.
  expect(task.secretsAccessed).toBe(context.task.secretsAccessed);
  expect(await call(spawnSubAgent, { task: 'More' }, toolContext({ isSubAgent: true }))).toHaveProperty(
    'error',
  );
});
