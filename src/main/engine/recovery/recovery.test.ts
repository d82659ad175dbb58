/*
 * Stores runs that stopped short of their end and checks what the engine makes of them: resumed,
 * left to the owner, started from the queue, ended at a gate or tried again after a failure. The
 * tests write rows to a test database, call the engine and read the rows back, with a scripted
 * agent in place of a model. The engine looks up `script` late, so a test may replace it after the
 * setup, but before it starts a run. The default script notes run ids in `started`, in the order
 * in which the agents begin.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb, runCommands, runSteps, timestamp } from '#main/db/index.ts';
import { RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine, type RecoverableEngine } from '../createExecutionEngine.ts';
import {
  createScriptedRuntime,
  provideScriptedAgents,
  storeQueuedRun,
  type AgentScript,
} from '../engine.fixture.ts';
import { recordSendPending, runSendStream } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { auditTriggerForRun, deriveAutonomyLevel } from './auditRunLifecycle.ts';
import { deriveDispatchTriggerKind } from './deriveDispatchTriggerKind.ts';
import { transientFailureKind } from './failureKinds.ts';

useTestDatabase();

const started: string[] = [];
let script: AgentScript;
let engine: RecoverableEngine;
let stop: (() => unknown)[] = [];

beforeEach(() => {
  started.length = 0;
  script = async ({ task }) => {
    started.push(task.runId!);
    return 'Done.';
  };
  // Both closures read `script` when they are called. Passing its present value instead would tie
  // the engine to the default agent, and the failure tests below would see their runs complete.
  engine = createExecutionEngine({ createRuntime: () => createScriptedRuntime(script) });
  stop = [provideScriptedAgents((turn) => script(turn)), provide(executionEngine, engine)];
});

afterEach(async () => {
  // Real timers come back first: the retry test fakes `setTimeout`, and a shutdown limited to 100
  // ms could otherwise wait on a clock that nobody moves.
  vi.useRealTimers();
  await engine.shutdown({ timeoutMs: 100 });
  for (const withdraw of stop) withdraw();
});

/**
 * With automatic retry allowed and a limit other than 0, `isSideEffectSafe` agrees without asking
 * whether the run has acted. A limit of 0 would turn the same policy into a refusal.
 */
const repeatable = {
  [RETRY_POLICY_INPUT_KEY]: { profile: 'read_only', autoRetryAllowed: true, maxVerifierRetries: 2 },
};

describe('after a restart', () => {
  // Stores an interrupted run, hands its row to the engine and finds the list that came back with
  // its id; `list` is undefined if none has it. The given fields are spread last, so `inputs: {}`
  // replaces the repeatable policy instead of adding to it.
  const sweep = (fields: Parameters<typeof storeQueuedRun>[0]) => {
    const id = storeQueuedRun({ status: 'interrupted', inputs: repeatable, ...fields });
    const result = engine.autoResumeInterrupted([readRun(id)!]);
    const list = Object.entries(result).find(([, ids]: [string, string[]]) => ids.includes(id))?.[0];
    return { id, list, error: readRun(id)?.error ?? null };
  };
  // One hour past the 24 that the message for stale runs names.
  const old = timestamp(Date.now() - 25 * 3_600_000);

  // Age alone does not decide: the same start time gives `resumed` while a question is pending and
  // `skippedStale` without one.
  it.each<[string, Parameters<typeof storeQueuedRun>[0], string, unknown]>([
    ['resumes what may be repeated', {}, 'resumed', null],
    ['not twice', { autoResumeCount: 1 }, 'flagged', expect.stringMatching(/^Interrupted again after/)],
    ['not without a policy', { inputs: {} }, 'flagged', expect.stringContaining('can send or modify')],
    [
      'not what acts unasked',
      { autoApproveAll: true },
      'flagged',
      expect.stringContaining('without approval'),
    ],
    [
      'what waits for its answer, however long',
      { inputs: {}, pendingInput: {}, startTime: old },
      'resumed',
      null,
    ],
    ['also unattended', { approvalPolicy: 'unattended' }, 'resumed', null],
    ['not old runs', { startTime: old }, 'skippedStale', expect.stringContaining('more than 24h old')],
    ['not background checks', { inputs: { ...repeatable, roomBackground: {} } }, 'needsConfirmation', null],
  ])('%s', (_what, fields, list, error) => {
    expect(sweep(fields)).toMatchObject({ list, error });
  });

  it('leaves to the owner what may have been sent already', () => {
    const id = 'run-with-sends';
    for (const keyHash of ['1', '2']) {
      // Two sends begun and never settled, in the run's own stream. They outweigh the repeatable
      // policy that `sweep` stores with the run.
      recordSendPending('default', { stream: runSendStream(id), keyHash }, { tool: 'mcp_c_send_email' });
    }
    const { list, error } = sweep({ id });
    expect(list).toBe('needsConfirmation');
    expect(error).toMatch(/^Needs review — .*\(send_email\) that may or may not have completed/);
    expect(runStatus(id)).toBe('interrupted');
  });

  it('leaves to the owner a purchase that may be in the books', () => {
    const id = storeQueuedRun({ status: 'interrupted', inputs: repeatable });
    // The link to the run stands only in the card, under `preparedRunId`. While the state is
    // `submitting` the purchase may or may not have gone through, so a repetition might book it
    // twice.
    const payload = { expenseCandidate: { action: { state: 'submitting', preparedRunId: id } } };
    const texts = { itemKey: 'k', topic: '', headline: '', teaser: '', createdAt: timestamp() };
    getDb()
      .insert(feedItems)
      .values({ id: 'card', workspaceId: 'default', recordType: 'room_result', payload, ...texts })
      .run();
    expect(engine.autoResumeInterrupted([readRun(id)!]).needsConfirmation).toEqual([id]);
  });

  it('starts queued runs again in their old order', async () => {
    // With a single place the runs start one after the other, which makes the order in `started`
    // the order of the queue.
    vi.stubEnv('MAX_PARALLEL_RUNS', '1');
    const at = (second: number) => timestamp(Date.parse('2026-01-01') + second * 1000);
    // By start time alone the order would be late, early, claimed. The queue time counts first: 1
    // for early and 3 for late, while claimed is given none and falls between them with its start
    // at 2.
    const late = storeQueuedRun({ queuedAt: at(3), startTime: at(0) });
    const claimed = storeQueuedRun({ startTime: at(2) });
    const early = storeQueuedRun({ queuedAt: at(1), startTime: at(1) });
    expect(engine.recoverQueuedRuns('default')).toBe(3);
    await vi.waitFor(() => expect(started).toEqual([early, claimed, late]));
  });

  it('ends a run that the owner rejects, and lets one that he approves pass', async () => {
    // The run was never started in this engine, so no loop waits at its gate. The decision has to
    // work from the stored run and step alone.
    const waiting = (id: string) => {
      storeQueuedRun({ id, status: 'interrupted', playbookSnapshot: { approvalRequired: true } });
      const step = { id: `${id}-step`, runId: id, name: 'Work', type: 'action' as const };
      getDb()
        .insert(runSteps)
        .values({ ...step, status: 'awaiting_approval' })
        .run();
    };
    waiting('no');
    executionEngine.approveStep('no', 'no-step', false);
    expect(readRun('no')).toMatchObject({ status: 'cancelled', error: 'Rejected at the approval gate.' });

    waiting('yes');
    const command = { id: 'c', runId: 'yes', stepId: 'yes-step', type: 'approve' as const, createdAt: '' };
    getDb().insert(runCommands).values(command).run();
    executionEngine.approveStep('yes', 'yes-step', true);
    // An approved run goes on in the background, hence the wait. The rejected one above had ended
    // by the time the call returned.
    await vi.waitFor(() => expect(runStatus('yes')).toBe('completed'));
    expect(deriveAutonomyLevel('yes', 'interactive')).toBe('human_approved');
  });
});

it('tries again after failures that pass, three times in all and ever later', async () => {
  // `setImmediate` stays real, because `settle` needs it to let pending work proceed while the
  // retry timers stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  script = async ({ task }) => {
    started.push(task.runId!);
    throw new Error('503 service unavailable');
  };
  const runId = storeQueuedRun({ inputs: repeatable });
  const delays: number[] = [];
  engine.on(`run:${runId}`, (event) => {
    if (event.type === 'run_retrying') delays.push(event.delayMs);
  });
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  engine.startRun(runId);
  // Time moves only while the run is parked between attempts. Steps of 30 seconds need 2, 4 and 8
  // turns for the three delays; the cap of 400 lets a run that never fails end in a failed
  // expectation instead of an endless loop.
  for (let turn = 0; turn < 400 && runStatus(runId) !== 'failed'; turn++) {
    await settle();
    if (runStatus(runId) === 'interrupted') vi.advanceTimersByTime(30_000);
  }
  // The delay is the base times 2 to the power of the retries already spent: 60,000 times 1, 2 and
  // 4. The fourth failure finds three spent, schedules nothing and leaves the plain error in the
  // row.
  expect(delays).toEqual([60_000, 120_000, 240_000]);
  expect(started).toHaveLength(4);
  expect(readRun(runId)).toMatchObject({ status: 'failed', error: '503 service unavailable' });
});

it.each([
  ['tries an unattended run again as long as it has changed nothing', false, 'interrupted'],
  ['fails a run at once that may have changed something', true, 'failed'],
] as const)('%s', async (_what, hasActed, status) => {
  // Both rows end in the same error. Only the call made before it differs, and that decides
  // between parking the run and failing it.
  script = async ({ call }) => {
    if (hasActed) await call('mcp_bank_pay', { bill: 7 });
    throw new Error('socket hang up');
  };
  const runId = storeQueuedRun({ inputs: {}, approvalPolicy: 'unattended' });
  engine.startRun(runId);
  // The first retry is a minute away on the real clock, so `interrupted` holds still long enough
  // to be seen.
  await vi.waitFor(() => expect(runStatus(runId)).toBe(status));
});

// Words for a limit win over words for an outage, as in the quota check that timed out. The
// error's name counts when the message says nothing, whatever its capitals.
it.each([
  ['HTTP 429', undefined, 'rate-limit'],
  ['503: the service is unavailable, service unavailable', undefined, 'service'],
  ['Quota check ran into a timeout', undefined, 'rate-limit'],
  ['anything', 'TimeOutError', 'service'],
  ['Invalid API key', undefined, undefined],
])('reads the failure "%s"', (message, name, kind) => {
  expect(transientFailureKind(message, name)).toBe(kind);
});

it('names what started a run', () => {
  expect(auditTriggerForRun('schedule', 'rehearsal')).toBe('manual');
  expect(auditTriggerForRun('email', null)).toBe('hook');
  expect(auditTriggerForRun(null, null)).toBeNull();
  // What is explicit wins over the hook, the hook over the responsibility, and `manual` is left
  // when nothing is given.
  expect(deriveDispatchTriggerKind({ explicit: 'email', hookType: 'schedule' })).toBe('email');
  expect(deriveDispatchTriggerKind({ responsibilityTriggerKind: 'manual', hookType: 'schedule' })).toBe(
    'schedule',
  );
  expect(deriveDispatchTriggerKind({})).toBe('manual');
});
