/*
 * Runs attempts against scripted runtimes and checks how events are numbered, how an attempt ends
 * and which rows it leaves. The first two tests go through start with fixed ids and collect
 * envelopes in memory; the last one stores a run and a step first, then reads the attempt rows
 * back.
 */
import { expect, it } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agentExecutionAttempts, getDb, runSteps } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createScriptedRuntime, storeQueuedRun, type ScriptedTurn } from '../engine.fixture.ts';
import type { EventEnvelope } from './attempts.ts';
import {
  createTavrinBackend,
  executeAgentTask,
  executeDelegatedAgentTask,
  runAgentBackend,
} from './executeAgentTask.ts';

useTestDatabase();

const prepared = { id: 'a', runId: 'r', stepId: 's', correlationId: 'c' };
const task: AgentTask = { type: 'playbook-step', workspaceId: 'default', agentId: 'x', runId: 'r' };
const progress = (summary: string) => ({ type: 'progress', summary }) as const;

/**
 * Returns without awaiting the result, so that a test can abort or cancel the attempt while it
 * runs. The backend comes along because cancel finds only the attempts of its own instance.
 */
function start(script: (turn: ScriptedTurn) => Promise<string>, signal?: AbortSignal) {
  const envelopes: EventEnvelope[] = [];
  const backend = createTavrinBackend(createScriptedRuntime(script), task);
  const result = runAgentBackend(backend, prepared, signal, (envelope) => void envelopes.push(envelope));
  return { backend, envelopes, result };
}

it('numbers the events of an attempt until it has ended', async () => {
  // Carries the script's emit out of the finished attempt; the call further down must add no
  // envelope with number 3.
  let late: () => void = () => {};
  const { envelopes, result } = start(async ({ emit }) => {
    late = () => emit(progress('late'));
    emit(progress('one'));
    emit(progress('two'));
    return 'Done.';
  });
  expect((await result).content).toBe('Done.');
  late();
  expect(envelopes.map(({ sequence, event }) => [sequence, event])).toEqual([
    [1, progress('one')],
    [2, progress('two')],
  ]);
});

const untilAborted = ({ signal, emit }: ScriptedTurn) =>
  new Promise<string>((_resolve, reject) =>
    signal.addEventListener('abort', () => {
      // The signal has already aborted when this is emitted, so no envelope may come of it.
      emit(progress('after the end'));
      reject(new Error(String(signal.reason)));
    }),
  );

it('ends an attempt for the reason that it is given', async () => {
  const abort = new AbortController();
  const stopped = start(untilAborted, abort.signal);
  abort.abort('the owner');
  await expect(stopped.result).rejects.toThrow('the owner');

  const cancelled = start(untilAborted);
  // The id 'a' is still live in this backend, so the second call is refused and leaves the first
  // one running.
  await expect(cancelled.backend.execute(prepared, { emit() {} })).rejects.toThrow('already executing');
  // The rejection is awaited along with the cancel that causes it, so it does not go unhandled. An
  // unknown id has nothing to stop and resolves too.
  await Promise.all([
    expect(cancelled.result).rejects.toThrow('host_cancelled'),
    cancelled.backend.cancel('a'),
    cancelled.backend.cancel('unknown'),
  ]);
  expect([...stopped.envelopes, ...cancelled.envelopes]).toEqual([]);
  await expect(start(untilAborted, abort.signal).result).rejects.toThrow('aborted before start');
});

it('records every attempt of a step, and those that it delegates', async () => {
  const runId = storeQueuedRun();
  getDb().insert(runSteps).values({ id: 's', runId, name: 'Work', type: 'action' }).run();
  const own = { ...task, runId, stepId: 's' };
  const nativeRuntime = createScriptedRuntime(async ({ emit }) => {
    emit(progress('one'));
    return 'Done.';
  });
  await executeAgentTask(own, undefined, { nativeRuntime });
  const failing = createScriptedRuntime(() => Promise.reject(new Error('No answer')));
  await expect(executeAgentTask(own, undefined, { nativeRuntime: failing })).rejects.toThrow('No answer');
  const [parent] = getDb().select().from(agentExecutionAttempts).all();
  // The task itself names run 'r' and no step; both come from the parent, which makes this number
  // 3 of the same step.
  await executeDelegatedAgentTask(() => nativeRuntime, task, undefined, parent);
  expect(getDb().select().from(agentExecutionAttempts).all()).toMatchObject([
    { attemptNumber: 1, transportOutcome: 'returned', eventCursor: 1, endedAt: expect.any(String) },
    { attemptNumber: 2, transportOutcome: 'failed', eventCursor: 0 },
    { attemptNumber: 3, transportOutcome: 'returned', parentAttemptId: parent?.id },
  ]);
});
