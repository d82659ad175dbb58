import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, isNull } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomsOfRequestedRuns, roomsOfResponsibilities, withUsageAttribution } from '#main/models/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { LEASE_RENEWAL_MS } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts } from '../hosts.ts';
import { executeRunAsync } from '../loop/executeRunAsync.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { resumeTimeLimits } from '../timeLimits.ts';
import { acquireLease, releaseLease, renewLease } from './lease.ts';
import { unparkRun } from './parking.ts';
import { nextQueuePlace } from './queuePlace.ts';

const log = createLogger('run-queue');

/** Begins to execute a queued run that has capacity. A run that executes already goes on undisturbed. */
export function executeRun(context: EngineContext, runId: string): void {
  const { registers } = context;
  if (registers.liveRunLoops.has(runId)) return;
  const run = readRun(runId);
  if (!run) {
    log.error({ runId }, 'startRun: run not found');
    return;
  }
  const attribution = { runId, agentId: run.agentId, sessionId: null, roomId: resolveRunRoomId(run) };
  if (!runHosts.queue.claimRoomExecution(runId)) {
    writeRun(runId, { queuedAt: run.queuedAt ?? nextQueuePlace(context) });
    return;
  }
  if (!acquireLease(context, runId)) {
    runHosts.queue.releaseRoomExecution(runId);
    return;
  }
  // Left over when the run was stopped while it waited for the owner.
  unparkRun(context, runId);
  const abort = new AbortController();
  registers.activeRuns.set(runId, abort);
  const loop = withUsageAttribution(attribution, () => carry(context, run, abort));
  registers.liveRunLoops.set(runId, loop);
  void loop
    .then(() => nextTurn())
    .then(() => context.engine.dequeueNext(run.workspaceId))
    .catch((err: unknown) => log.error({ err, runId }, 'The queue could not go on after a run'));
}

function resolveRunRoomId({
  id,
  workspaceId,
  roomId,
  inputs,
}: Pick<RunRow, 'id' | 'workspaceId' | 'roomId' | 'inputs'>): string | null {
  const named = roomId ?? textOf(inputs.roomId);
  if (named) return named;
  const requested = roomsOfRequestedRuns(workspaceId, [id]).get(id);
  if (requested) return requested;
  const responsibilityId = textOf(inputs.roomResponsibilityId);
  if (!responsibilityId) return null;
  return roomsOfResponsibilities(workspaceId, [responsibilityId]).get(responsibilityId) ?? null;
}

async function carry(context: EngineContext, run: RunRow, abort: AbortController): Promise<void> {
  const { registers } = context;
  // A question may stay open for a day without any event, so only a timer keeps the lease alive.
  const renewal = setInterval(() => {
    if (!renewLease(context, run.id)) abort.abort(new Error('Another process has taken the run over'));
  }, LEASE_RENEWAL_MS);
  try {
    // Runs that start together each get a turn of the event loop.
    await nextTurn();
    if (!abort.signal.aborted) await executeRunAsync(context, run, abort.signal);
  } catch (err) {
    log.error({ err, runId: run.id }, 'Unhandled error of the execution loop');
  } finally {
    clearInterval(renewal);
    // Ends the questions that the run has left open.
    abort.abort(new Error('The run has ended'));
    if (registers.activeRuns.get(run.id) === abort) registers.activeRuns.delete(run.id);
    unparkRun(context, run.id);
    // It may have ended with a question open, while another run waited for it.
    resumeTimeLimits(context, run.id);
    tidyUp(context, run.id);
    registers.liveRunLoops.delete(run.id);
  }
}

function tidyUp(context: EngineContext, runId: string): void {
  try {
    releaseLease(context, runId);
    runHosts.queue.releaseRoomExecution(runId);
    // Stopped before it had begun: it has lost its place by the claim and waits for another start.
    getDb()
      .update(workflowRuns)
      .set({ queuedAt: nextQueuePlace(context) })
      .where(
        and(eq(workflowRuns.id, runId), eq(workflowRuns.status, 'queued'), isNull(workflowRuns.queuedAt)),
      )
      .run();
  } catch (err) {
    log.error({ err, runId }, 'A run has ended without freeing everything that it held');
  }
}
