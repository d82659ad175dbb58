/*
 * Checks the state machine against stored rows: which status may follow which, and what is taken
 * over from a process that has gone. The last test leaves the state machine aside and parses
 * stored outputs with the shared schema.
 */
import { expect, it } from 'vitest';
import { agentExecutionAttempts, getDb, runSteps } from '#main/db/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { WorkflowRunSchema } from '#shared/schemas/workflowRun.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { readRun, writeRun } from './runs.ts';
import { runStatus, stateMachine } from './stateMachine.ts';

useTestDatabase();

// A final status is not closed in every case: `failed` may be queued again, `completed` and
// `cancelled` may not. Likewise `step_running` may follow itself, but `queued` may not.
it.each<[RunStatus, RunStatus, boolean]>([
  ['awaiting_input', 'completed_with_errors', true],
  ['awaiting_step_advance', 'failed', false],
  ['awaiting_approval', 'failed', true],
  ['queued', 'paused', false],
  ['queued', 'queued', false],
  ['step_running', 'step_running', true],
  ['interrupted', 'running', true],
  ['completed', 'queued', false],
  ['cancelled', 'queued', false],
  ['failed', 'queued', true],
])('%s → %s: %s', (from, to, isAllowed) => {
  // The error marks whether the patch was written. Status and patch must change together or not at
  // all.
  const id = storeQueuedRun({ status: from, error: 'before' });
  const change = () => stateMachine.transition(id, to, { error: 'after' });
  if (isAllowed) change();
  else expect(change).toThrow(`Invalid transition: ${from} → ${to}`);
  expect(readRun(id)).toMatchObject(
    isAllowed ? { status: to, error: 'after' } : { status: from, error: 'before' },
  );
});

it('takes over what a process that has gone was executing', () => {
  // Expires far in the future, so the takeover can't depend on the expiry: the lease is void
  // because its owner is gone.
  const lease = { leaseOwner: 'gone', leaseExpiresAt: '2099-01-01T00:00:00.000Z' };
  const working = storeQueuedRun({ status: 'step_running', ...lease });
  // Leased but still queued: it loses the lease and keeps its status.
  const claimed = storeQueuedRun(lease);
  // The serial executor is what spares the asking run. `awaiting_input` counts as executing, so
  // without this plan the run would become `interrupted`.
  const plan = { planData: { executionPolicy: { executor: 'serial' } } };
  const asking = storeQueuedRun({ status: 'awaiting_input', playbookSnapshot: plan });
  getDb()
    .insert(runSteps)
    .values({ id: 's', runId: working, name: 'Work', type: 'action', status: 'running' })
    .run();
  getDb()
    .insert(agentExecutionAttempts)
    .values({
      id: 'a',
      workspaceId: 'default',
      runId: working,
      stepId: 's',
      attemptNumber: 1,
      agentId: 'x',
      correlationId: 'c',
      backend: 'tavrin',
      adapterVersion: '1',
      configDigest: '',
      startedAt: '2026',
    })
    .run();

  stateMachine.recoverInterrupted();
  expect(readRun(working)).toMatchObject({ status: 'interrupted', leaseOwner: null, leaseExpiresAt: null });
  expect(readRun(claimed)).toMatchObject({ status: 'queued', leaseOwner: null });
  // Its answer may come by e-mail days later.
  expect(runStatus(asking)).toBe('awaiting_input');
  // The step goes back to `pending` with its interrupted run, and the open attempt gets an end.
  expect(getDb().select().from(runSteps).get()?.status).toBe('pending');
  expect(getDb().select().from(agentExecutionAttempts).get()?.endedAt).not.toBeNull();
});

it('reads the outputs of a run with and without a quality score alike', () => {
  const id = storeQueuedRun({ outputs: ['text'] });
  expect(WorkflowRunSchema.parse(readRun(id)).outputs).toEqual(['text']);
  // With a score, the list moves under `items` in an object; parsing must give the same plain list
  // for both forms.
  writeRun(id, { outputs: { _quality: 0.5, items: ['text'] } });
  expect(WorkflowRunSchema.parse(readRun(id)).outputs).toEqual(['text']);
});
