/*
 * Decides whether a queued run may execute now or has to wait. It executes at once when there is
 * capacity, its room is free and that room is not awaited; otherwise it gets a new place at the
 * end of the queue, a free room is offered to the queue, and the new depth is reported. During
 * shutdown a run is only given a place, so nothing new begins.
 */
import { and, count, eq, isNotNull } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { isRoomAwaited, isRoomFree } from '../rooms.ts';
import { readRun, writeRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { getConcurrentRunLimit, hasExecutionCapacity, takenCapacityKeys } from './capacity.ts';
import { executeRun } from './executeRun.ts';
import { nextQueuePlace } from './queuePlace.ts';

const log = createLogger('run-queue');

/**
 * Counts over all workspaces, and only rows that have a place: a queued run whose queuedAt is null
 * is left out.
 */
export const queueDepth = (): number =>
  getDb()
    .select({ runs: count() })
    .from(workflowRuns)
    .where(and(eq(workflowRuns.status, 'queued'), isNotNull(workflowRuns.queuedAt)))
    .get()?.runs ?? 0;

export function startRun(context: EngineContext, runId: string, hasBegun = false): void {
  if (context.registers.shuttingDown) {
    hold(context, runId, 'Failed to persist queuedAt while quitting (non-fatal)');
    return;
  }
  const status = runStatus(runId);
  if (status !== 'queued') {
    log.warn({ runId, status }, 'startRun: run is not queued');
    return;
  }
  const limit = getConcurrentRunLimit();
  const hasCapacity = hasExecutionCapacity(context, runId, limit);
  const mayStart = hasCapacity && isRoomFree(runId);
  // hasBegun lets a run go ahead of those that await its room, but neither past the capacity limit
  // nor into a busy room.
  if (mayStart && (hasBegun || !isRoomAwaited(runId))) {
    executeRun(context, runId);
    return;
  }
  hold(context, runId, 'Failed to persist queuedAt (non-fatal)');
  const { workspaceId } = readRun(runId) ?? {};
  if (mayStart && workspaceId !== undefined) {
    // The room has just been freed, and is the turn of whoever waits longest and can use it.
    context.engine.dequeueNext(workspaceId);
    // dequeueNext may have picked this very run. It then has a live loop, and must not be reported
    // as queued.
    if (context.registers.liveRunLoops.has(runId)) return;
  }
  const depth = queueDepth();
  log.info(
    { runId, queueDepth: depth, limit, executing: takenCapacityKeys(context).size },
    hasCapacity
      ? 'Run queued — its room or a background check is busy'
      : 'Run queued — max parallel runs reached',
  );
  context.engine.emitProgress(runId, { type: 'run_queued', runId, queueDepth: depth });
}

/** At the end of the queue, also a run that waited there already. */
function hold(context: EngineContext, runId: string, failure: string): void {
  try {
    writeRun(runId, { queuedAt: nextQueuePlace(context) });
  } catch (err) {
    log.warn({ err, runId }, failure);
  }
}
