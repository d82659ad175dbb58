import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts } from '../hosts.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { readRun } from '../runs.ts';
import { getConcurrentRunLimit, hasExecutionCapacity, isAwaitingOwner } from './capacity.ts';

const log = createLogger('run-queue');

// A run that waits for the owner is parked: it keeps its loop and gives its place away, in a room's queue its room too.
// It goes on only once it has them back.

export function parkRun({ registers }: EngineContext, runId: string): void {
  registers.parkedRuns.add(runId);
  if (isQueuedRoomRun(runId)) runHosts.queue.releaseRoomExecution(runId);
}

/** For a run that goes on or has ended. An answer that waited for its place must not meet a later question. */
export function unparkRun({ registers }: EngineContext, runId: string): void {
  registers.parkedRuns.delete(runId);
  registers.returningRuns.delete(runId);
}

/** A run has begun to wait: whatever can go on does so, this run too if its answer is stored. Never fails. */
export function wakeQueuedRuns(context: EngineContext, runId: string): void {
  try {
    if (!context.registers.activeRuns.has(runId) || !isAwaitingOwner(runId)) return;
    parkRun(context, runId);
    const run = readRun(runId);
    if (run) context.engine.dequeueNext(run.workspaceId);
  } catch (err) {
    log.warn({ err, runId }, 'A run that waits for the owner could not give its place to others');
  }
}

/** Whether a run may go on with its answer: a parked one needs its place and its room back. */
export function resumeParkedCapacity(context: EngineContext, runId: string): boolean {
  const { registers } = context;
  if (!registers.parkedRuns.has(runId)) return true;
  const needsRoom = isQueuedRoomRun(runId);
  if (needsRoom && runHosts.queue.continuationShouldYield(runId)) {
    const run = readRun(runId);
    if (run) context.engine.dequeueNext(run.workspaceId);
    return false;
  }
  if (!hasExecutionCapacity(context, runId, getConcurrentRunLimit())) return false;
  if (needsRoom && !runHosts.queue.claimRoomExecution(runId)) return false;
  unparkRun(context, runId);
  return true;
}

/** Hands a run its answer once a place is free. A room's queue has an order of its own for the stored answers. */
export function deliverLater(context: EngineContext, runId: string, deliver: () => void): void {
  if (isQueuedRoomRun(runId)) return;
  context.registers.returningRuns.set(runId, deliver);
  context.engine.emitProgress(runId, { type: 'run_queued', runId, queueDepth: context.engine.queueDepth });
}

/**
 * Resolves once a run whose question is over has its room and a place again; at once for a run that was not parked.
 * Whatever ends a question past the engine has to wait for it: a time limit, or an answer given in the room's chat.
 */
export async function regainPlace(
  context: EngineContext,
  runId: string,
  signal?: AbortSignal,
): Promise<void> {
  const { returningRuns } = context.registers;
  if (signal?.aborted || resumeParkedCapacity(context, runId)) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  returningRuns.set(runId, resolve);
  signal?.addEventListener('abort', () => resolve(), { once: true });
  await promise;
  if (returningRuns.get(runId) === resolve) returningRuns.delete(runId);
}
