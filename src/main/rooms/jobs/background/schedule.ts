import { eq, isNotNull } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, playbooks, programRoomInstances as rooms } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { RoomCheckOutcome } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { programModule } from '../../definitions/programModules.ts';
import { listRoomRows } from '../../definitions/roomBinding.ts';
import { resolveProgramIdForPlaybook } from '../../workspace/crew/playbookPrograms.ts';
import { lastCheckRun } from './admission.ts';
import { checkRoomBackground } from './check.ts';
import { checksHold, holdChecks, sourceCause } from './checkHolds.ts';
import { resumeChecksOfEarlierVersions } from './configure.ts';
import {
  backgroundHookId,
  isBackgroundManagedWorkflow,
  roomState,
  type RoomKey,
  INBOX_NOT_READY,
} from './policy.ts';
import { settleLastCheck } from './runs.ts';
import { carryScopeOverUpgrade, scopeState } from './scope.ts';

/** Where the schedules of the engine meet the background checks of rooms. */

const log = createLogger('room-background');

const LOOK_AGAIN_MS = 60_000;

interface DueCheck extends RoomKey {
  isMadeUp?: boolean | undefined;
}

/** By hook, the due checks that another run was in the way of. */
const waiting = new Map<string, DueCheck>();

async function runDueCheck(hookId: string, due: DueCheck): Promise<RoomCheckOutcome> {
  const { workspaceId, programId, isMadeUp } = due;
  waiting.delete(hookId);
  const outcome = await checkRoomBackground({ workspaceId, programId, isMadeUp });
  if ('waits' in outcome) waiting.set(hookId, { workspaceId, programId, isMadeUp });
  return outcome;
}

const logFailure = (hookId: string) => (err: unknown) => log.warn({ err, hookId }, 'A waiting check failed');

/** What held the room's checks has gone, so one makes up for those that were missed. */
export function checkHeldRoom(roomId: string): void {
  const room = getDb().select().from(rooms).where(eq(rooms.id, roomId)).get();
  const hookId = backgroundHookId(roomId);
  if (room) runDueCheck(hookId, { ...room, isMadeUp: true }).catch(logFailure(hookId));
}

export function holdCompetingRoomAutomation(workspaceId: string, playbookId: string): boolean {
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

/** Checks the room whose schedule the hook is. Null for every other hook. */
export function startScheduledRoomCheck(
  workspaceId: string,
  hookId: string,
): Promise<RoomCheckOutcome> | null {
  const room = listRoomRows(workspaceId).find(({ id }) => backgroundHookId(id) === hookId);
  return room ? runDueCheck(hookId, room) : null;
}

/** The owner hears of a lost account before the next check is due. */
function holdRoomsWithoutSource(): void {
  for (const room of getDb().select().from(rooms).where(isNotNull(rooms.backgroundJson)).all()) {
    const { workspaceId, programId } = room;
    if (!roomState(workspaceId, programId).policy?.enabled || checksHold(room.id)) continue;
    const cause = scopeState(workspaceId, programId).reason === INBOX_NOT_READY && sourceCause(room);
    if (cause) holdChecks(room, cause);
  }
}

/** Rooms with the same cadence are due at once: without this the first would always take the others' turn. */
export function resumeWaitingChecks(): () => void {
  let pending: NodeJS.Immediate | undefined;
  const resume = () => {
    for (const [hookId, room] of new Map(waiting)) {
      runDueCheck(hookId, room).catch(logFailure(hookId));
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
  const look = () => {
    try {
      holdRoomsWithoutSource();
    } catch (err) {
      log.warn({ err }, 'Whether rooms reach their sources could not be told');
    }
    resume();
  };
  const timer = setInterval(look, LOOK_AGAIN_MS).unref();
  return () => {
    clearInterval(timer);
    eventBus.offAny(listen);
    clearImmediate(pending);
    waiting.clear();
  };
}

/** It has changed nothing outside, and the next check finds the same mail: nobody needs to say how it goes on. */
function dismissInterruptedCheck({ workspaceId, programId }: RoomKey): void {
  const { policy } = roomState(workspaceId, programId);
  const run = policy?.enabled ? lastCheckRun(workspaceId, policy) : undefined;
  if (run?.status === 'interrupted') executionEngine.cancelRun(run.id);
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
      resumeChecksOfEarlierVersions(room);
      settleLastCheck(room);
      dismissInterruptedCheck(room);
    } catch (err) {
      log.error({ err, ...room }, 'The background checks of a room could not be settled');
    }
  }
}
