/*
 * Refuses background runs that no longer match their room's policy, and afterwards records in that
 * policy how the latest check ended. The marker in a run's inputs ties it to a policy revision,
 * and runs without one pass through untouched. Settling first reconciles the next action and goal
 * task of the run, then judges the latest check, and last moves manual goal work on.
 */
import { roomInputsOf } from '#shared/rooms/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { requestAndRunOf } from '../../requests/requestRows.ts';
import { reconcileRoomGoalTaskRun, validateGoalTaskRun } from '../planned/goalTasks.ts';
import { advanceManualRoomGoalWork } from '../planned/goalWork.ts';
import { reconcileRoomNextActionRun } from '../planned/nextActions.ts';
import { lastCheckRun } from './admission.ts';
import { causeOfFailedCheck, freeChecks, holdChecks } from './checkHolds.ts';
import { pauseFailingChecks } from './configure.ts';
import { changePolicy, roomState, SCOPE_CHANGED, type RoomKey } from './policy.ts';
import { roomBackgroundChecksEffective, scopeState } from './scope.ts';

/** Before and after a background run. */

/** Not what the owner or the budget has stopped. */
const UNFINISHED: ReadonlySet<RunStatus> = new Set(['failed', 'completed_with_errors', 'interrupted']);

/** Throws for a background run that its room no longer admits. */
export function validateRoomBackgroundRun(run: { id: string; workspaceId: string; inputs: object }): void {
  const { roomBackground: marker, roomProgramId: programId = '' } = roomInputsOf(run);
  if (!marker) return;
  const { policy } = roomState(run.workspaceId, programId);
  const { reason, fingerprint } = scopeState(run.workspaceId, programId);
  // The revision catches a changed policy, the fingerprint a changed goal, guardrail, definition
  // or source. A run marked with revision 3 is refused once the policy stands at 4. A blocking
  // reason takes precedence in the message.
  if (
    reason ||
    !policy?.enabled ||
    marker.revision !== policy.revision ||
    fingerprint !== policy.scopeFingerprint
  ) {
    throw new Error(reason ?? SCOPE_CHANGED);
  }
  if (marker.goalPhase && !policy.goalWorkEnabled) throw new Error('Goal work is off in this room.');
  if (marker.goalPhase === 'work' && marker.goalTaskId) {
    validateGoalTaskRun(run.workspaceId, programId, marker.goalTaskId, run.id, fingerprint);
  }
}

/**
 * Counts how the latest check ended, and stops checks at the second in a row that failed by itself. Harmless twice.
 */
export function settleLastCheck(room: RoomKey): void {
  const { workspaceId, programId } = room;
  const { room: row, policy } = roomState(workspaceId, programId);
  const run = policy && lastCheckRun(workspaceId, policy);
  // An excused run has already been put down to a cause and held for it, so settling it again must
  // not count it.
  if (!row || !policy || !run || run.id === policy.excusedRunId) return;
  const { revision, unfinishedRunId } = policy;
  if (run.status === 'completed') {
    // A completed check clears the remembered failure, so only failures in a row add up.
    if (unfinishedRunId) changePolicy(room, revision, () => ({ unfinishedRunId: undefined }));
    return;
  }
  if (!UNFINISHED.has(run.status)) return;
  const marker = roomInputsOf(run).roomBackground;
  // Comes before the revision test below, so even a planning run that was refused loses its
  // fingerprint.
  if (marker?.goalPhase === 'plan' && policy.goalLastPlannedFingerprint) {
    changePolicy(room, revision, () => ({ goalLastPlannedFingerprint: undefined }));
  }
  // A run that was refused because the owner changed something has not failed.
  if (marker?.revision !== revision || !roomBackgroundChecksEffective(workspaceId, programId)) return;
  // Run A fails without a known cause and is remembered. Settling A again matches its own id and
  // changes nothing. If B then fails the same way, the ids differ and checks are paused.
  const cause = unfinishedRunId === run.id ? undefined : causeOfFailedCheck(row, run.id);
  if (cause) {
    holdChecks(row, cause, marker);
    changePolicy(room, revision, () => ({ excusedRunId: run.id }));
  } else if (!unfinishedRunId) changePolicy(room, revision, () => ({ unfinishedRunId: run.id }));
  else if (unfinishedRunId !== run.id) {
    pauseFailingChecks(room);
    freeChecks(row.id);
  }
}

/** Nothing happens for the other runs of a room. */
export function settleBackgroundRun(workspaceId: string, runId: string): void {
  const run = requestAndRunOf(workspaceId, runId)?.run;
  const { roomBackground: marker, roomProgramId: programId } = roomInputsOf(run ?? { inputs: {} });
  if (!marker || !programId) return;
  reconcileRoomNextActionRun(runId);
  reconcileRoomGoalTaskRun(runId);
  // Looks up the latest check by itself and does not use runId, so the run judged here may be a
  // newer one.
  settleLastCheck({ workspaceId, programId });
  if (marker.manualCheck && marker.goalPhase === 'plan') {
    advanceManualRoomGoalWork({ workspaceId, programId, plannerRunId: runId });
  }
}
