/*
 * Checks what the end of a run does to its hook, its playbook and the run host. `end` stores a run
 * that is already over and records its outcome, so each call stands for one finished tick. The
 * cases build on counts kept in the database, so the order of the calls within a case matters.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../../engine.fixture.ts';
import { addPlaybook, WORKSPACE } from '../../preparation/preparation.fixture.ts';
import { getDb, hooks, playbooks } from '#main/db/index.ts';
import { holdOf } from '#main/lib/index.ts';
import { registerRunHost } from '../../hosts.ts';
import { syncPlaybookTrigger } from '../syncPlaybookTrigger.ts';
import { addHook, hookOf, recordEvents } from '../triggers.fixture.ts';
import { classifyTickOutcome, recordTickOutcome } from './recordTickOutcome.ts';

useTestDatabase();

// Each row gives status, summary, metrics and expected outcome. The first shows that errors
// outweigh news, the fourth that silence does.
it.each([
  ['completed_with_errors', { highlights: ['New'] }, { unseenCount: 2 }, 'failed'],
  ['cancelled', null, null, 'failed'],
  ['interrupted', null, null, 'failed'],
  ['completed', { silent: true }, { unseenCount: 2 }, 'no_change'],
  ['completed', null, { unseenCount: 2 }, 'new_items'],
  ['completed', { highlights: ['New'] }, { unseenCount: 0 }, 'new_items'],
  ['completed', { highlights: [] }, null, 'no_change'],
] as const)('a run that ended %s with %o and %o counts as %s', (status, summary, metrics, outcome) => {
  const runSummary = summary && { ...summary };
  expect(classifyTickOutcome({ status, runSummary, runMetrics: metrics })).toBe(outcome);
});

const end = (fields: Parameters<typeof storeQueuedRun>[0]) => {
  const runId = storeQueuedRun({ status: 'completed', workspaceId: WORKSPACE, ...fields });
  recordTickOutcome(runId);
  return runId;
};

it('says once in a row that a hook finds nothing new', () => {
  const events = recordEvents();
  const { id } = addHook();
  const tick = (unseenCount = 0) =>
    end({ triggeredBy: id, endTime: '2026-03-02T09:05:00.000Z', runMetrics: { unseenCount } });
  tick();
  tick();
  expect(events).toEqual([]);
  // The third empty run reaches the threshold of 3 and is reported; the fourth goes past it and
  // adds no event.
  const third = tick();
  tick();
  expect(events).toMatchObject([
    { type: 'hook.low_value', hookId: id, runId: third, consecutiveNoChangeCount: 3, threshold: 3 },
  ]);
  const found = tick(1);
  expect(hookOf(id)).toMatchObject({
    lastTickAt: '2026-03-02T09:05:00.000Z',
    lastTickOutcome: 'new_items',
    lastTickRunId: found,
    consecutiveNoChangeCount: 0,
  });
  // The find set the count back to 0, so three more empty runs reach 3 again and give the second
  // event.
  for (let i = 0; i < 3; i++) tick();
  expect(events).toHaveLength(2);
});

it('pauses a schedule whose runs fail in a row, and again after it was switched on', () => {
  const trigger = { type: 'schedule', enabled: true, schedule: '0 9 * * *' } as const;
  addPlaybook({ taskConfig: { failurePauseThreshold: 3 }, trigger });
  syncPlaybookTrigger('playbook', 'Report', trigger, WORKSPACE);
  const hook = getDb().select().from(hooks).get();
  const health = () => getDb().select().from(playbooks).get();
  const run = (status: 'failed' | 'completed' | 'completed_with_errors', inputs = {}) =>
    end({ status, inputs, playbookId: 'playbook', triggeredBy: hook!.id });

  run('failed');
  run('failed');
  // A success after two failures clears the count, so the pause below needs three new ones.
  run('completed');
  expect(health()).toMatchObject({ consecutiveFailures: 0 });
  // Whose approval is missing each time, the job has not failed.
  for (let i = 0; i < 3; i++) run('completed_with_errors', { [HELD_BACK_INPUT_KEY]: true });
  const hold = () => holdOf({ kind: 'hook', workId: hook!.id })?.cause;
  // Three held-back runs would have reached the threshold of 3 had they counted as failures.
  expect(hold()).toBeUndefined();
  // The count goes 1, 2, 3, and just the last sets both the hold and the time of the pause.
  for (const isPaused of [false, false, true]) {
    run('failed');
    expect(hold()).toBe(isPaused ? 'failures' : undefined);
    expect(health()?.recurrencePausedAt !== null).toBe(isPaused);
  }

  // The trigger is the same and the hook is still active, so it is the hold for failures that
  // makes this sync clear the count.
  syncPlaybookTrigger('playbook', 'Report', trigger, WORKSPACE);
  expect(health()).toMatchObject({ consecutiveFailures: 0, recurrencePausedAt: null });
  expect(hold()).toBeUndefined();
  for (let i = 0; i < 3; i++) run('failed');
  expect(hold()).toBe('failures');
  // A pause is a hold beside the row; the hook itself is not switched off.
  expect(hookOf(hook!.id).active).toBe(true);
});

it('closes the claim of a responsibility, whoever started its run', () => {
  const ended = vi.fn<() => void>();
  onTestFinished(registerRunHost({ ended }));
  const endTime = '2026-03-02T09:05:00.000Z';
  // No `triggeredBy` is given here. The host is told 'completed' for a run with errors, although
  // the same status counts as failed for a hook's tick.
  const done = end({ status: 'completed_with_errors', endTime });
  const failed = end({ status: 'failed', endTime });
  expect(ended.mock.calls).toEqual([
    [
      { id: done, workspaceId: WORKSPACE },
      { status: 'completed', error: null, completedAt: endTime },
    ],
    [
      { id: failed, workspaceId: WORKSPACE },
      { status: 'failed', error: 'The responsibility run did not complete.', completedAt: endTime },
    ],
  ]);
});
