import { eq, or } from 'drizzle-orm';
import { roomQueue, roomRuns, type RoomBackgroundPolicy, type RoomRuns } from '#main/contracts/engine.ts';
import { roomAuthority } from '#main/contracts/roomAuthority.ts';
import { roomChats } from '#main/contracts/roomTurns.ts';
import { provide } from '#main/contracts/service.ts';
import {
  getDb,
  programRoomConsultations as consultations,
  programRoomGoalTasks as goalTasks,
  programRoomInstances as rooms,
  programRoomNextActions as nextActions,
  programRoomRequests as requests,
  programRoomSetupItems as setupItems,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { canonicalRoomResultBinding, matchingRoomResolutionReceipt } from '../cards/answers/binding.ts';
import { getRoomRecord } from '../cards/store/records.ts';
import { listRoomRows, roomRowById } from '../definitions/roomBinding.ts';
import { roomReplyText } from '../moments/backgroundReply.ts';
import { admitWorkflowRun, workflowRunWaitingForBudget } from '../learned/workflowRuns.ts';
import { finalizeAbandonedProgramWorkSessions } from '../reviews/completeSession.ts';
import { directSessionHomeTitles } from '../workspace/crew/directThreads.ts';
import { resolveProgramRoomRequestScope, validateProgramRoomExecutionScope } from './executionScope.ts';
import { validateRoomExecutionSelection } from './executionSelection.ts';
import { processTerminalRoomFollowupsForRun, recoverTerminalRoomFollowups } from './followups.ts';
import { loadProgramRoomHistory, recoverInterruptedRoomConsultations } from './history.ts';
import { findRequest, readRequests, requestAndRunOf, writeRoomRunInputs } from './requestRows.ts';
import { requestBriefing } from './requestBriefing.ts';
import * as queue from './roomQueue.ts';
import { settleBackgroundRun, validateRoomBackgroundRun } from '../jobs/background/runs.ts';

const log = createLogger('room-requests');

function roomRecordsRun(runId: string): boolean {
  const db = getDb();
  return [
    db.select().from(requests).where(eq(requests.runId, runId)),
    db.select().from(consultations).where(eq(consultations.parentRunId, runId)),
    db.select().from(setupItems).where(eq(setupItems.runId, runId)),
    db
      .select()
      .from(nextActions)
      .where(or(eq(nextActions.originRunId, runId), eq(nextActions.lastRunId, runId))),
    db
      .select()
      .from(goalTasks)
      .where(or(eq(goalTasks.plannerRunId, runId), eq(goalTasks.workerRunId, runId))),
  ].some((naming) => naming.get() !== undefined);
}

const runsOfRooms: RoomRuns = {
  resolveProgramRoomRequestScope,
  canonicalRoomResultBinding,
  // A button's run has done its duty to the card with its report.
  matchingRoomResolutionReceipt: (workspaceId, programId, runId) =>
    matchingRoomResolutionReceipt(workspaceId, programId, runId) ||
    Boolean(roomInputsOf(requestAndRunOf(workspaceId, runId)?.run ?? { inputs: {} }).roomCardActionOutcome),
  getRoomRecord,
  finalizeAbandonedProgramWorkSessions,
  roomRecordsRun,
  roomReplyText,
  roomHistory(workspaceId, runId) {
    const scope = resolveProgramRoomRequestScope(workspaceId, runId);
    return scope ? loadProgramRoomHistory(workspaceId, runId, scope.roomId, scope) : [];
  },
  requestBriefing(workspaceId, runId) {
    const scope = resolveProgramRoomRequestScope(workspaceId, runId);
    return scope ? requestBriefing(workspaceId, runId, scope) : '';
  },
  async processTerminalRoomFollowupsForRun(workspaceId, runId) {
    const run = getDb().select({ status: runs.status }).from(runs).where(eq(runs.id, runId)).get();
    // A completed run never starts again, and the copies of the conversation would outgrow all else.
    if (run?.status === 'completed') writeRoomRunInputs(runId, { roomHistorySnapshot: undefined });
    const continued = processTerminalRoomFollowupsForRun(workspaceId, runId);
    settleBackgroundRun(workspaceId, runId);
    return continued;
  },
  roomBackgroundPolicy(roomId) {
    const room = getDb()
      .select({ policy: rooms.backgroundJson })
      .from(rooms)
      .where(eq(rooms.id, roomId))
      .get();
    return (room?.policy ?? null) as RoomBackgroundPolicy | null;
  },
  storeRoomBackgroundPolicy(roomId, backgroundJson) {
    getDb().update(rooms).set({ backgroundJson }).where(eq(rooms.id, roomId)).run();
  },
  admitWorkflowRun,
  workflowRunWaitingForBudget,
  validateRoomExecutionSelection(runId) {
    const run = readRun(runId);
    if (!run) return;
    validateRoomBackgroundRun(run);
    validateRoomExecutionSelection(run);
  },
};

/** Answers what the engine and the agents ask about the runs of rooms. Returns what takes that back. */
export function provideRoomRequests(): () => void {
  const takeBack = [
    provide(roomQueue, queue),
    provide(roomRuns, runsOfRooms),
    provide(roomAuthority, {
      validateProgramRoomExecutionScope,
      hasRoom: (workspaceId, roomId) => roomRowById(workspaceId, roomId) !== undefined,
      cardActionOrigin(workspaceId, requestId) {
        const [found] = readRequests(eq(requests.id, requestId));
        return (
          (found?.run.workspaceId === workspaceId && roomInputsOf(found.run).roomCardAction?.origin) || null
        );
      },
    }),
    provide(roomChats, {
      findRequest: (workspaceId, roomId, requestId) => findRequest(workspaceId, roomId, requestId) ?? null,
      roomSessionIds: (workspaceId) => new Set(listRoomRows(workspaceId).map(({ sessionId }) => sessionId)),
      directSessionHomeTitles,
    }),
  ];
  return () => {
    for (const undo of takeBack) undo();
  };
}

/** After the engine has marked the interrupted runs and freed their rooms. */
export function recoverRoomRequests(): void {
  for (const { workspaceId } of getDb()
    .selectDistinct({ workspaceId: rooms.workspaceId })
    .from(rooms)
    .all()) {
    try {
      recoverInterruptedRoomConsultations(workspaceId);
      recoverTerminalRoomFollowups(workspaceId);
    } catch (err) {
      log.error({ err, workspaceId }, 'What the last exit left in the rooms could not be settled');
    }
  }
}
