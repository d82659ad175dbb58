/*
 * Drives the engine through its contract against a test database, with an agent whose work never
 * settles. A started run therefore stays in its step until a test or the shutdown after it ends
 * it. Tests that need a certain state store the run in it directly, and the others start one and
 * wait for its status or events. What the engine audits lands in one list, emptied before each
 * test.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type AuditEvent, getDb, runSteps } from '#main/db/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { createExecutionEngine } from '../createExecutionEngine.ts';
import { createScriptedRuntime, provideScriptedAgents, storeQueuedRun } from '../engine.fixture.ts';
import { registerRunHost, type RunHost } from '../hosts.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';

useTestDatabase();

/**
 * Undoes what the setup has put in place. A test that registers more pushes its own withdrawal
 * here.
 */
let stop: (() => unknown)[] = [];
const audited: AuditEvent[] = [];

beforeEach(() => {
  audited.length = 0;
  const forever = () => new Promise<string>(() => {});
  const record = (_workspaceId: string, event: AuditEvent) => {
    audited.push(event);
    return null;
  };
  stop = [
    provideScriptedAgents(forever),
    replaceAuditTrail({ auditLenient: record, auditStrict: record }),
    provide(executionEngine, createExecutionEngine({ createRuntime: () => createScriptedRuntime(forever) })),
  ];
});

afterEach(async () => {
  // The shutdown comes first, while the engine is still provided. The wait is short because these
  // runs never finish by themselves.
  await executionEngine.shutdown({ timeoutMs: 10 });
  for (const withdraw of stop) withdraw();
});

async function startedRun(fields: Parameters<typeof storeQueuedRun>[0] = {}) {
  const runId = storeQueuedRun(fields);
  const events: RunProgressEvent[] = [];
  // Listening starts before the run does, or `step_started` could pass unheard.
  executionEngine.on(`run:${runId}`, (event) => void events.push(event));
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('step_started'));
  // Emptied in place, since the listener goes on pushing to this same array. A test then sees only
  // what follows the start.
  events.length = 0;
  return { runId, events };
}

it('pauses a run whose step waits for its approval, and asks again when it goes on', async () => {
  const runId = storeQueuedRun({ playbookSnapshot: { approvalRequired: true } });
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_approval'));
  executionEngine.pauseRun(runId);
  expect(runStatus(runId)).toBe('paused');
  executionEngine.resumeRun(runId);
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_approval'));
});

it('cancels a run for good', async () => {
  const { runId, events } = await startedRun();
  executionEngine.cancelRun(runId);
  // Neither the second cancel nor the resume may leave a trace: the exact list below allows one
  // event, and the audit one entry. `resumeRun` turns away a cancelled run.
  executionEngine.cancelRun(runId);
  executionEngine.resumeRun(runId);
  expect(runStatus(runId)).toBe('cancelled');
  expect(events).toEqual([{ type: 'run_cancelled', runId }]);
  expect(audited.filter(({ action }) => action === 'run.cancel')).toMatchObject([
    { reason: 'Cancelled by user' },
  ]);
});

it('leaves a queued run queued when it is paused', () => {
  const runId = storeQueuedRun();
  executionEngine.pauseRun(runId);
  expect(runStatus(runId)).toBe('queued');
});

it('quits without waiting for a run that never ends, which the next start takes up', async () => {
  const { runId } = await startedRun();
  await executionEngine.shutdown({ timeoutMs: 50 });
  expect(runStatus(runId)).toBe('interrupted');
});

it('retries a serial plan from the step that failed and keeps what is done', () => {
  const playbookSnapshot = { planData: { executionPolicy: { executor: 'serial' } } };
  const runId = storeQueuedRun({ status: 'failed', error: 'No answer', playbookSnapshot });
  // Both steps begin with an output and a count of 1, so a reset shows: the count goes to 2 and
  // the output to null.
  const step = (id: string, status: 'completed' | 'failed') =>
    getDb()
      .insert(runSteps)
      .values({
        id,
        runId,
        name: id,
        type: 'action',
        planStepId: id,
        status,
        output: { from: id },
        retryCount: 1,
      })
      .run();
  step('read', 'completed');
  step('write', 'failed');
  // No step has this id, so the choice falls to the first failed one, `write`. A run that is not
  // serial would have all its steps reset, `read` too.
  executionEngine.resumeFromStep(runId, 'unknown', 'retry');
  const steps = getDb().select().from(runSteps).where(eq(runSteps.runId, runId)).all();
  expect(steps).toMatchObject([
    { id: 'read', status: 'completed', output: { from: 'read' }, retryCount: 1 },
    // An approval given before the retry must not count for it.
    { id: 'write', status: 'pending', output: null, retryCount: 2 },
  ]);
  expect(readRun(runId)).toMatchObject({ status: 'queued', error: null });
});

it('asks the host of a run before its owner goes on with it', () => {
  const takeUp = vi.fn<NonNullable<RunHost['takeUp']>>();
  stop.push(registerRunHost({ takeUp }));
  const runId = storeQueuedRun({ status: 'paused' });
  // Throws on the first call only; the second resume gets through.
  takeUp.mockImplementationOnce(() => {
    throw new Error('Look at the card first');
  });
  // The host is asked before anything is written, so its refusal leaves the run paused. Without
  // the `true` it would not be asked at all.
  expect(() => executionEngine.resumeRun(runId, true)).toThrow('Look at the card first');
  expect(runStatus(runId)).toBe('paused');
  executionEngine.resumeRun(runId, true);
  expect(runStatus(runId)).not.toBe('paused');
});
