/*
 * Tests `HookExecutor` against a test database, with a fresh executor listening on the shared
 * event bus for each test. Some tests emit events and wait for the run, others call `fire`, which
 * skips the matching of hooks. The ids of started runs gather in `started`, and their details are
 * read back from the database. The clock moves only through `later`, so the time windows for
 * repeats and chains can be met to the second.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { getDb, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../../engine.fixture.ts';
import { addAgent, addPlaybook, WORKSPACE } from '../../preparation/preparation.fixture.ts';
import { readRun } from '../../runs.ts';
import { registerHookHost, type HookHost, type JobAdmission } from '../hookHosts.ts';
import { createTodo } from '../todos/todoChanges.ts';
import { addHook, hookOf, recordStartedRuns } from '../triggers.fixture.ts';
import { HookExecutor } from './HookExecutor.ts';
import type { WebhookReceived } from './inputsOfEvent.ts';
import { matchingHooks } from './matchingHooks.ts';

useTestDatabase();

let started: string[];
let executor: HookExecutor;
beforeEach(() => {
  // Only `Date` is faked: `vi.waitFor` still needs real timers to poll.
  vi.useFakeTimers({ now: new Date('2026-03-02T09:00:00Z'), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // Without the variable the window for repeats is the default of 10 seconds, whatever the
  // environment of the test run says.
  vi.stubEnv('HOOK_TRIGGER_DEDUP_MS', undefined);
  started = recordStartedRuns();
  executor = new HookExecutor();
  // `start` returns its own stop function. Without it the executor of an earlier test would still
  // hear the events of the next one.
  onTestFinished(executor.start());
});

/**
 * The event is a schedule's whatever the type of the hook. Awaiting `triggerHook` directly lets a
 * test see its errors, which `handleEvent` would only log.
 */
const fire = (hookId: string) => executor.triggerHook(hookOf(hookId), { type: 'schedule.triggered', hookId });
/**
 * Negative seconds set the clock back.
 */
const later = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

describe('which hooks an event fires', () => {
  const room = { programId: 'p', responsibilityId: 'r1', responsibilityKind: 'work' };
  const change = { type: 'program.room.work_changed', workspaceId: WORKSPACE, programId: 'p', itemId: 'i' };
  const listening = (config: Record<string, unknown>, workspaceId = WORKSPACE) =>
    ({ type: 'event', triggerEvent: 'program.room.work_changed', config, workspaceId }) as const;

  // Each row gives the hook's fields, the event and whether it fires. A hook of kind `work` hears
  // a change that names no source, but none that names one, be it `r1` or `r2`; a `stewardship`
  // hook also hears that of `r2`.
  it.each<[string, Parameters<typeof addHook>[0], unknown, boolean]>([
    ['a schedule', {}, { type: 'schedule.triggered' }, true],
    ['a schedule that is off', { active: false }, { type: 'schedule.triggered' }, false],
    ['a webhook', { type: 'webhook' }, { type: 'webhook.received' }, true],
    ['a schedule called as a webhook', {}, { type: 'webhook.received' }, false],
    [
      'a service that is connected',
      { type: 'event', triggerEvent: 'connection.connected' },
      { type: 'connection.connected' },
      true,
    ],
    [
      'what another workspace has learnt',
      { type: 'event', triggerEvent: 'knowledge.extracted', workspaceId: 'other' },
      { type: 'knowledge.extracted', workspaceId: WORKSPACE },
      false,
    ],
    ['another event', { type: 'event', triggerEvent: 'todo.created' }, { type: 'todo.updated' }, false],
    ['work of the room', listening(room), change, true],
    ['work of another program', listening({ ...room, programId: 'q' }), change, false],
    ['work of the same program elsewhere', listening(room, 'other'), change, false],
    ['its own change', listening(room), { ...change, sourceResponsibilityId: 'r1' }, false],
    ['the change of another', listening(room), { ...change, sourceResponsibilityId: 'r2' }, false],
    [
      'the change of another, for stewards',
      listening({ ...room, responsibilityKind: 'stewardship' }),
      { ...change, sourceResponsibilityId: 'r2' },
      true,
    ],
  ])('%s', (_case, fields, event, fires) => {
    const { id } = addHook(fields);
    // The table cannot know the id of a hook that is yet to be added, so it is put into the event
    // at this point.
    const matching = matchingHooks({ hookId: id, ...(event as DomainEvent) } as DomainEvent);
    expect(matching.map((hook) => hook.id)).toEqual(fires ? [id] : []);
  });

  it('leaves expense cards to the room that works through them', () => {
    addHook(listening(room));
    const handlesChangeOf = vi.fn<() => boolean>().mockReturnValue(true);
    onTestFinished(registerHookHost({ handlesChangeOf }));
    // The hook does match this change, as the last expectation shows. Only the host's answer
    // empties the list.
    expect(matchingHooks(change as DomainEvent)).toEqual([]);
    handlesChangeOf.mockReturnValue(false);
    expect(matchingHooks(change as DomainEvent)).toHaveLength(1);
  });
});

it('starts an unattended run of the playbook when the schedule fires', async () => {
  addPlaybook({ taskConfig: { inputs: { region: 'north' } } });
  const { id } = addHook();
  eventBus.emit({ type: 'schedule.triggered', hookId: id });
  // `handleEvent` does not wait for the hooks it triggers, so the run may come after `emit` has
  // returned.
  await vi.waitFor(() => expect(started).toHaveLength(1));
  expect(readRun(started[0]!)).toMatchObject({
    status: 'queued',
    triggeredBy: id,
    triggerKind: 'schedule',
    approvalPolicy: 'unattended',
    inputs: { region: 'north' },
  });
  expect(hookOf(id).lastTriggeredAt).toMatch('2026-03-02T09:00:00');
});

it('tells the run of a webhook what the caller sent, in the inputs that the playbook asks for', async () => {
  const param = { type: 'text', label: '', required: false } as const;
  addPlaybook({
    inputs: [
      { ...param, kind: 'prompt', id: '1', name: 'customer' },
      { ...param, kind: 'constant', id: '2', name: 'sender', value: 'us' },
    ],
  });
  const hook = addHook({ type: 'webhook' });
  const body = JSON.stringify({ customer: 'Acme', sender: 'them', roomId: 'r' });
  const event: WebhookReceived = { type: 'webhook.received', hookId: hook.id, body };
  eventBus.emit(event);
  await vi.waitFor(() => expect(started).toHaveLength(1));
  expect(readRun(started[0]!)).toMatchObject({
    triggerKind: 'webhook',
    approvalPolicy: 'interactive',
    inputs: { customer: 'Acme', webhookBody: body, sender: 'us' },
  });
  // `toMatchObject` would let further keys pass. The exact list shows that `roomId`, which the
  // playbook does not ask for, was left out, while the constant `sender` kept its own value above.
  expect(Object.keys(readRun(started[0]!)!.inputs)).toEqual(['customer', 'webhookBody', 'sender']);
});

// With the default window, 3,000 ms is below 10,000 and the second trigger is dropped, while
// 11,000 ms is not. After an hour back, the first trigger lies in the future and is forgotten;
// otherwise its negative age would count as a repeat. A window of 0 drops nothing, and -5 is
// raised to 0.
it.each([
  [undefined, 3, 1],
  [undefined, 11, 2],
  [undefined, -3600, 2],
  ['0', 3, 2],
  ['-5', 0, 2],
])('drops a trigger that repeats one (window %s, after %i s: %i runs)', async (lever, seconds, runs) => {
  vi.stubEnv('HOOK_TRIGGER_DEDUP_MS', lever);
  addPlaybook();
  const { id } = addHook({ type: 'event', triggerEvent: 'todo.updated' });
  await fire(id);
  later(seconds);
  await fire(id);
  expect(started).toHaveLength(runs);
});

it('lets a hook start five runs a minute, and no more', async () => {
  addPlaybook();
  const { id } = addHook({ type: 'event', triggerEvent: 'run.completed' });
  for (let i = 0; i < 5; i++) {
    // The runs are 10, 20, 30, 40 and 50 seconds old, so all five fall within the window of a
    // minute and the limit is reached.
    storeQueuedRun({ triggeredBy: id, startTime: timestamp(Date.now() - (i + 1) * 10_000) });
  }
  await fire(id);
  expect(started).toEqual([]);
  // The oldest run is now 61 seconds old and no longer counts, which leaves four. The 11 seconds
  // also exceed the window for repeats, as the refused trigger is still remembered.
  later(11);
  await fire(id);
  expect(started).toHaveLength(1);
});

it('does not start a schedule again while its last run is still open', async () => {
  addPlaybook();
  const { id } = addHook();
  // The start lies more than a minute back, so the chain limit plays no part and only the open run
  // stops the schedule.
  const running = storeQueuedRun({ triggeredBy: id, status: 'awaiting_input', startTime: '2026-03-01' });
  await fire(id);
  expect(started).toEqual([]);
  // Such as for a sign-in: nobody may ever go on with it.
  getDb().update(workflowRuns).set({ status: 'paused' }).run();
  // The skipped firing is remembered too, since only webhooks have theirs forgotten. Fired again
  // at once, the schedule would be dropped as a repeat.
  later(60);
  await fire(id);
  expect(started).toHaveLength(1);
  expect(started).not.toContain(running);
});

it('starts a schedule while the owner still looks at what an earlier run had held back', async () => {
  addPlaybook();
  const { id } = addHook();
  // The mark counts by being there: even with the value `false` the run is not taken for an open
  // one.
  storeQueuedRun({ triggeredBy: id, status: 'awaiting_input', inputs: { [HELD_BACK_INPUT_KEY]: false } });
  await fire(id);
  expect(started).toHaveLength(1);
});

it('creates a to-do, even one that fires the hook itself, without end', () => {
  // Nothing is dropped as a repeat, so only the chain limit can end the loop.
  vi.stubEnv('HOOK_TRIGGER_DEDUP_MS', '0');
  addHook({
    type: 'event',
    triggerEvent: 'todo.created',
    action: { type: 'create_task', title: 'Say thanks', priority: 'high', assigneeType: 'human' },
  });
  // Each new to-do fires the hook again. The first five triggers find 0 to 4 earlier ones and
  // create a to-do; the sixth finds 5 and is refused. That makes one order and five thanks.
  createTodo({ workspaceId: WORKSPACE, title: 'New order' });
  // Read without waiting, because for `create_task` the executor does not await the count of runs:
  // the whole chain is done when `createTodo` returns.
  const created = getDb().select().from(todos).all();
  expect(created.map(({ title }) => title)).toEqual(['New order', ...Array<string>(5).fill('Say thanks')]);
  expect(created[1]).toMatchObject({ workspaceId: WORKSPACE, priority: 'high', source: 'automation' });
});

it('has agents work on a to-do, with a prompt or a playbook', async () => {
  addPlaybook();
  addAgent('ann');
  const agent = { workspaceId: WORKSPACE, assigneeType: 'agent', assignedAgentId: 'ann' } as const;
  const quick = createTodo({
    ...agent,
    title: 'Call',
    kind: 'quick',
    quickPrompt: 'Call Acme',
    outputDestination: 'brief_card',
    quickTaskSkillIds: ['manners'],
  });
  const playbook = createTodo({
    ...agent,
    title: 'Report',
    playbookId: 'playbook',
    playbookInputs: { week: 3 },
  });
  for (const { id: todoId } of [quick, playbook]) {
    // Each to-do gets a hook of its own, so the second firing is neither a repeat nor stopped by
    // the open run of the first.
    await fire(addHook({ action: { type: 'run_task', todoId }, playbookId: '' }).id);
  }
  expect(started.map(readRun)).toMatchObject([
    { taskId: quick.id, agentId: 'ann', inputs: { quickTaskPrompt: 'Call Acme' }, taskTitle: 'Call' },
    { taskId: playbook.id, agentId: 'ann', inputs: { week: 3 }, taskTitle: 'Report' },
  ]);
  // The quick to-do names no playbook, yet its run has a snapshot, with the destination and skills
  // taken from the to-do.
  expect(readRun(started[0]!)?.playbookSnapshot).toMatchObject({
    taskConfig: { outputDestination: 'brief_card', skillIds: ['manners'] },
  });
  const nobody = createTodo({ workspaceId: WORKSPACE, title: 'Think' });
  const hook = addHook({ action: { type: 'run_task', todoId: nobody.id }, playbookId: '' });
  await expect(fire(hook.id)).rejects.toThrow('Nobody can work on "Think" yet');
});

it('starts a run for each of several to-dos that come at once, and for none of another workspace', async () => {
  addPlaybook();
  addHook({ type: 'event', triggerEvent: 'todo.created' });
  for (const title of ['Order 1', 'Order 2', 'Order 3']) createTodo({ workspaceId: WORKSPACE, title });
  createTodo({ workspaceId: 'other', title: 'Order 4' });
  await vi.waitFor(() => expect(started).toHaveLength(3));
  // All three come within the window for repeats, yet none is dropped, because each is about
  // another to-do. The distinct ids show that no to-do was started twice.
  const told = started.map((id) => readRun(id)?.inputs.triggerEvent) as { todoId: string }[];
  expect(new Set(told.map(({ todoId }) => todoId)).size).toBe(3);
});

it('leaves the schedules of rooms and scans to them', async () => {
  addPlaybook();
  const ofRooms: HookHost['startInstead'] = ({ hookId }) =>
    hookId === 'room' ? Promise.resolve({ runId: null, skipped: 'Nothing new' }) : null;
  const ofScans = vi.fn<() => Promise<object | null>>().mockResolvedValueOnce({ scan: 1 });
  // The host registered last is asked first, so `ofRooms` comes before `ofScans`. It answers null
  // for hooks other than `room`, which passes the question on.
  for (const startInstead of [ofScans, ofRooms]) onTestFinished(registerHookHost({ startInstead }));
  // A result without a run still counts as an answer: `ofScans` is not asked and the playbook does
  // not start.
  await fire(addHook({ id: 'room', action: null, playbookId: '' }).id);
  const scout = addHook();
  await fire(scout.id);
  expect(started).toEqual([]);
  expect(ofScans).toHaveBeenCalledExactlyOnceWith({
    workspaceId: WORKSPACE,
    playbook: { id: 'playbook', name: 'Weekly report' },
    cron: '0 9 * * *',
    timezone: 'UTC',
    hookId: scout.id,
  });
  // The scan answered only once. Now no host has anything of its own, so the playbook itself runs.
  later(60);
  await fire(scout.id);
  expect(started).toHaveLength(1);
});

it('starts the work of a responsibility once its room has claimed the firing', async () => {
  addPlaybook({ taskConfig: { inputs: { roomResponsibilityId: 'r1', roomId: 'room' } } });
  const { id } = addHook();
  const admission = { runId: 'claimed', existingRun: false } as JobAdmission;
  const jobs = {
    claim: vi.fn<() => JobAdmission>().mockReturnValue(admission),
    accept: vi.fn<() => boolean>().mockReturnValue(true),
    fail: vi.fn<() => void>(),
  };
  onTestFinished(registerHookHost({ jobs }));
  // The run takes the id that the claim gave it, and its room comes from the playbook's inputs.
  await fire(id);
  expect(started).toEqual(['claimed']);
  expect(readRun('claimed')).toMatchObject({ roomId: 'room', triggeredBy: id });

  jobs.claim.mockReturnValue({ ...admission, existingRun: true });
  // The claimed run must have ended first. While it is queued, the schedule would be skipped
  // before the room is asked for a claim, and `existingRun` would not be tested.
  getDb().update(workflowRuns).set({ status: 'completed' }).run();
  later(60);
  await fire(id);
  expect(started).toEqual(['claimed']);

  // A new claim whose run cannot be taken on: the claim has to be marked as failed, the error has
  // to reach the caller and `second` must not start.
  jobs.claim.mockReturnValue({ ...admission, runId: 'second' });
  jobs.accept.mockImplementation(() => {
    throw new Error('The room is gone');
  });
  later(60);
  await expect(fire(id)).rejects.toThrow('The room is gone');
  expect(jobs.fail).toHaveBeenCalledOnce();
  expect(started).toEqual(['claimed']);
});
