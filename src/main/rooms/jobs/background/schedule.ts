import { eq, isNotNull } from 'drizzle-orm';
import type { RoomBackgroundWork } from '#main/contracts/triggeredWork.ts';
import { getDb, playbooks, programRoomInstances as rooms } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { RoomCheckOutcome } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { programModule } from '../../definitions/programModules.ts';
import { listRoomRows } from '../../definitions/roomBinding.ts';
import { expenseCardHandledByQueue } from '../../requests/caseQueue.ts';
import { resolveProgramIdForPlaybook } from '../../workspace/crew/playbookPrograms.ts';
import { lastCheckRun } from './admission.ts';
import { checkRoomBackground } from './check.ts';
import { backgroundHookId, isBackgroundManagedWorkflow, roomState, type RoomKey } from './policy.ts';
import { settleLastCheck } from './runs.ts';
import { carryScopeOverUpgrade } from './scope.ts';

/** Where the schedules of the engine meet the background checks of rooms. */

const log = createLogger('room-background');

const LOOK_AGAIN_MS = 60_000;

/** By hook, the scheduled checks that another run was in the way of. */
const waiting = new Map<string, RoomKey>();

async function runScheduledCheck(
  hookId: string,
  { workspaceId, programId }: RoomKey,
): Promise<RoomCheckOutcome> {
  waiting.delete(hookId);
  const outcome = await checkRoomBackground({ workspaceId, programId });
  if ('waits' in outcome) waiting.set(hookId, { workspaceId, programId });
  return outcome;
}

function holdCompetingRoomAutomation(workspaceId: string, playbookId: string): boolean {
  if (isBackgroundManagedWorkflow(workspaceId, playbookId)) return true;
  const programId = resolveProgramIdForPlaybook(workspaceId, playbookId);
  if (!programId) return false;
  const playbook = getDb()
    .select({ category: playbooks.category })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId))
    .get();
  // A standing job waits its turn in the room's queue; held, it would lose every firing that falls on a check's.
  if (playbook?.category === 'program-room-responsibility') return false;
  if (programModule(workspaceId, programId)) return true;
  const { policy } = roomState(workspaceId, programId);
  const run = policy && lastCheckRun(workspaceId, policy);
  return Boolean(run && !isFinalRunStatus(run.status));
}

export const backgroundWork: RoomBackgroundWork = {
  isBackgroundManagedWorkflow,
  holdCompetingRoomAutomation,
  expenseCardHandledByQueue,
  startScheduledRoomCheck(workspaceId, hookId) {
    const room = listRoomRows(workspaceId).find(({ id }) => backgroundHookId(id) === hookId);
    return room ? runScheduledCheck(hookId, room) : null;
  },
};

/** Rooms with the same cadence are due at once: without this the first would always take the others' turn. */
export function resumeWaitingChecks(): () => void {
  let pending: NodeJS.Immediate | undefined;
  const resume = () => {
    for (const [hookId, room] of new Map(waiting)) {
      runScheduledCheck(hookId, room).catch((err: unknown) =>
        log.warn({ err, hookId }, 'A waiting check failed'),
      );
    }
  };
  const listen = ({ type }: DomainEvent) => {
    if (waiting.size === 0 || (type !== 'run.completed' && type !== 'run.failed')) return;
    clearImmediate(pending);
    // What the owner has queued behind that run goes first.
    pending = setImmediate(resume);
  };
  eventBus.onAny(listen);
  // A run that is cancelled or set aside, and a rehearsal, end without an event.
  const timer = setInterval(resume, LOOK_AGAIN_MS).unref();
  return () => {
    clearInterval(timer);
    eventBus.offAny(listen);
    clearImmediate(pending);
    waiting.clear();
  };
}

/** After the engine has marked the interrupted runs. */
export function recoverRoomBackgrounds(): void {
  const { workspaceId, programId } = rooms;
  for (const room of getDb()
    .select({ workspaceId, programId })
    .from(rooms)
    .where(isNotNull(rooms.backgroundJson))
    .all()) {
    try {
      carryScopeOverUpgrade(room);
      settleLastCheck(room);
    } catch (err) {
      log.error({ err, ...room }, 'The background checks of a room could not be settled');
    }
  }
}
