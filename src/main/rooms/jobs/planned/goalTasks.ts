/*
 * Keeps the documents a room has planned and moves each through its states. A planned task becomes
 * working when a run claims it, and ends as completed, blocked or cancelled. The task carries the
 * scope fingerprint and the evidence revision it was planned on, and these are compared with the
 * present ones while a run works and again when it has ended. Reconciling reads the stored status
 * of the runs and settles tasks whose run has finished or is gone.
 */
import { and, desc, eq, inArray, sql, type SQL } from 'drizzle-orm';
import { artifacts, getDb, programRoomGoalTasks as tasks, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { roomInputsOf, type RoomGoalTaskView } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { requestAndRunOf, type RequestRun } from '../../requests/requestRows.ts';
import { readProgramSource } from '../../workspace/roomSources.ts';
import { roomState } from '../background/policy.ts';

/** The documents that a room plans towards its goal. Every change names the status that it read. */

export type GoalTask = typeof tasks.$inferSelect;
/**
 * The least that is needed to read cited evidence, so an item can be looked up before any task
 * exists for it.
 */
type Citing = Pick<GoalTask, 'workspaceId' | 'programId' | 'evidenceKind' | 'evidenceId'>;

export const GOAL_SCOPE_CHANGED =
  'The room goal, guardrails, or cited evidence changed. Review the plan before continuing.';
export const MAX_BLOCK_REASON = 500;
export const OPEN_STATUSES = ['planned', 'working'] as const;
const MAX_LISTED = 100;
const MAX_SOURCE_CHARS = 12_000;

/**
 * Takes out the ids of the owning workspace, program and room and the internal keys; the remaining
 * columns go to the reader of the view.
 */
export function goalTaskView(task: GoalTask): RoomGoalTaskView {
  const {
    workspaceId: _workspace,
    programId: _program,
    roomId: _room,
    dedupeKey: _key,
    scopeFingerprint: _scope,
    ...view
  } = task;
  return view;
}

/**
 * Returns the query unexecuted, so callers can add a limit and choose get or all. The rowid
 * settles the order of tasks created at the same timestamp, and get gives the newest match.
 */
const tasksWhere = (...conditions: SQL[]) =>
  getDb()
    .select()
    .from(tasks)
    .where(and(...conditions))
    .orderBy(desc(tasks.createdAt), sql`rowid desc`);

const ofProgram = (workspaceId: string, programId: string) => [
  eq(tasks.workspaceId, workspaceId),
  eq(tasks.programId, programId),
];

/**
 * The conditions are tested by the same statement that writes. Of two callers moving a task out of
 * "planned", the second matches no row and gets false.
 */
const move = (change: Partial<GoalTask>, ...conditions: SQL[]): boolean =>
  getDb()
    .update(tasks)
    .set({ ...change, updatedAt: timestamp() })
    .where(and(...conditions))
    .run().changes === 1;

function readEvidence({ workspaceId, programId, evidenceKind: kind, evidenceId: id }: Citing) {
  const source = readProgramSource(workspaceId, programId, { kind, id });
  // A source without a revision of its own takes its record's, turned into text because
  // evidenceStands compares with strict equality: 3 would not equal "3".
  return { ...source, revision: source.revision ?? String(source.record?.revision) };
}

/** Undefined when the source is gone. */
export function currentGoalEvidence(task: Citing) {
  try {
    return readEvidence(task);
  } catch (error) {
    // Any ServiceError from the read counts as a missing source. Other errors are passed on, so a
    // failing database is not taken for vanished evidence.
    if (error instanceof ServiceError) return undefined;
    throw error;
  }
}

/**
 * A missing source gives undefined, which does not equal the stored revision, so evidence that is
 * gone does not stand either.
 */
export const evidenceStands = (task: GoalTask): boolean =>
  currentGoalEvidence(task)?.revision === task.evidenceRevision;

/**
 * Reads the evidence directly, so it throws when the source is gone; goalWork.ts tests
 * evidenceStands before it calls this.
 */
export function goalTaskSourceText(task: GoalTask): string {
  const { summary, title, content } = readEvidence(task);
  return `Saved room finding: ${summary}\n\nSource: ${title}\n${content.slice(0, MAX_SOURCE_CHARS)}`;
}

export const openRoomGoalTask = (roomId: string): GoalTask | undefined =>
  tasksWhere(eq(tasks.roomId, roomId), inArray(tasks.status, OPEN_STATUSES)).get();

/** The newest comes first. */
export const recentGoalTasks = (roomId: string): GoalTask[] =>
  tasksWhere(eq(tasks.roomId, roomId)).limit(MAX_LISTED).all();

export const claimRoomGoalTask = (task: GoalTask, runId: string): boolean =>
  move({ status: 'working', workerRunId: runId }, eq(tasks.id, task.id), eq(tasks.status, 'planned'));

/**
 * A task that has already ended keeps its result, because the update matches open ones alone.
 */
export function blockRoomGoalTask(taskId: string, reason: string): void {
  const blockReason = reason.slice(0, MAX_BLOCK_REASON);
  move({ status: 'blocked', blockReason }, eq(tasks.id, taskId), inArray(tasks.status, OPEN_STATUSES));
}

/** A task that has begun or ended is answered as it is. */
export function cancelRoomGoalTask(workspaceId: string, programId: string, taskId: string): RoomGoalTaskView {
  const isIt = [eq(tasks.id, taskId), ...ofProgram(workspaceId, programId)];
  // The result is ignored on purpose: whether or not the task was still planned, the row is read
  // again below and shown with its actual status.
  move({ status: 'cancelled' }, ...isIt, eq(tasks.status, 'planned'));
  const task = tasksWhere(...isIt).get();
  if (!task) throw new ServiceError('NOT_FOUND', 'This plan is not available in this room.');
  return goalTaskView(task);
}

export function validateGoalTaskRun(
  workspaceId: string,
  programId: string,
  taskId: string,
  runId: string,
  scopeFingerprint: string,
): GoalTask {
  const task = tasksWhere(eq(tasks.id, taskId), ...ofProgram(workspaceId, programId)).get();
  // Covers a task not found in this program too, since its worker id is then undefined. A task
  // claimed by another run is refused the same way.
  if (task?.workerRunId !== runId || task.status !== 'working')
    throw new Error('This room task is no longer active.');
  const { policy } = roomState(workspaceId, programId);
  if (!policy?.enabled || !policy.goalWorkEnabled || policy.holdReason)
    throw new Error('Goal work is paused in this room.');
  // Three fingerprints have to agree: the one the caller brings, the task's and the room's present
  // one. Comparing just two would miss a scope that changed after the run started.
  if (
    task.scopeFingerprint !== scopeFingerprint ||
    policy.scopeFingerprint !== scopeFingerprint ||
    !evidenceStands(task)
  ) {
    throw new Error(GOAL_SCOPE_CHANGED);
  }
  return task;
}

/** The document that the run has published last, if the run made it and it cites the task's evidence. */
function verifiedArtifactId(task: GoalTask, run: RequestRun): string | undefined {
  const id = roomInputsOf(run).roomPublishedArtifactId ?? '';
  const made = getDb()
    .select({ id: artifacts.id })
    .from(artifacts)
    .where(and(eq(artifacts.id, id), eq(artifacts.createdByRunId, run.id)))
    .get();
  // Reads the published document as if it were evidence itself, to get at the sources it cites.
  // One of them has to match the task's evidence in both kind and id.
  const sources = made && currentGoalEvidence({ ...task, evidenceKind: 'artifact', evidenceId: id })?.sources;
  return sources?.some((cited) => cited.kind === task.evidenceKind && cited.id === task.evidenceId)
    ? id
    : undefined;
}

/**
 * The first reason that applies is given. A run that ended badly is reported by its own error, and
 * a missing or empty error falls back to the general text.
 */
function whyBlocked(task: GoalTask, run: RequestRun | undefined): string | undefined {
  if (run?.status !== 'completed') return run?.error || 'The work stopped before completion.';
  if (roomState(task.workspaceId, task.programId).policy?.scopeFingerprint !== task.scopeFingerprint) {
    return 'The room goal or guardrails changed.';
  }
  return evidenceStands(task) ? undefined : 'The cited evidence changed before completion.';
}

export function reconcileRoomGoalTaskRun(runId: string): void {
  const task = tasksWhere(eq(tasks.workerRunId, runId), eq(tasks.status, 'working')).get();
  const run = task && requestAndRunOf(task.workspaceId, runId)?.run;
  // A run that is still going leaves the task alone. A run that no longer exists passes this line
  // and gets the task blocked, or it would stay "working" for good.
  if (!task || (run && !isFinalRunStatus(run.status))) return;
  const reason = whyBlocked(task, run);
  // The document is looked up when nothing else blocks the task. A completed run without a
  // matching document still ends as blocked.
  const artifactId = run && !reason ? verifiedArtifactId(task, run) : undefined;
  if (artifactId)
    move({ status: 'completed', artifactId }, eq(tasks.id, task.id), eq(tasks.status, 'working'));
  else
    blockRoomGoalTask(task.id, reason ?? 'No verified, source-linked room artifact was saved by this run.');
}

export function reconcileRoomGoalTasks(workspaceId: string, roomId: string): void {
  for (const task of tasksWhere(eq(tasks.roomId, roomId), inArray(tasks.status, OPEN_STATUSES)).all()) {
    // With a worker, the outcome depends on that run; without one, on the run that planned the
    // task.
    if (task.workerRunId) {
      reconcileRoomGoalTaskRun(task.workerRunId);
      continue;
    }
    const planner = requestAndRunOf(workspaceId, task.plannerRunId)?.run;
    // A planner still running, or one that completed, leaves the task open. It is blocked when the
    // planner is gone or ended in another way, since checkGoalWork requires a completed planner.
    if (!planner || (isFinalRunStatus(planner.status) && planner.status !== 'completed')) {
      blockRoomGoalTask(task.id, planner?.error || 'The planning run stopped before confirming this task.');
    }
  }
}

export function listRoomGoalTasks(workspaceId: string, programId: string): RoomGoalTaskView[] {
  const room = roomRow(workspaceId, programId);
  if (!room) return [];
  // Comes before the read, so that tasks whose run has ended are listed with their outcome.
  reconcileRoomGoalTasks(workspaceId, room.id);
  return recentGoalTasks(room.id).map(goalTaskView);
}
