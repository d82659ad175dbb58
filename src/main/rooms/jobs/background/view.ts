/*
 * Puts together the state of a room's background checks for display: whether they run, why they
 * stand still, how recent checks ended and when the next one is due. getRoomBackground reads the
 * policy, the scope and the latest runs, and derives a small shared state from them. activityOf
 * turns that state into one activity by a fixed order of precedence, and stopOf explains checks
 * that are switched off. Each recent run is shortened to one line by summaryOf.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, hooks, programRoomRequests as requests, workflowRuns as runs } from '#main/db/index.ts';
import {
  DEFAULT_ROOM_BACKGROUND_DAILY_AT,
  ROOM_BACKGROUND_QUIET,
  roomInputsOf,
  type RoomBackgroundCheck,
  type RoomBackgroundPolicy,
  type RoomBackgroundStop,
  type RoomBackgroundView,
} from '#shared/rooms/index.ts';
import { ACTIVE_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { programModule } from '../../definitions/programModules.ts';
import { readRequests, type RequestRun } from '../../requests/requestRows.ts';
import { findRoomBackgroundBlocker } from '../../requests/roomQueue.ts';
import { roomRunOutputText } from '../../requests/servedRequest.ts';
import { oneLine } from '../../reviews/rules/texts.ts';
import { plansFollowUps } from '../planned/nextActions.ts';
import { backgroundBlockerMessage, isSetAside, PAUSED_CHECK_WAIT } from './admission.ts';
import { checksHold } from './checkHolds.ts';
import { DEFAULT_INTERVAL_MINUTES } from './configure.ts';
import { FAILURE_HOLD, goalWorkBlockOf, nextCheckTime, roomState } from './policy.ts';
import { scopeState } from './scope.ts';

const RECENT_CHECKS = 5;
const SUMMARY_CHARS = 200;
const CHECKS_OFF = 'Background checks are off.';
const NEEDS_ACCEPTANCE =
  'The goal, guardrails or source of this room changed. Resume checks to go on with them as they are now.';

/**
 * The order matters: once the active statuses are out, anything but 'completed' is a run that
 * ended early.
 */
function summaryOf(run: RequestRun): string {
  if (ACTIVE_RUN_STATUSES.has(run.status)) return 'The check is under way.';
  if (run.status !== 'completed') return run.error ?? 'The check stopped before completion.';
  // A completed run without output text counts as quiet.
  const said = roomRunOutputText(run.outputs) ?? ROOM_BACKGROUND_QUIET;
  if (!said.endsWith(ROOM_BACKGROUND_QUIET)) return oneLine(said).split(/(?<=[.!?])\s/, 1)[0] ?? '';
  const { goalPhase, nextActionId } = roomInputsOf(run).roomBackground ?? {};
  // Has to come before the general test below, which any goalPhase would pass.
  if (goalPhase === 'plan') return 'Reviewed the room’s priorities.';
  return goalPhase || nextActionId
    ? 'Worked on a planned task.'
    : 'Reviewed the new mail; nothing needs you.';
}

const toCheck = (run: RequestRun): RoomBackgroundCheck => ({
  runId: run.id,
  startedAt: run.startTime,
  finishedAt: run.endTime,
  status: run.status,
  summary: summaryOf(run).slice(0, SUMMARY_CHARS),
  cost: run.cost > 0 ? run.cost : null,
});

/**
 * The key carries the policy's revision, so the same kind of stop under a later revision gets
 * another key: a failure hold at revision 7 gives "failed:7". Only a failure points to a run.
 */
function stopOf(
  { holdReason, revision }: RoomBackgroundPolicy,
  latest: RequestRun | undefined,
): RoomBackgroundStop {
  const kind = holdReason === FAILURE_HOLD ? 'failed' : holdReason ? 'held' : 'off';
  const runId = (kind === 'failed' && latest?.id) || null;
  return { key: `${kind}:${revision}`, kind, reason: holdReason ?? CHECKS_OFF, runId };
}

/**
 * The first match wins. A check already under way is shown even when checks have been switched off
 * since, and the room queue is consulted only when nothing else explains a wait.
 */
function activityOf(
  workspaceId: string,
  latest: RequestRun | undefined,
  {
    enabled,
    stop,
    reason,
    pausedCheck,
    held,
  }: Pick<RoomBackgroundView, 'enabled' | 'stop' | 'reason' | 'pausedCheck' | 'held'>,
): RoomBackgroundView['activity'] {
  if (latest && WAITING_RUN_STATUSES.has(latest.status))
    return { state: 'needs_input', detail: 'The check waits for you.' };
  if (latest && ACTIVE_RUN_STATUSES.has(latest.status))
    return { state: 'checking', detail: 'The check is under way.' };
  // A hold or a failure reads as paused; only a plain switch-off reads as off.
  if (!enabled)
    return {
      state: stop && stop.kind !== 'off' ? 'paused' : 'off',
      detail: stop?.reason ?? reason ?? CHECKS_OFF,
    };
  if (held || reason || pausedCheck)
    return { state: 'paused', detail: held?.reason ?? reason ?? PAUSED_CHECK_WAIT };
  const blocker = findRoomBackgroundBlocker(workspaceId);
  return blocker
    ? { state: 'waiting', detail: backgroundBlockerMessage(blocker) }
    : { state: 'scheduled', detail: 'Waiting for the next scheduled check.' };
}

/**
 * False too when the hook's row no longer exists.
 */
const isActiveHook = (id: string): boolean =>
  getDb().select({ active: hooks.active }).from(hooks).where(eq(hooks.id, id)).get()?.active === true;

/** Writes nothing. */
export function getRoomBackground(workspaceId: string, programId: string): RoomBackgroundView {
  const { room, policy } = roomState(workspaceId, programId);
  const scope = scopeState(workspaceId, programId);
  const recent =
    room && policy?.lastRunId
      ? readRequests(
          and(eq(requests.roomId, room.id), eq(runs.triggerKind, 'room_background')),
          RECENT_CHECKS,
        )
      : [];
  // Found by the policy's own run id, not by position. If that run is not among the few just read,
  // latest is undefined, and lastRunId and lastRequestId come out null.
  const latest = recent.find(({ run }) => run.id === policy?.lastRunId);
  // Without its hook no check comes, whatever the policy says.
  const enabled = Boolean(policy?.enabled && isActiveHook(policy.hookId));
  // A reason given by the scope itself goes first; a changed fingerprint counts only without one.
  const scopeChanged = enabled && !scope.reason && policy?.scopeFingerprint !== scope.fingerprint;
  const reason = scopeChanged ? NEEDS_ACCEPTANCE : scope.reason;
  // The fingerprint in the key makes each further change of scope a new stop.
  const changedStop: RoomBackgroundStop | null = scopeChanged
    ? { key: `scope:${scope.fingerprint}`, kind: 'held', reason: NEEDS_ACCEPTANCE, runId: null }
    : null;
  const held = (enabled && !scopeChanged && room && checksHold(room.id)) || null;
  // Both activityOf and the returned view use this object, so they cannot disagree. A changed
  // scope requires enabled checks, so changedStop and stopOf never compete.
  const state = {
    enabled,
    held,
    reason,
    pausedCheck: isSetAside(latest?.run),
    stop: policy && !enabled ? stopOf(policy, latest?.run) : changedStop,
  };
  return {
    ...state,
    supported: scope.supported,
    sourceSupported: scope.sourceSupported,
    configured: policy !== null,
    intervalMinutes: policy?.intervalMinutes ?? DEFAULT_INTERVAL_MINUTES,
    dailyAt: policy?.dailyAt ?? DEFAULT_ROOM_BACKGROUND_DAILY_AT,
    scopeChanged,
    adoptedWorkflowIds: policy?.adoptedWorkflowIds ?? [],
    goalWorkEnabled: policy?.goalWorkEnabled ?? false,
    goalWorkBlock: goalWorkBlockOf({ workspaceId, programId }),
    followThroughSupported: plansFollowUps(scope.program) && !programModule(workspaceId, programId),
    followThroughEnabled: policy?.followThroughEnabled ?? false,
    recentChecks: recent.map(({ run }) => toCheck(run)),
    activity: activityOf(workspaceId, latest?.run, state),
    nextCheckAt: policy && enabled && !reason ? nextCheckTime(policy) : null,
    lastProbe: policy?.lastProbe ?? null,
    lastRunId: latest?.run.id ?? null,
    lastRequestId: latest?.request.id ?? null,
  };
}
