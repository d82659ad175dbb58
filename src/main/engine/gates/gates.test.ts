/*
 * Drives the owner's questions through storing, waiting, answering, stopping and restarting, on a
 * test database with a faked clock. `open` and `wait` play the asking side; `recordChatAnswer`,
 * `provide` or a stored run command play the owner. Which path an answer takes depends on the
 * request: a chat's question is kept in the chat gate store, a run's answer comes as a command,
 * and a run in a room's queue is treated as having no chat at all.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { type GateOutcome, type GateRequest, inputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { chatSessions, getDb, runCommands, timestamp } from '#main/db/index.ts';
import { QUIT_REASON } from '#main/runtime/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { registerRunHost, type HostQueue } from '../hosts.ts';
import { startOwnerGates } from '../startOwnerGates.ts';
import { chatGateStore } from './chatGateStore.ts';

useTestDatabase();

const WEEK = 7 * 24 * 3_600_000;
let events: AgentEvent[];
let runId: string;

beforeEach(() => {
  // Lets a test pass a whole week at once, to show that no timeout ends a question.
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
  // What starting returns is its teardown, so each test gets gates of its own.
  onTestFinished(startOwnerGates());
});
afterEach(() => void vi.useRealTimers());

/**
 * The id is `q` by default here and in `wait` and `answerRun`, which is what links the three.
 */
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
/**
 * Stored without `consumedAt`, so the command counts as open until a waiter takes it.
 */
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
    // Settling touches pending rows alone, so the first answer stands and the second is refused.
    expect(inputGates.recordChatAnswer('q', 'no')).toBe(false);
    expect(await wait({ sessionId: 'chat' })).toEqual({ resolved: true, answer: 'yes' });
    expect(chatGateStore.getByInputId('q')).toMatchObject({ status: 'answered', answer: 'yes' });
    // The event that closes a panel is sent just for a chat question that ends without an answer.
    expect(events).toEqual([]);
  });

  test('waits for its answer however long nobody looks, and takes none once its turn was stopped', async () => {
    open('chat');
    const abort = new AbortController();
    // Not awaited yet: the question has to be pending while the clock moves on.
    const outcome = wait({ sessionId: 'chat', signal: abort.signal });
    expect(chatGateStore.getPending('chat')).toMatchObject([{ inputId: 'q', props: { question: 'Why?' } }]);
    await vi.advanceTimersByTimeAsync(WEEK);
    expect([events, inputGates.hasPending('q')]).toEqual([[], true]);
    abort.abort();
    expect(await outcome).toEqual({ resolved: false, reason: 'aborted' });
    expect(events).toEqual([{ type: 'ui_panel_resolved', inputId: 'q', reason: 'aborted' }]);
    // Both ways in are closed after the stop: the stored row is no longer pending, and no waiter
    // is left to take an answer directly.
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
    // With no stored row, the answer can reach the waiter only directly.
    expect(inputGates.provide('q', 'yes')).toBe(true);
    expect(await outcome).toEqual({ resolved: true, answer: 'yes' });
  });

  test('that Tavrin’s end cut off is known as such at the next start, and takes no answer', async () => {
    open('chat');
    // The quit reason must leave the row pending, unlike an ordinary stop, because the next start
    // expires just what is still pending.
    await wait({ sessionId: 'chat', signal: AbortSignal.abort(QUIT_REASON) });
    onTestFinished(startOwnerGates());
    expect(chatGateStore.getByInputId('q')).toMatchObject({ status: 'expired' });
    expect(inputGates.recordChatAnswer('q', 'yes')).toBe(false);
  });
});

describe('a question of a run', () => {
  const inputAnswered = vi.fn<ExecutionEngine['inputAnswered']>();
  const wakeQueuedRuns = vi.fn<ExecutionEngine['wakeQueuedRuns']>();

  beforeEach(() => {
    // The mocks are shared by the tests of this block, so their calls are cleared before each.
    inputAnswered.mockReset();
    wakeQueuedRuns.mockReset();
    // `regainPlace` is awaited before `inputAnswered` is called, so the stub needs both.
    const engine: Partial<ExecutionEngine> = { inputAnswered, wakeQueuedRuns, regainPlace: async () => {} };
    onTestFinished(provide(executionEngine, engine as ExecutionEngine));
  });

  test.each([undefined, 'chat'])('takes a stored answer once (asked in: %s)', async (sessionId) => {
    answerRun('blue');
    expect(await wait({ runId, sessionId })).toEqual({ resolved: true, answer: 'blue' });
    expect(openCommands()).toEqual([]);
    expect(inputAnswered).toHaveBeenCalledExactlyOnceWith(runId, 'q');
    // The command was consumed by the first wait, so a second one under the same id finds nothing
    // and stays open.
    void wait({ runId, sessionId });
    await vi.advanceTimersByTimeAsync(WEEK);
    expect(inputGates.hasPending('q')).toBe(true);
  });

  test('of a room’s queue is left to the engine, and never shows as a waiting chat', async () => {
    // Makes the run count as one of a room's queue.
    const queue = { roomForQueuedRun: () => 'room', roomQueueEnabled: () => true } as Partial<HostQueue>;
    onTestFinished(registerRunHost({ queue: queue as HostQueue }));
    answerRun('blue');
    open('chat');
    const outcome = wait({ runId, sessionId: 'chat' });
    // Holds without awaiting anything, since the chat's row is withdrawn before the first await in
    // `resolveInputGate`.
    expect(chatGateStore.getPending('chat')).toEqual([]);
    expect(wakeQueuedRuns).not.toHaveBeenCalled();
    // The engine is woken a microtask later and not within the call, so one turn has to pass
    // first.
    await Promise.resolve();
    expect(wakeQueuedRuns).toHaveBeenCalledWith(runId);
    // The command stays unconsumed while the question waits: here the gate does not take the
    // answer itself, and `provide` below hands it over in the engine's place.
    expect([openCommands().length, inputGates.hasPending('q')]).toEqual([1, true]);
    inputGates.provide('q', 'blue');
    expect(await outcome).toEqual({ resolved: true, answer: 'blue' });
    expect(events).toEqual([]);
  });
});
