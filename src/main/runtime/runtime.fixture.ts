/*
 * Sets up an agent runtime for tests, with one chat in a test database and a record of what goes
 * out on its channel. useTestRuntime registers the hooks and returns one object, whose runtime and
 * events are replaced before each test. The helpers look these up when called, so they act on the
 * current test's runtime. The other exports add runs and tools or check events.
 */
import { afterAll, afterEach, beforeEach, expect, onTestFinished } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { chatMessages, chatSessions, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { toolRegistry, type ToolDefinition } from '#main/tools/index.ts';
import {
  chatChannel,
  type AgentEvent,
  type AgentEventOf,
  type AgentEventType,
} from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { AgentRuntime } from './AgentRuntime.ts';
import { incognitoChatStore } from './chat/IncognitoChatStore.ts';
import { stopSavingAnswers } from './chat/unsavedAnswers.ts';
import { turnServices } from './turn/plugins.ts';

export const SESSION = 'chat';

export interface TestRuntime {
  runtime: AgentRuntime;
  /** Everything that went out on the chat's channel. */
  events: AgentEvent[];
  task(fields?: Partial<AgentTask>): AgentTask;
  /** Sends a message and waits for the event that ends the turn. */
  ask(userMessage: string, fields?: Partial<AgentTask>): Promise<AgentEvent>;
  /**
   * Sees only events delivered after the call, so ask for it before starting what causes the
   * event.
   */
  next<Type extends AgentEventType>(type: Type): Promise<AgentEventOf<Type>>;
  of<Type extends AgentEventType>(type: Type): AgentEventOf<Type>[];
}

/** A runtime on an empty store with one chat. */
export function useTestRuntime(): TestRuntime {
  useTestDatabase();
  // Filled in by the hook below. Destructuring `runtime` or `events` outside a test gives
  // undefined; read them from this object inside the test.
  const test = {} as TestRuntime;
  withoutSuggestions();

  beforeEach(() => {
    const now = timestamp();
    getDb()
      .insert(chatSessions)
      .values({ id: SESSION, workspaceId: 'w', createdAt: now, updatedAt: now })
      .run();
    const runtime = new AgentRuntime();
    const events: AgentEvent[] = [];
    // Subscribed before a test can send anything, so the record starts with the first event.
    runtime.on(chatChannel(SESSION), (event) => events.push(event));
    test.runtime = runtime;
    test.events = events;
  });

  afterEach(async () => {
    // Awaited first, so the runtime has shut down before the state that outlives a test is
    // cleared.
    await test.runtime.shutdown();
    stopSavingAnswers();
    incognitoChatStore.clear(SESSION);
  });

  // The given fields come last and replace the defaults, even with undefined.
  test.task = (fields) => ({
    type: 'chat',
    workspaceId: 'w',
    agentId: '__assistant__',
    sessionId: SESSION,
    modelOverride: 'claude-sonnet-4-6',
    userMessage: 'Hello',
    ...fields,
  });
  test.next = (type) =>
    new Promise((resolve) => {
      const listener = (event: AgentEvent) => {
        if (event.type !== type) return;
        // Unsubscribes at the first match, so each promise stands for one event.
        test.runtime.off(chatChannel(SESSION), listener);
        resolve(event as AgentEventOf<typeof type>);
      };
      test.runtime.on(chatChannel(SESSION), listener);
    });
  test.of = (type) => test.events.filter((event) => event.type === type) as AgentEventOf<typeof type>[];
  test.ask = async (userMessage, fields) => {
    // Both listeners are in place before the message is sent; an end that came during sendMessage
    // would otherwise be missed.
    const ended = Promise.race([test.next('complete'), test.next('error')]);
    await test.runtime.sendMessage(test.task({ ...fields, userMessage }));
    return ended;
  };
  return test;
}

/**
 * They would take the replies that a test has scripted for its turns. A turn asks for them a moment after its end, so
 * they stay away between the tests as well.
 */
function withoutSuggestions(): void {
  // Kept before a hook deletes it, so that afterAll has the original to put back.
  const { generateFollowupSuggestions } = turnServices;
  beforeEach(() => {
    delete turnServices.generateFollowupSuggestions;
  });
  afterAll(() => {
    turnServices.generateFollowupSuggestions = generateFollowupSuggestions;
  });
}

/** The chat's saved answers, oldest first. */
export const savedAnswers = () => getDb().select().from(chatMessages).all();

export function addRun(fields: Partial<typeof workflowRuns.$inferInsert>): void {
  const run = { id: 'run', workspaceId: 'w', agentId: 'sam', startTime: timestamp() };
  getDb()
    .insert(workflowRuns)
    .values({ ...run, ...fields })
    .run();
}

/** A built-in tool for the time of one test. */
export function useTool(
  definition: Partial<ToolDefinition> & Pick<ToolDefinition, 'name' | 'execute'>,
): void {
  toolRegistry.register({
    description: `Test tool ${definition.name}`,
    inputSchema: { type: 'object', properties: {}, additionalProperties: true },
    sideEffects: 'internal_read',
    sideEffectClass: 'read',
    ...definition,
  });
  // Vitest accepts this only while a test runs, so call useTool inside the test.
  onTestFinished(() => void toolRegistry.unregister(definition.name));
}

/**
 * Counts both kinds together: a complete and an error make two and fail, as does no end at all.
 */
export const expectOneEnd = (events: readonly AgentEvent[]) =>
  expect(events.filter(({ type }) => type === 'complete' || type === 'error')).toHaveLength(1);
