import { roomQueue, type RoomQueue } from '#main/contracts/engine.ts';
import { isProvided } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-queue');

const noRooms: RoomQueue = {
  roomForQueuedRun: () => null,
  roomQueueEnabled: () => false,
  roomIsAvailable: () => true,
  claimRoomExecution: () => true,
  releaseRoomExecution: () => {},
  continuationShouldYield: () => false,
  isApprovedExpenseCommit: () => false,
  recoverRoomExecutionClaims: () => 0,
};

/** The rooms' queues, or their absence: then no run waits for a room. */
export const rooms = (): RoomQueue => (isProvided(roomQueue) ? roomQueue : noRooms);

/** Whether nothing else keeps the run from its room. A run whose room is unclear waits, and holds up nobody else. */
export function isRoomFree(runId: string): boolean {
  try {
    return rooms().roomIsAvailable(runId);
  } catch (err) {
    log.error({ err, runId }, 'A run stays queued: its room could not be determined');
    return false;
  }
}

/** Whether the run belongs to a room that works on one run at a time. */
export function isQueuedRoomRun(runId: string): boolean {
  const roomId = rooms().roomForQueuedRun(runId);
  return roomId !== null && rooms().roomQueueEnabled(roomId);
}
