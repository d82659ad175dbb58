import { eq, isNotNull, ne } from 'drizzle-orm';
import { workflowRuns } from '#main/db/index.ts';
import { hasRow } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { runHosts } from './hosts.ts';
import { standsAlone } from './specialRuns/runExecutors.ts';

const log = createLogger('run-queue');

/** Whether nothing else keeps the run from its room. A run whose room is unclear waits, and holds up nobody else. */
export function isRoomFree(runId: string): boolean {
  try {
    return runHosts.queue.roomIsAvailable(runId);
  } catch (err) {
    log.error({ err, runId }, 'A run stays queued: its room could not be determined');
    return false;
  }
}

/** Whether the run belongs to a room that works on one run at a time. */
export function isQueuedRoomRun(runId: string): boolean {
  const roomId = runHosts.queue.roomForQueuedRun(runId);
  return roomId !== null && runHosts.queue.roomQueueEnabled(roomId);
}

/** Whether others wait for the room of this run already: each builds on the answers before it. */
export function isRoomAwaited(runId: string): boolean {
  const { id, roomId, status, queuedAt } = workflowRuns;
  const room = standsAlone(runId) ? null : runHosts.queue.roomForQueuedRun(runId);
  return (
    room !== null &&
    hasRow(workflowRuns, eq(roomId, room), eq(status, 'queued'), isNotNull(queuedAt), ne(id, runId))
  );
}
