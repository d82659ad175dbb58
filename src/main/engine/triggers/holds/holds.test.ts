/*
 * Checks when work is held for a trouble outside of it, from which time on it is still owed, and
 * how it starts once the trouble has passed. A test stores playbooks, connections, hooks and past
 * runs, then either fires a hook or hands a run to the functions that judge it. What it expects is
 * read from two places: the ids collected in `started`, and the hold kept under `workOf(hook.id)`.
 * Past runs matter through their start time, status, snapshot and step events, so these four have
 * to fit together in whatever a test stores.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import {
  connections,
  getDb,
  llmUsage,
  playbooks,
  runSteps,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { eventBus, holdOf, releaseWork } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../../engine.fixture.ts';
import { addConnection, addPlaybook, connect, WORKSPACE } from '../../preparation/preparation.fixture.ts';
import { HookExecutor, hookExecutor } from '../hooks/HookExecutor.ts';
import { updateHook } from '../hooks/storedHooks.ts';
import { runShortfall } from '../../checks/runShortfall.ts';
import { readPreparedPlaybook } from '../../loop/preparedPlaybook.ts';
import { readRun } from '../../runs.ts';
import { startHooks } from '../startHooks.ts';
import { addHook, hookOf, recordEvents, recordStartedRuns } from '../triggers.fixture.ts';
import { holdAfterFailure, workOf } from './hookHolds.ts';
import { keepHeldWork } from './keepHeldWork.ts';
import { UNREAD_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { missedSources } from './causes.ts';
import { takeUpSwitchedOff } from './takeUpSwitchedOff.ts';

useTestDatabase();

let started: string[];
// Fakes `Date` and leaves the other timers real, so asynchronous work goes on as usual while a
// test moves the clock. It stands at 09:00:05, five seconds after the schedules here were due;
// that gap lets a test tell the due time, 09:00:00, from the moment at which something was held.
// `started` is replaced before each test, so no ids carry over.
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-02T09:00:05Z'), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  started = recordStartedRuns();
});

/**
 * The id of a connection is also the middle part of its tools' names, as in
 * `mcp_<id>_search_mail`. That is how a required tool or a recorded tool result leads back to the
 * account.
 */
const MAIL = 'c0ffee00-0000-4000-8000-000000000001';

it.each([
  [
    'an account that is signed out',
    () => addConnection(MAIL, 'needs_reauth'),
    { cause: 'connection', causeId: MAIL, reason: `The ${MAIL} is signed out.` },
  ],
  [
    'an account that was removed',
    () => {
      connect(MAIL, ['search_mail'])();
      getDb().delete(connections).run();
    },
    { cause: 'connection', causeId: MAIL },
  ],
  [
    'a service that does not answer',
    () => {
      connect(MAIL, ['search_mail']);
      // The account stays connected here and just the bridge reports it as away, so the hold has
      // the cause `service` and not `connection`.
      const ask = vi.spyOn(mcpBridge, 'isServiceAway').mockReturnValue(true);
      onTestFinished(() => ask.mockRestore());
    },
    { cause: 'service', causeId: MAIL, reason: `The ${MAIL} does not answer.` },
  ],
  [
    'its agent',
    () => addPlaybook({ id: 'other', defaultAgentId: 'gone' }),
    { cause: 'missing', reason: expect.stringContaining('gone') },
  ],
])('holds a schedule that misses %s, as not triggered yet', async (_what, take, hold) => {
  // Comes before `take()`, which then spoils one thing that this playbook needs. The row about the
  // agent adds a second playbook instead, and its hook points to that one.
  addPlaybook({ requiredTools: [`mcp_${MAIL}_search_mail`] });
  take();
  const playbookId = hold.cause === 'missing' ? 'other' : 'playbook';
  const hook = addHook({ playbookId, lastTriggeredAt: '2026-03-01T09:00:00.000Z' });
  await new HookExecutor().triggerHook(hook, { type: 'schedule.triggered', hookId: hook.id });
  expect(started).toEqual([]);
  // `holdFiring` dates the hold to when the schedule was due, 09:00:00, and not to the attempt
  // five seconds later. The work is owed from then on.
  expect(holdOf(workOf(hook.id))).toMatchObject({ ...hold, since: '2026-03-02T09:00:00.000Z' });
  // The hook stays active and keeps its old trigger time, because `holdFiring` writes back the
  // `lastTriggeredAt` of the row it was given. With a new time there, the missed firing would look
  // done.
  expect(hookOf(hook.id)).toMatchObject({ active: true, lastTriggeredAt: '2026-03-01T09:00:00.000Z' });
});

// The status is that of an earlier run for the same due time. If that run failed, nothing has been
// done yet and the hold goes back to 09:00:00. If it completed, that firing is settled, and the
// hold begins now, at 09:00:05.
it.each([
  ['failed', '2026-03-02T09:00:00.000Z'],
  ['completed', '2026-03-02T09:00:05.000Z'],
] as const)(
  'after a run that has %s, the next one that fails leaves owed what is due since %s',
  (status, since) => {
    addPlaybook();
    const hook = addHook();
    const usage = {
      id: 'spent',
      workspaceId: WORKSPACE,
      model: 'claude-sonnet-4-6',
      inputTokens: 1,
      outputTokens: 1,
    };
    // A cost of 5 against a monthly limit of 1 puts the workspace over its budget.
    // `causeOfFailure` gets no error here and looks at the budget before the playbook, so these
    // runs need no snapshot.
    getDb()
      .insert(llmUsage)
      .values({ ...usage, cost: 5, createdAt: timestamp() })
      .run();
    upsertSetting(WORKSPACE, 'monthly_budget_usd', '1');
    // `isStillOwed` counts runs that started at or after the due time and before the failed run.
    // 09:00:01 lies between 09:00:00 and 09:00:04, so this one is counted.
    storeQueuedRun({
      workspaceId: WORKSPACE,
      triggeredBy: hook.id,
      status,
      startTime: '2026-03-02T09:00:01.000Z',
    });
    const id = storeQueuedRun({
      workspaceId: WORKSPACE,
      triggeredBy: hook.id,
      startTime: '2026-03-02T09:00:04.000Z',
    });
    expect(holdAfterFailure(readRun(id)!)).toBe(true);
    expect(holdOf(workOf(hook.id))).toMatchObject({ cause: 'budget', since });
  },
);

it('makes up for work in plain words that has called a service in vain, once that is back', () => {
  addPlaybook();
  addConnection(MAIL, 'needs_reauth');
  const hook = addHook({ playbookId: 'playbook' });
  // The empty snapshot still counts as one, so `causeOfFailure` goes on past its budget check;
  // with null it would stop there. As the snapshot names no tools, the step's events are what
  // shows that the mail account was needed.
  const runId = storeQueuedRun({
    workspaceId: WORKSPACE,
    playbookId: 'playbook',
    playbookSnapshot: {},
    triggeredBy: hook.id,
    startTime: timestamp(),
  });
  // A result with the outcome `error` makes the service one that was called but has not answered.
  // No other run exists that ended well without it, so it counts as needed.
  const failed = { type: 'tool_result', tool: `mcp_${MAIL}_search_mail`, id: '1', outcome: 'error' };
  getDb()
    .insert(runSteps)
    .values({ id: 'step', runId, name: 'Read', type: 'action', eventLog: [failed] })
    .run();
  expect(holdAfterFailure(readRun(runId)!)).toBe(true);
  expect(holdOf(workOf(hook.id))).toMatchObject({
    cause: 'connection',
    causeId: MAIL,
    since: '2026-03-02T09:00:00.000Z',
  });
});

it.each([
  ['schedule', {}],
  ['event', { type: 'event', triggerEvent: 'todo.created' }],
] as const)(
  'starts no work in plain words that needs an account as before, by its %s',
  async (type, fields) => {
    addPlaybook({ instructions: 'Sum up my mail' });
    addConnection(MAIL, 'needs_reauth');
    const hook = addHook(fields);
    const done = {
      playbookId: 'playbook',
      playbookSnapshot: { instructions: 'Sum up my mail' },
      triggeredBy: hook.id,
      status: 'completed',
    } as const;
    // The older of the two runs is the one that gets a step with events. `causeInLastRuns` goes
    // from the newest run back to the first that has called any service, so the newer run without
    // calls does not hide the need for the account.
    const runId = storeQueuedRun({ ...done, startTime: '2026-02-27T09:00:00.000Z' });
    storeQueuedRun({ ...done, startTime: '2026-02-28T09:00:00.000Z' });
    const read = { type: 'tool_result', tool: `mcp_${MAIL}_search_mail`, id: '1', outcome: 'ok' };
    getDb()
      .insert(runSteps)
      .values({ id: 'step', runId, name: 'Read', type: 'action', eventLog: [read] })
      .run();
    const executor = new HookExecutor();
    const fire = (todoId: string) =>
      executor.triggerHook(
        hook,
        type === 'event' ? { type: 'todo.created', todoId } : { type: 'schedule.triggered', hookId: hook.id },
      );
    await fire('1');
    expect(started).toEqual([]);
    expect(holdOf(workOf(hook.id))).toMatchObject({ cause: 'connection', causeId: MAIL });

    // `lastRuns` drops runs whose snapshot has other instructions than the playbook has now. Both
    // past runs were about mail, so none is left to show a need for the account, and the work may
    // start although the account is still signed out.
    getDb().update(playbooks).set({ instructions: 'Tell me the weather' }).run();
    vi.setSystemTime(Date.now() + 20_000);
    await fire('2');
    expect(started).toHaveLength(1);
  },
);

// The last number is how many runs start. A completed run that called the account in vain proves
// it dispensable: 1. One that ended with errors proves nothing, so the account still holds the
// job: 0. If that run has noted the account as unread, having read the rest, the next may do the
// same: 1.
it.each([
  ['has done without it', 'completed', {}, 1],
  ['has fallen short', 'completed_with_errors', {}, 0],
  ['has read all else', 'completed_with_errors', { [UNREAD_INPUT_KEY]: { '0ld': timestamp() } }, 1],
] as const)(
  'whether an account holds a job that has only called it in vain, and %s',
  async (_, status, inputs, runs) => {
    addPlaybook({ instructions: 'Sum up my mail' });
    addConnection(MAIL, 'connected');
    addConnection('0ld', 'needs_reauth');
    const hook = addHook();
    const playbookSnapshot = { instructions: 'Sum up my mail' };
    const startTime = '2026-03-01T09:00:00.000Z';
    const runId = storeQueuedRun({ playbookSnapshot, triggeredBy: hook.id, status, startTime, inputs });
    const call = (id: string, outcome: string) => ({ type: 'tool_result', tool: `mcp_${id}_x`, id, outcome });
    getDb()
      .insert(runSteps)
      .values({
        id: 'step',
        runId,
        name: 'Read',
        type: 'action',
        eventLog: [call(MAIL, 'ok'), call('0ld', 'error')],
      })
      .run();
    await new HookExecutor().triggerHook(hook, { type: 'schedule.triggered', hookId: hook.id });
    expect(started).toHaveLength(runs);
  },
);

it('a run that has missed what its job works with has not done its work, whatever its agent says', () => {
  addPlaybook({ instructions: 'Sum up my mail' });
  addConnection(MAIL, 'connected');
  addConnection('0ld', 'needs_reauth');
  const hook = addHook();
  const playbookSnapshot = { instructions: 'Sum up my mail' };
  const job = { playbookId: 'playbook', playbookSnapshot, triggeredBy: hook.id };
  const call = (id: string, outcome: 'ok' | 'error') =>
    ({ type: 'tool_result', tool: `mcp_${id}_x`, output: {}, durationMs: 1, id, outcome }) as const;
  // This run sets what the job is known to need: mail answered, and `0ld` was called in vain by a
  // run that still completed. `missedSources` therefore expects mail from the next run and lets
  // `0ld` go.
  const before = storeQueuedRun({ ...job, status: 'completed', startTime: '2026-03-01T09:00:00.000Z' });
  const eventLog = [call(MAIL, 'ok'), call('0ld', 'error')];
  getDb()
    .insert(runSteps)
    .values({ id: 'step', runId: before, name: 'Read', type: 'action', eventLog })
    .run();

  const run = readRun(storeQueuedRun({ ...job, startTime: timestamp() }))!;
  const events = [call(MAIL, 'error'), call('0ld', 'error'), call('files', 'ok')];
  // A function, because `missedSources` has to look at the services again after the bridge's
  // answer has changed.
  const shortfall = () =>
    runShortfall(run, readPreparedPlaybook(run), events, {
      content: 'No new mail.',
      missed: missedSources(run, events),
    });
  // Mail was called in vain, but its account is connected and not away, so there is no cause to
  // name. `0ld` is signed out, yet no earlier run has read it or noted it as unread.
  expect(shortfall()).toBeUndefined();
  const ask = vi.spyOn(mcpBridge, 'isServiceAway').mockImplementation((id) => id === MAIL);
  onTestFinished(() => ask.mockRestore());
  expect(shortfall()).toContain('does not answer');
  // `causeOfFailure` reads the events from the stored steps of the run and not from the array
  // above, so they must be in the database before the next call.
  getDb()
    .insert(runSteps)
    .values({ id: 'now', runId: run.id, name: 'Read', type: 'action', eventLog: events })
    .run();
  // Not for the account without which it has ended well before.
  expect(holdAfterFailure(run)).toBe(true);
  expect(holdOf(workOf(hook.id))).toMatchObject({ cause: 'service', causeId: MAIL });
});

// These steps name their tools, so `missedSources` asks `isOwedBy` about the plan and never gets
// to earlier runs. The run belongs to no hook but counts as a job all the same, since it comes
// from no room.
it.each([
  ['insists on', {}, [MAIL]],
  ['can do without', { optional: true }, []],
] as const)('a run has missed a source that did not answer, if its plan %s it', (_, fields, missed) => {
  addConnection(MAIL, 'needs_reauth');
  const steps = [
    { id: 's1', toolName: 'search_mail', ...fields },
    { id: 's2', toolName: 'search_invoices' },
  ];
  const run = readRun(storeQueuedRun({ playbookId: 'playbook', playbookSnapshot: { planData: { steps } } }))!;
  const call = (tool: string, outcome: 'ok' | 'error') =>
    ({ type: 'tool_result', tool, output: { found: [] }, durationMs: 1, id: tool, outcome }) as const;
  const events = [call(`mcp_${MAIL}_search_mail`, 'error'), call('mcp_books_search_invoices', 'ok')];
  expect(missedSources(run, events).map(({ causeId }) => causeId)).toEqual(missed);
});

it('takes up what an earlier version has switched off, unless the owner no longer wants it', () => {
  const trigger = (enabled: boolean) => ({ type: 'schedule', enabled, schedule: '0 9 * * *' }) as const;
  const refused = { consecutiveDependencyFailureCount: 3, dependencyBlockerReason: 'agent-not-found' };
  // The defaults describe a wanted schedule whose hook is off. The arguments are spread last, so
  // each case states just what sets it apart.
  const add = (id: string, playbook: object, hook: object) => {
    addPlaybook({ id, trigger: trigger(true), ...playbook });
    addHook({ id, playbookId: id, active: false, source: 'playbook_trigger', ...hook });
  };
  add('refused', {}, refused);
  add('unwanted', { trigger: trigger(false) }, refused);
  add('failed', { recurrencePausedAt: '2026-03-01T09:00:00.000Z', consecutiveFailures: 3 }, {});
  add('off', {}, {});
  takeUpSwitchedOff();
  const isOn = ['refused', 'unwanted', 'failed', 'off'].map((id) => hookOf(id).active);
  // `refused` comes back without a hold, while `failed` comes back but waits under the cause
  // `failures`. `unwanted` stays off because its playbook's trigger is disabled, and `off` because
  // nothing recorded says that failures switched it off.
  expect(isOn).toEqual([true, false, true, false]);
  expect(holdOf(workOf('failed'))).toMatchObject({ cause: 'failures' });
  expect(holdOf(workOf('refused'))).toBeUndefined();
});

it.each([
  ['more come than may start in a minute', 12, undefined],
  ['an account is signed out', 3, 'needs_reauth'],
] as const)('has each event start its work once, also where %s', async (_, count, status) => {
  addPlaybook({ requiredTools: [`mcp_${MAIL}_search_mail`] });
  connect(MAIL, ['search_mail']);
  const setMail = (to: 'needs_reauth' | 'connected') => getDb().update(connections).set({ status: to }).run();
  if (status) setMail(status);
  const hook = addHook({ type: 'event', triggerEvent: 'todo.created' });
  const executor = new HookExecutor();
  const events = Array.from(
    { length: count },
    (__, at) => ({ type: 'todo.created', todoId: `t${at}` }) as const,
  );
  // As they come: all at once.
  for (const event of events) await executor.triggerHook(hook, event);
  // Five of the twelve start at once and the other seven wait. With the account signed out, none
  // of the three may start.
  expect(started).toHaveLength(status ? 0 : 5);
  vi.setSystemTime(Date.now() + 20_000);
  if (status) {
    await executor.deliverWaiting();
    expect(started).toEqual([]);
    setMail('connected');
    // `setMail` changes just the row and emits no event, so the test has to release the hold
    // itself.
    releaseWork(workOf(hook.id));
  }
  // Each pass moves the clock on by more than a minute. At five a minute, twelve events start as
  // 5, 5 and 2, which four passes have room for.
  for (let minute = 0; minute < 4; minute++) {
    await executor.deliverWaiting();
    vi.setSystemTime(Date.now() + 61_000);
  }
  const told = started.map((id) => readRun(id)?.inputs.triggerEvent);
  // Compares the whole list in order, so a lost event, one started twice or one out of turn would
  // each fail here.
  expect(told).toEqual(events);
});

it.each([
  ['makes up for it, once', {}, undefined, 1],
  ['lets be what its owner has run himself meanwhile', {}, 'completed', 0],
  ['makes up for what his own run has failed at', {}, 'failed', 1],
  ['waits for the day to which he has moved it', { cron: '2026-03-06T09:00', timezone: 'UTC' }, undefined, 0],
] as const)('a schedule whose account is back %s', async (_, moved, ownRun, made) => {
  addPlaybook({ requiredTools: [`mcp_${MAIL}_search_mail`] });
  connect(MAIL, ['search_mail'], { status: 'needs_reauth' });
  // The `cron` field holds a single point in time here, not a repeating pattern. Nothing new falls
  // due when the clock moves to the next day, so a firing seen after that can only be the one
  // being made up for.
  const hook = addHook({ config: { cron: '2026-03-02T09:00', timezone: 'UTC' } });
  const stops = [startHooks(), keepHeldWork()];
  onTestFinished(() => stops.forEach((stop) => stop()));
  await hookExecutor.triggerHook(hook, { type: 'schedule.triggered', hookId: hook.id });
  expect(holdOf(workOf(hook.id))).toMatchObject({ cause: 'connection' });

  vi.setSystemTime('2026-03-03T10:00:00Z');
  if ('cron' in moved) updateHook({ id: hook.id, config: moved });
  getDb().update(connections).set({ status: 'connected' }).run();
  // Stored without a hook, as a run that the owner has started by hand after the hold began.
  // Completed, it settles what was owed; failed, it leaves the work owed.
  if (ownRun) storeQueuedRun({ playbookId: 'playbook', status: ownRun, startTime: timestamp() });
  const events = recordEvents();
  // Reports the connection twice, to show that the second report does not make up for the same
  // firing again.
  for (let time = 0; time < 2; time++)
    eventBus.emit({ type: 'connection.connected', connectionId: MAIL, toolCount: 1 });
  expect(events.filter(({ type }) => type === 'schedule.triggered')).toHaveLength(made);
  await vi.waitFor(() => expect(started).toHaveLength(made));
  expect(holdOf(workOf(hook.id))).toBeUndefined();
});
