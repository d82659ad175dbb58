import { and, eq, inArray, isNotNull, isNull, ne, not, notExists, or, sql } from 'drizzle-orm';
import {
  getDb,
  perConnection,
  programRoomInstances as rooms,
  programRoomRequests as requests,
  runSteps,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { EXECUTING_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { isProgramPaused } from '../definitions/charterRow.ts';
import { getPausedProgramIdForPlaybook } from '../workspace/crew/playbookPrograms.ts';
import { automaticCaseMayStart, isHeldCase } from './caseQueue.ts';
import { runInput } from './requestRows.ts';

/** After so many claims in a row by runs that come back from a wait, a fresh one goes first. */
const MAX_CONTINUATION_STREAK = 2;

const isRunning = () => inArray(runs.status, ['running', 'step_running']);

/** The plus keeps SQLite on the index of the few runs of a status: the other one holds the runs of years. */
const ofWorkspace = (workspaceId: string) => eq(sql`+${runs.workspaceId}`, workspaceId);
const isBackground = () => isNotNull(runInput('roomBackground'));

/** Each run that starts, waits or ends has them read several times. */
const find = perConnection((db) => ({
  run: db
    .select({
      workspaceId: runs.workspaceId,
      status: runs.status,
      roomId: runs.roomId,
      roomItemId: runs.roomItemId,
      role: runInput('roomWorkRole'),
      background: runInput('roomBackground'),
    })
    .from(runs)
    .where(eq(runs.id, sql.placeholder('runId')))
    .prepare(),
  room: db
    .select({
      id: rooms.id,
      workspaceId: rooms.workspaceId,
      activeRunId: rooms.activeRunId,
      continuationStreak: rooms.continuationStreak,
    })
    .from(rooms)
    .where(eq(rooms.id, sql.placeholder('roomId')))
    .prepare(),
  roomsOfRun: db
    .select({ roomId: requests.roomId, claimed: runs.roomId })
    .from(requests)
    .innerJoin(runs, eq(runs.id, requests.runId))
    .where(eq(requests.runId, sql.placeholder('runId')))
    .prepare(),
}));

const readRun = (runId: string) => find().run.get({ runId });
const readRoom = (roomId: string | null) => (roomId === null ? undefined : find().room.get({ roomId }));

/** A run without a stored request is no room's, whatever its own row says. */
export function roomForQueuedRun(runId: string): string | null {
  const found = find().roomsOfRun.get({ runId });
  if (found?.claimed && found.claimed !== found.roomId) {
    throw new Error('Room run binding disagrees with its durable request.');
  }
  return found?.roomId ?? null;
}

/** Every room works on one request at a time, since each builds on the answers before it. */
export const roomQueueEnabled = (roomId: string): boolean => readRoom(roomId) !== undefined;

/** The posting of an expense that the owner has approved waits for nothing. */
export function isApprovedExpenseCommit(runId: string): boolean {
  const run = readRun(runId);
  return Boolean(run?.roomId && run.roomItemId) && run?.role === 'expense_commit';
}

/** A firing that was queued when the owner paused its room: it waits there until the room is resumed. */
function isHeldByPause(runId: string): boolean {
  const firing = getDb()
    .select({
      workspaceId: runs.workspaceId,
      playbookId: runs.playbookId,
      isByHook: sql<number>`${runs.triggeredBy} IS NOT NULL`,
      requesterKind: requests.requesterKind,
      programId: rooms.programId,
    })
    .from(runs)
    .leftJoin(requests, eq(requests.runId, runs.id))
    .leftJoin(rooms, eq(rooms.id, requests.roomId))
    .where(
      and(
        eq(runs.id, runId),
        eq(runs.status, 'queued'),
        // A to-do is the owner's, and a search that has begun ends with all its runs.
        isNull(runs.taskId),
        isNull(runInput('rfpScanId')),
        // What had begun before goes on: the pause lets running work finish.
        notExists(getDb().select({ id: runSteps.id }).from(runSteps).where(eq(runSteps.runId, runId))),
      ),
    )
    .get();
  if (!firing) return false;
  const { workspaceId, playbookId, isByHook, requesterKind, programId } = firing;
  if (requesterKind)
    return (
      requesterKind === 'responsibility' && programId !== null && isProgramPaused(workspaceId, programId)
    );
  // The workflows of a pack make no requests of their room.
  return Boolean(isByHook && playbookId && getPausedProgramIdForPlaybook(workspaceId, playbookId));
}

/** The first run that background work has to wait for: none that is held back itself. Queued background runs do not hold up one that asks for itself. */
export function findRoomBackgroundBlocker(workspaceId: string, exceptRunId?: string) {
  const { id, status, taskTitle, playbookName, agentName } = runs;
  return getDb()
    .select({ id, status, taskTitle, playbookName, agentName })
    .from(runs)
    .where(
      and(
        ofWorkspace(workspaceId),
        inArray(status, [...EXECUTING_RUN_STATUSES, 'queued']),
        exceptRunId
          ? and(ne(id, exceptRunId), or(ne(status, 'queued'), isNull(runInput('roomBackground'))))
          : undefined,
        or(ne(status, 'queued'), not(isHeldCase(workspaceId))),
      ),
    )
    .all()
    .find(({ id: runId, status: now }) => now !== 'queued' || !isHeldByPause(runId));
}

/** Background work yields to all of the owner's; the owner's waits only for a check that has begun. */
function backgroundExecutionAvailable(runId: string): boolean {
  const run = readRun(runId);
  if (!run) return true;
  if (run.background) return !findRoomBackgroundBlocker(run.workspaceId, runId);
  const db = getDb();
  const running = db
    .select({ id: runs.id })
    .from(runs)
    .where(and(ofWorkspace(run.workspaceId), isRunning(), isBackground()));
  const holding = db
    .select({ id: runs.id })
    .from(rooms)
    .crossJoin(runs)
    .where(and(eq(rooms.workspaceId, run.workspaceId), eq(runs.id, rooms.activeRunId), isBackground()));
  return !running.get() && !holding.get();
}

/** The room that the run has to hold; true when it may start without one, false when it may not start. */
function roomToHold(runId: string) {
  if (isApprovedExpenseCommit(runId)) return true;
  const room = readRoom(roomForQueuedRun(runId));
  // Asked first: it is cheap, and the usual reason to wait.
  if (room && room.activeRunId !== null && room.activeRunId !== runId) return false;
  if (!backgroundExecutionAvailable(runId) || isHeldByPause(runId)) return false;
  return room ? automaticCaseMayStart(runId) && room : true;
}

export const roomIsAvailable = (runId: string): boolean => roomToHold(runId) !== false;

/** Queued runs whose room is busy or whose case is held. Found at once: hundreds may wait, and each end of a run asks. */
export function runsHeldByRooms(workspaceId: string): ReadonlySet<string> {
  const held = getDb()
    .select({ id: runs.id })
    .from(runs)
    .innerJoin(requests, eq(requests.runId, runs.id))
    .innerJoin(rooms, eq(rooms.id, requests.roomId))
    .where(
      and(
        ofWorkspace(workspaceId),
        eq(runs.status, 'queued'),
        or(ne(rooms.activeRunId, runs.id), isHeldCase(workspaceId)),
        sql`${runInput('roomWorkRole')} IS NOT 'expense_commit'`,
      ),
    )
    .all();
  return new Set(held.map(({ id }) => id));
}

export function claimRoomExecution(runId: string): boolean {
  const room = roomToHold(runId);
  if (typeof room === 'boolean') return room;
  const isContinuation = WAITING_RUN_STATUSES.has(readRun(runId)?.status ?? 'queued');
  const streak = isContinuation ? sql`${rooms.continuationStreak} + 1` : sql`0`;
  const { changes } = getDb()
    .update(rooms)
    .set({
      activeRunId: runId,
      continuationStreak: sql`CASE WHEN ${rooms.activeRunId} = ${runId} THEN ${rooms.continuationStreak} ELSE ${streak} END`,
    })
    .where(and(eq(rooms.id, room.id), or(isNull(rooms.activeRunId), eq(rooms.activeRunId, runId))))
    .run();
  return changes === 1;
}

/** By the run's id alone, so that a room is freed even when the run's rows are gone. */
export function releaseRoomExecution(runId: string): void {
  getDb().update(rooms).set({ activeRunId: null }).where(eq(rooms.activeRunId, runId)).run();
}

export function continuationShouldYield(runId: string): boolean {
  const room = readRoom(roomForQueuedRun(runId));
  if (!room || room.continuationStreak < MAX_CONTINUATION_STREAK) return false;
  const held = runsHeldByRooms(room.workspaceId);
  return getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(
      and(eq(runs.roomId, room.id), eq(runs.status, 'queued'), isNotNull(runs.queuedAt), ne(runs.id, runId)),
    )
    .all()
    .some(({ id }) => !held.has(id) && roomIsAvailable(id));
}

/** Frees the rooms whose run is not running; answers how many. */
export function recoverRoomExecutionClaims(workspaceId: string): number {
  const db = getDb();
  const holder = db
    .select({ id: runs.id })
    .from(runs)
    .where(and(eq(runs.id, rooms.activeRunId), isRunning()));
  return db
    .update(rooms)
    .set({ activeRunId: null })
    .where(and(eq(rooms.workspaceId, workspaceId), isNotNull(rooms.activeRunId), notExists(holder)))
    .run().changes;
}
