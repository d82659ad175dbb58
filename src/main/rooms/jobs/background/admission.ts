import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, hooks, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { conflict } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  ROOM_BACKGROUND_QUIET,
  type RoomBackgroundAdmission,
  type RoomBackgroundPolicy,
  type RoomCheckOutcome,
} from '#shared/rooms/index.ts';
import { WAITING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { requestAndRunOf } from '../../requests/requestRows.ts';
import { findRoomBackgroundBlocker } from '../../requests/roomQueue.ts';
import { submitProgramRoomRequest, type RoomSubmission } from '../../requests/submitRequest.ts';
import { costCause } from '../budget/budgetHolds.ts';
import { holdChecks, sourceCause } from './checkHolds.ts';
import {
  changePolicy,
  checkedThisInterval,
  INBOX_NOT_READY,
  roomState,
  SCOPE_CHANGED,
  type RoomKey,
} from './policy.ts';
import { scopeState } from './scope.ts';

/** The gates of a check, and the one way in which it starts a run. */

export const PAUSED_CHECK_WAIT =
  'The last check stopped part-way. Resume or dismiss it in the room, and checks go on.';
export const CHANGED_WHILE_STARTING = 'Room settings or task changed while this check was starting.';
const MAX_BLOCKER_TITLE = 120;

export interface CheckRequest extends RoomKey {
  /** The owner asks for it; otherwise the schedule has fired. */
  now?: boolean | undefined;
  /** What held the last one has gone. */
  isMadeUp?: boolean | undefined;
}

/** A check that has passed its gates. */
export interface OpenCheck extends CheckRequest {
  roomId: string;
  policy: RoomBackgroundPolicy;
}

export interface SkippedCheck extends RoomCheckOutcome {
  runId: null;
  skipped: string;
  /** Only another run is in the way, or an account that is starting up. */
  waits?: true;
}

export const skip = (skipped: string): SkippedCheck => ({ runId: null, skipped });

export const isSetAside = (run: { status: RunStatus } | undefined): boolean =>
  run?.status === 'paused' || run?.status === 'interrupted';

export const lastCheckRun = (workspaceId: string, { lastRunId }: RoomBackgroundPolicy) =>
  lastRunId ? requestAndRunOf(workspaceId, lastRunId)?.run : undefined;

export function backgroundBlockerMessage(
  blocker: NonNullable<ReturnType<typeof findRoomBackgroundBlocker>>,
): string {
  const name = blocker.taskTitle || blocker.playbookName || blocker.agentName || 'another task';
  const title = name.slice(0, MAX_BLOCKER_TITLE);
  return WAITING_RUN_STATUSES.has(blocker.status)
    ? `Waiting for your answer or approval on “${title}”.`
    : `Waiting for “${title}” to finish.`;
}

export function passGates({ workspaceId, programId, now, isMadeUp }: CheckRequest): OpenCheck | SkippedCheck {
  const { room, policy } = roomState(workspaceId, programId);
  if (!room || !policy?.enabled) return skip('Background work is paused.');
  const { reason, fingerprint } = scopeState(workspaceId, programId);
  if (reason === INBOX_NOT_READY) {
    const cause = sourceCause(room);
    if (!cause) return { ...skip(reason), waits: true };
    holdChecks(room, cause);
    return skip(cause.reason);
  }
  // A room that is paused or archived says so itself.
  if (reason) return skip(reason);
  if (fingerprint !== policy.scopeFingerprint) return skip(SCOPE_CHANGED);
  if (isSetAside(lastCheckRun(workspaceId, policy))) return skip(PAUSED_CHECK_WAIT);
  if (!now && !isMadeUp && checkedThisInterval(policy, Date.now()))
    return skip('Already checked this interval.');
  const blocker = findRoomBackgroundBlocker(workspaceId);
  if (blocker) return { ...skip(backgroundBlockerMessage(blocker)), waits: true };
  return { workspaceId, programId, now, isMadeUp, roomId: room.id, policy };
}

/** How a background run ends: the room shows no message for the quiet answer. */
export const closingInstruction = ({ now }: CheckRequest, worthTelling: string): string =>
  now
    ? 'The owner asked for this check. End with one or two plain sentences on what came of it.'
    : `Nobody is watching, and nobody can answer a question. If ${worthTelling}, end with one or two plain sentences that say so. Otherwise answer exactly: ${ROOM_BACKGROUND_QUIET}`;

interface BackgroundWork {
  kind: NonNullable<RoomBackgroundPolicy['lastSelectedKind']>;
  title: string;
  request: Pick<RoomSubmission, 'objective' | 'kind' | 'target' | 'extraInputs'>;
  marker: Omit<RoomBackgroundAdmission, 'revision' | 'hookId' | 'manualCheck' | 'isMadeUp'>;
  /** Binds what the run works on, in the same transaction. Throwing leaves nothing behind. */
  claim?: (runId: string) => void;
  noted?: Partial<RoomBackgroundPolicy>;
}

/** Stores the run and starts it. The check may have awaited something, so the gates are passed again. */
export function admitBackgroundRun(check: OpenCheck, work: BackgroundWork): RoomCheckOutcome | SkippedCheck {
  const current = passGates(check);
  if ('skipped' in current) return current;
  const { workspaceId, programId } = check;
  const { revision, hookId } = check.policy;
  if (current.policy.revision !== revision) return skip(CHANGED_WHILE_STARTING);
  const room = { id: check.roomId, workspaceId, programId };
  const cause = check.now ? undefined : costCause(room);
  if (cause) {
    holdChecks(room, cause);
    return skip(cause.reason);
  }
  const runId = getDb().transaction((db) => {
    const { request, attached } = submitProgramRoomRequest({
      ...work.request,
      workspaceId,
      programId,
      clientRequestId: generateId(),
      displayText: work.title,
      deferExecution: true,
      background: {
        revision,
        hookId,
        manualCheck: check.now === true,
        ...(check.isMadeUp && { isMadeUp: true }),
        ...work.marker,
      },
    });
    if (attached) throw conflict('This room task is already in progress.');
    work.claim?.(request.runId);
    const now = timestamp();
    // With its place in the queue, so that a crash before the start does not leave it in everybody's way.
    db.update(runs)
      .set({ approvalPolicy: 'unattended', queuedAt: now })
      .where(eq(runs.id, request.runId))
      .run();
    db.update(hooks).set({ lastTriggeredAt: now }).where(eq(hooks.id, hookId)).run();
    const admitted = { lastRunId: request.runId, lastAdmittedAt: now, lastSelectedKind: work.kind };
    changePolicy(check, revision, () => ({ ...work.noted, ...admitted }));
    return request.runId;
  });
  executionEngine.startRun(runId);
  return { runId, skipped: null };
}
