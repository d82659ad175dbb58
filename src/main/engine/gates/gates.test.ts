import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { executionEngine, roomQueue, type ExecutionEngine, type RoomQueue } from '#main/contracts/engine.ts';
import {
  type GateOutcome,
  type GateRequest,
  inputGates,
  sessionWatchers,
} from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { chatSessions, getDb, runCommands, timestamp } from '#main/db/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { startOwnerGates } from '../startOwnerGates.ts';
import { buildAwayDefaultAnswer } from './answerWhileAway.ts';
import { chatGateStore } from './chatGateStore.ts';

useTestDatabase();

const HOUR = 3_600_000;
let events: AgentEvent[];
let runId: string;

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  const now = timestamp();
  const chat = { workspaceId: 'w', createdAt: now, updatedAt: now };
  getDb()
    .insert(chatSessions)
    .values([
      { ...chat, id: 'chat' },
      { ...chat, id: 'secret', incognito: true },
    ])
    .run();
  runId = storeQueuedRun();
  onTestFinished(startOwnerGates());
});
afterEach(() => void vi.useRealTimers());

const open = (sessionId: string, inputId = 'q') =>
  inputGates.openDurableChatGate({ sessionId, inputId, panelType: 'ask_user', props: { question: 'Why?' } });
const wait = (request: Partial<GateRequest>): Promise<GateOutcome> =>
  inputGates.resolveInputGate({
    workspaceId: 'w',
    gateKind: 'ask_user',
    inputId: 'q',
    emit: (event) => events.push(event),
    ...request,
  });
const answerRun = (answer: string) =>
  getDb()
    .insert(runCommands)
    .values({
      id: answer,
      runId,
      type: 'provide_input',
      payload: { inputId: 'q', answer },
      createdAt: timestamp(),
    })
    .run();
const openCommands = () =>
  getDb()
    .select()
    .from(runCommands)
    .all()
    .filter(({ consumedAt }) => consumedAt === null);

describe('a question in a chat', () => {
  test('gets the answer that was stored before anybody waited', async () => {
    open('chat');
    expect(inputGates.recordChatAnswer('q', 'yes')).toBe(true);
    expect(inputGates.recordChatAnswer('q', 'no')).toBe(false);
    expect(await wait({ sessionId: 'chat' })).toEqual({ resolved: true, answer: 'yes' });
    expect(chatGateStore.getByInputId('q')).toMatchObject({ status: 'answered', answer: 'yes' });
    expect(events).toEqual([]);
  });

  test.each(['timed_out', 'aborted'] as const)('that ends as %s takes no answer any more', async (reason) => {
    open('chat');
    const abort = new AbortController();
    const outcome = wait({ sessionId: 'chat', signal: abort.signal });
    expect(chatGateStore.getPending('chat')).toMatchObject([{ inputId: 'q', props: { question: 'Why?' } }]);
    if (reason === 'aborted') abort.abort();
    else await vi.advanceTimersByTimeAsync(24 * HOUR);
    expect(await outcome).toEqual({ resolved: false, reason });
    expect(events).toEqual([{ type: 'ui_panel_resolved', inputId: 'q', reason }]);
    expect([inputGates.recordChatAnswer('q', 'late'), inputGates.provide('q', 'late')]).toEqual([
      false,
      false,
    ]);
    expect(chatGateStore.getPending('chat')).toEqual([]);
  });

  test('leaves nothing behind in an incognito chat', async () => {
    open('secret');
    const outcome = wait({ sessionId: 'secret' });
    expect(chatGateStore.getByInputId('q')).toBeUndefined();
    expect(inputGates.provide('q', 'yes')).toBe(true);
    expect(await outcome).toEqual({ resolved: true, answer: 'yes' });
  });

  test('is closed by the next start of Tavrin', () => {
    open('chat');
    onTestFinished(startOwnerGates());
    expect(chatGateStore.getByInputId('q')).toMatchObject({ status: 'cancelled' });
    expect(inputGates.recordChatAnswer('q', 'yes')).toBe(false);
  });

  test('answers itself only while nobody looks at the chat', async () => {
    open('chat');
    const outcome = wait({ sessionId: 'chat', awayAutoResolve: { answer: 'default' } });
    const leave = sessionWatchers.watch('chat');
    const leaveOther = sessionWatchers.watch('chat');
    await vi.advanceTimersByTimeAsync(HOUR);
    leave();
    leave();
    await vi.advanceTimersByTimeAsync(HOUR);
    expect(inputGates.hasPending('q')).toBe(true);
    leaveOther();
    await vi.advanceTimersByTimeAsync(3 * 60_000);
    expect(await outcome).toEqual({ resolved: true, answer: 'default' });
    expect(events).toEqual([{ type: 'ui_panel_resolved', inputId: 'q', reason: 'auto_resolved' }]);
    expect(chatGateStore.getByInputId('q')).toMatchObject({ status: 'answered', answer: 'default' });
  });
});

describe('a question of a run', () => {
  const inputAnswered = vi.fn<ExecutionEngine['inputAnswered']>();
  const wakeQueuedRuns = vi.fn<ExecutionEngine['wakeQueuedRuns']>();

  beforeEach(() => {
    inputAnswered.mockReset();
    wakeQueuedRuns.mockReset();
    const engine: Partial<ExecutionEngine> = { inputAnswered, wakeQueuedRuns, regainPlace: async () => {} };
    onTestFinished(provide(executionEngine, engine as ExecutionEngine));
  });

  test.each([undefined, 'chat'])('takes a stored answer once (asked in: %s)', async (sessionId) => {
    answerRun('blue');
    expect(await wait({ runId, sessionId })).toEqual({ resolved: true, answer: 'blue' });
    expect(openCommands()).toEqual([]);
    expect(inputAnswered).toHaveBeenCalledExactlyOnceWith(runId, 'q');
    const again = wait({ runId, sessionId });
    await vi.advanceTimersByTimeAsync(24 * HOUR);
    expect(await again).toEqual({ resolved: false, reason: 'timed_out' });
  });

  test('of a room’s queue is left to the engine, and never shows as a waiting chat', async () => {
    const rooms: Partial<RoomQueue> = { roomForQueuedRun: () => 'room', roomQueueEnabled: () => true };
    onTestFinished(provide(roomQueue, rooms as RoomQueue));
    answerRun('blue');
    open('chat');
    const outcome = wait({ runId, sessionId: 'chat' });
    expect(chatGateStore.getPending('chat')).toEqual([]);
    expect(wakeQueuedRuns).not.toHaveBeenCalled();
    await Promise.resolve();
    expect(wakeQueuedRuns).toHaveBeenCalledWith(runId);
    expect([openCommands().length, inputGates.hasPending('q')]).toEqual([1, true]);
    inputGates.provide('q', 'blue');
    expect(await outcome).toEqual({ resolved: true, answer: 'blue' });
    expect(events).toEqual([]);
  });
});

const marks = { autoResolved: expect.any(String), note: expect.any(String) };
const select = { key: 'size', type: 'select', options: ['small', 'large (recommended)'] };
test.each([
  ['confirmation', {}, null],
  ['tool_approval', { options: ['Yes (recommended)'] }, null],
  ['multi_select', { preselected: ['a'] }, { selected: ['a'] }],
  ['rich_form', { values: { a: 1 } }, { values: { a: 1 } }],
  [
    'form',
    {
      values: { name: 'Ada' },
      fields: [{ key: 'name', required: true }, { key: 'why', required: true }, select],
    },
    { name: 'Ada', size: 'large (recommended)', unansweredRequired: ['why'] },
  ],
  ['form', { values: { size: 'small' }, fields: [select] }, { size: 'small', unansweredRequired: [] }],
  ['ask_user', { options: ['One', 'Two (recommended)'] }, { answer: 'Two (recommended)' }],
  ['ask_user', {}, { answer: expect.stringContaining('the user is away') }],
])('the answer of an absent owner to %s %j', (panelType, props, expected) => {
  const answer = buildAwayDefaultAnswer(panelType, props);
  expect(answer && JSON.parse(answer)).toEqual(expected && { ...expected, ...marks });
});
