/*
 * Empties a room and leaves the room itself in place. `resetProgramRoom` looks for runs that can
 * still be cancelled, refuses or cancels them, and then deletes the room's records in one
 * transaction. The query builders decide which runs and cards belong to the program, and
 * `emptyRoom` handles what hangs on the room's own id or its chat. Rows that are found through the
 * runs have to go before the runs do.
 */
import { and, eq, inArray, or, sql, type SQL } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  chatMessages,
  deleteSetting,
  feedItems,
  getDb,
  programRoomActionDecisions,
  programRoomConsultations,
  programRoomGoalTasks,
  programRoomInstances,
  programRoomNextActions,
  programRoomRequests,
  programRoomResponsibilities,
  programRoomResponsibilityRuns,
  programRoomSetupItems,
  roomCardActionSets,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { clearEmailChannelHistory } from '#main/email/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { deleteRuns } from '#main/runtime/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { RUN_STATUSES, VALID_TRANSITIONS } from '#shared/schemas/runStatus.ts';
import { appProblemsKey } from '../cards/rules/appProblems.ts';
import { cardField } from '../cards/store/records.ts';
import { clearRoomExtrasProduced } from '../workspace/extrasRecord.ts';
import { clearAllProgramKnowledge } from '../workspace/savedKnowledge.ts';
import { registeredProgramModule } from './programModules.ts';
import { roomRow, type RoomRow } from './roomBinding.ts';

/**
 * Derived from the transition table: a status counts as active work when it may still move to
 * 'cancelled', so a change to the table carries over to here.
 */
const CANCELLABLE_RUN_STATUSES = RUN_STATUSES.filter((status) =>
  VALID_TRANSITIONS[status].includes('cancelled'),
);

/** The setting that holds when the room last started over: its timeline shows nothing older. */
export const resetAtKey = (programId: string): string => `program.resetAt.${programId}`;

export function boundRunsQuery(workspaceId: string, programId: string): SQL {
  // Without a room row the `or` below drops its first half, and runs are found only by the program
  // named in their inputs.
  const room = roomRow(workspaceId, programId);
  const { inputs } = workflowRuns;
  // The CASE keeps SQLite from applying `->>` to malformed JSON, which would fail the whole query.
  // Such inputs yield NULL and match no program.
  const namesProgram = sql`CASE WHEN json_valid(${inputs}) THEN ${inputs} ->> '$.roomProgramId' END = ${programId}`;
  return sql`${and(eq(workflowRuns.workspaceId, workspaceId), or(room && eq(workflowRuns.roomId, room.id), namesProgram))}`;
}

/** Those that wait come first: the end of the one at work would start them. */
export const activeRoomRunIds = (workspaceId: string, programId: string): string[] =>
  getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(boundRunsQuery(workspaceId, programId), inArray(workflowRuns.status, CANCELLABLE_RUN_STATUSES)),
    )
    .orderBy(sql`${workflowRuns.status} != 'queued'`)
    .all()
    .map(({ id }) => id);

export const roomRecordsQuery = (workspaceId: string, programId: string, recordTypes: string[]) =>
  and(
    eq(feedItems.workspaceId, workspaceId),
    inArray(feedItems.recordType, recordTypes),
    eq(cardField('programId'), programId),
  );

/**
 * Starts a room over: its conversation, cards, runs and saved knowledge go. What the owner set up stays (charter,
 * crew, sources, jobs, kept files, standing approvals), and so do its documents and what it has spent. Works on an
 * archived or drifted room too.
 */
export function resetProgramRoom(
  workspaceId: string,
  programId: string,
  { cancelActive = false } = {},
): void {
  // Without `cancelActive` the refusal comes before anything has been changed, so the caller can
  // simply try again.
  const active = activeRoomRunIds(workspaceId, programId);
  if (active.length > 0 && !cancelActive) {
    throw new ServiceError(
      'CONFLICT',
      'This room is still working. Stop its work or wait for it, then try again.',
    );
  }
  // Cancelled in the order of the list: `status != 'queued'` is 0 for a waiting run and 1 for the
  // others, so the waiting ones go first.
  for (const runId of active) executionEngine.cancelRun(runId);

  // 'immediate' takes SQLite's write lock at the start, so no other connection can write between
  // choosing the rows and deleting them.
  getDb().transaction(
    (db) => {
      const runs = boundRunsQuery(workspaceId, programId);
      // A subquery, not a list of ids. It is evaluated when the delete runs, so after `deleteRuns`
      // it would find nothing and the consultations would stay behind.
      const runIds = db.select({ id: workflowRuns.id }).from(workflowRuns).where(runs);
      db.delete(programRoomConsultations).where(inArray(programRoomConsultations.parentRunId, runIds)).run();
      deleteRuns(runs, { programId });
      db.delete(feedItems)
        .where(roomRecordsQuery(workspaceId, programId, ['room_result', 'program_work_session']))
        .run();
      for (const table of [roomCardActionSets, programRoomSetupItems]) {
        db.delete(table)
          .where(and(eq(table.workspaceId, workspaceId), eq(table.programId, programId)))
          .run();
      }
      // A program without a room row skips this step; the deletions keyed by program id still
      // happen.
      const room = roomRow(workspaceId, programId);
      if (room) emptyRoom(room);
      clearEmailChannelHistory(workspaceId, programId);
      // Programs without a registered module, or whose module has no `forgetRoom`, are passed
      // over.
      registeredProgramModule(programId)?.forgetRoom?.(db, { workspaceId, keepConfiguration: true });
      clearAllProgramKnowledge(workspaceId, programId);
      clearRoomExtrasProduced(workspaceId, programId);
      deleteSetting(workspaceId, appProblemsKey(programId));
      // Written in the same transaction, so the timeline's starting point moves only if the
      // deletions hold.
      upsertSetting(workspaceId, resetAtKey(programId), timestamp());
    },
    { behavior: 'immediate' },
  );
}

function emptyRoom({ id, sessionId }: RoomRow): void {
  const db = getDb();
  for (const table of [
    programRoomRequests,
    programRoomActionDecisions,
    programRoomNextActions,
    programRoomGoalTasks,
  ]) {
    db.delete(table).where(eq(table.roomId, id)).run();
  }
  // The jobs serve only to find their runs here. The job rows themselves stay, as the owner set
  // them up.
  const jobIds = db
    .select({ id: programRoomResponsibilities.id })
    .from(programRoomResponsibilities)
    .where(eq(programRoomResponsibilities.roomId, id));
  db.delete(programRoomResponsibilityRuns)
    .where(inArray(programRoomResponsibilityRuns.responsibilityId, jobIds))
    .run();
  db.delete(chatMessages).where(eq(chatMessages.sessionId, sessionId)).run();
  runWorkbench.deleteEvidence([sessionId]);
  // The run this row could point to has been deleted, so the pointer is cleared along with the
  // streak.
  db.update(programRoomInstances)
    .set({ activeRunId: null, continuationStreak: 0 })
    .where(eq(programRoomInstances.id, id))
    .run();
}
