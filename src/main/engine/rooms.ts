import { roomQueue } from '#main/contracts/engine.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-queue');

/** Whether nothing else keeps the run from its room. A run whose room is unclear waits, and holds up nobody else. */
export function isRoomFree(runId: string): boolean {
  try {
    return roomQueue.roomIsAvailable(runId);
  } catch (err) {
    log.error({ err, runId }, 'A run stays queued: its room could not be determined');
    return false;
  }
}

/** Whether the run belongs to a room that works on one run at a time. */
export function isQueuedRoomRun(runId: string): boolean {
  const roomId = roomQueue.roomForQueuedRun(runId);
  return roomId !== null && roomQueue.roomQueueEnabled(roomId);
}
