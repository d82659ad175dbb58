/*
 * Ends the runs of this process when the program quits. `shutdown` raises a flag, notes the live
 * run loops, aborts every active run and then waits for those loops, but no longer than the time
 * limit. Before the wait, the shared registers are emptied and queued runs outside rooms lose
 * their place in the stored queue, so that part is done even if the wait runs out.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { and, eq, isNotNull } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_SHUTDOWN_TIMEOUT_MS } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';
import { queueDepth } from '../queue/startRun.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { writeRun } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { clearTimeLimits } from '../timeLimits.ts';

const log = createLogger('run-control');

export async function shutdown(
  context: EngineContext,
  { timeoutMs = DEFAULT_SHUTDOWN_TIMEOUT_MS }: { timeoutMs?: number } = {},
): Promise<void> {
  const { registers } = context;
  // Raised before the aborts, because abort listeners run at once and must already find it set.
  registers.shuttingDown = true;
  // A copy, so the wait covers the loops that were live before the aborts.
  const loops = [...registers.liveRunLoops.values()];
  abortAllRuns(context);
  if (loops.length === 0) return;
  const limit = new AbortController();
  // When the loops end first, the timer is cancelled. Its rejection is caught, because it could
  // otherwise settle the race first and make a normal quit fail.
  await Promise.race([
    Promise.all(loops).finally(() => limit.abort()),
    delay(timeoutMs, undefined, { signal: limit.signal }).catch(() => {}),
  ]);
  if (registers.liveRunLoops.size > 0) {
    log.warn(
      { runs: registers.liveRunLoops.size, timeoutMs },
      'Quitting without waiting longer for stopped runs to finish their writes',
    );
  }
}

function abortAllRuns(context: EngineContext): void {
  const { registers } = context;
  for (const [runId, abort] of registers.activeRuns) {
    abort.abort(new Error('Tavrin is quitting'));
    try {
      // The state machine may refuse a run that is already over; the other runs must still get
      // their turn.
      stateMachine.transition(runId, 'interrupted');
    } catch {
      // It has ended by itself.
    }
  }
  for (const runId of [...registers.runTimeouts.keys(), ...registers.stepTimeouts.keys()]) {
    clearTimeLimits(context, runId);
  }
  // The timers are stopped before the map is cleared below, since their handles are kept there.
  for (const timer of registers.transientRetryTimers.values()) clearTimeout(timer);
  registers.activeRuns.clear();
  registers.parkedRuns.clear();
  registers.returningRuns.clear();
  registers.approvalGates.clear();
  registers.autoApproveRuns.clear();
  registers.autoApproveToolsForRun.clear();
  registers.transientRetryTimers.clear();
  releaseQueuePlaces();
}

/** Rooms keep their queue; every other queued run is started anew at the next launch. */
function releaseQueuePlaces(): void {
  if (queueDepth() === 0) return;
  log.info('Retaining adopted room queue on shutdown');
  const queued = getDb()
    .select({ id: workflowRuns.id, roomId: workflowRuns.roomId })
    .from(workflowRuns)
    .where(and(eq(workflowRuns.status, 'queued'), isNotNull(workflowRuns.queuedAt)))
    .all();
  for (const { id } of queued) {
    try {
      // Without `queuedAt` the run no longer matches the query above, though its status stays
      // `queued`. A failure affects this run alone.
      if (!isQueuedRoomRun(id)) writeRun(id, { queuedAt: null });
    } catch (err) {
      log.warn({ err, runId: id }, 'A queued run keeps its place: its room could not be read');
    }
  }
}
