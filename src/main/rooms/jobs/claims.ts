/** The road of one firing: its claim, its held run, its request in the room, its end. */
import { and, eq, sql } from 'drizzle-orm';
import { track } from '#main/analytics/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import type { JobAdmission, JobClaims, RunEnd } from '#main/engine/index.ts';
import {
  getDb,
  playbooks,
  programRoomRequests as requests,
  programRoomResponsibilities as jobs,
  programRoomResponsibilityRuns as claims,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { hashJson, refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { roomInputsOf, roomRequestStop, type RoomRunInputs } from '#shared/rooms/index.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { isProgramPaused } from '../definitions/charterRow.ts';
import { programRow } from '../definitions/programs.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { captureRoomExecutionSelection } from '../requests/executionSelection.ts';
import { requestOfRun } from '../requests/requestRows.ts';
import { sessionsOfRun } from '../reviews/sessionRows.ts';
import { nextRun } from './cadence.ts';
import { causeAgainstJob, freeJob, holdJob } from './jobHolds.ts';
import { blockJob } from './jobHooks.ts';
import {
  acceptedEntryOf,
  acceptedSetupOf,
  jobOfPlaybook,
  jobOfRun,
  writeJob,
  type JobRow,
  type ResponsibilityCheckpoint,
} from './jobRows.ts';

const log = createLogger('room-jobs');

/**
 * The same value marks the request row, the run's inputs and the task class for which the agent's
 * execution selection is captured.
 */
const KIND = 'finite_preparation';
/**
 * Recovery stores this as the claim's error, and a repeat of the same trigger key then gets it
 * back as the failure of that firing.
 */
const CUT_OFF = 'Tavrin was closed before this run could start.';

/** Why the job no longer stands on what it was activated from. */
function brokenBasis({
  workspaceId,
  programId,
  roomId,
  setupId,
  setupRevision,
  playbookId,
  planHash,
  physicalPlanHash,
}: JobRow) {
  // A lookup that throws counts as a broken basis like any other, so the caller can block the job
  // with a reason instead of passing on a raw error.
  try {
    if (resolveProgramRoom(workspaceId, programId)?.identity?.id !== roomId)
      return 'The room execution identity changed.';
  } catch {
    return 'The room is no longer available.';
  }
  // Both id and revision must match: a job activated from revision 1 no longer stands once
  // revision 2 of the same setup is the accepted one.
  const setup = acceptedSetupOf(workspaceId, programId);
  if (setup?.setupId !== setupId || setup.revision !== setupRevision)
    return 'The accepted setup revision is no longer current.';

  const stored = getDb()
    .select({ plan: playbooks.planData })
    .from(playbooks)
    .where(eq(playbooks.id, playbookId))
    .get();
  // A missing playbook row and a plan that fails the schema both give undefined here, and so end
  // in the same reason as a plan without approval.
  const plan = PhysicalPlanSchema.safeParse(stored?.plan).data;
  // Two hashes are compared: one ties the plan to what it was compiled from, the other covers the
  // whole parsed plan, so an edit made after activation is noticed even if the plan still says it
  // is approved.
  if (
    !plan?.approvedAt ||
    plan.outdated ||
    plan.compiledFromHash !== planHash ||
    hashJson(plan) !== physicalPlanHash
  ) {
    return 'This responsibility has no approved current execution plan.';
  }
  return undefined;
}

/**
 * Throws unless the job may fire now, and returns nothing when it may. The order matters: an
 * archived or paused room is turned away before the basis is looked at, so such a firing neither
 * blocks nor holds the job.
 */
function requireClaimable(job: JobRow): void {
  const { workspaceId, programId, status, blockedReason } = job;
  if (status !== 'active') throw refusal(blockedReason ?? `This responsibility is ${status}.`);
  // Neither changes the job: it goes on when the room does.
  if (programRow(workspaceId, programId)?.status === 'archived')
    throw refusal('This program is archived — unarchive it first.');
  if (isProgramPaused(workspaceId, programId))
    throw refusal('This room is paused. Resume it to run its jobs.');
  const broken = brokenBasis(job);
  // The block is recorded before the refusal is thrown, so the reason outlasts this firing. Later
  // firings then stop at the status check above and repeat that reason.
  if (broken) {
    blockJob(job, broken);
    throw refusal(broken);
  }
  // Unlike a broken basis, such a cause only holds the job: its status stays active, so the next
  // firing comes through to here and asks again.
  const cause = causeAgainstJob(job);
  if (cause) {
    holdJob(job, cause);
    throw refusal(cause.reason);
  }
  // Reached only when nothing stands against the job, which makes this the place where a hold left
  // by an earlier firing ends.
  freeJob(job.id);
}

/** It stands for the firings after it: piled up, they would all go on at once and spend the next month's budget. */
const claimWaitingForBudget = ({ id, roomId }: JobRow) =>
  getDb()
    .select({ claim: claims, run: { status: runs.status, error: runs.error, inputs: runs.inputs } })
    .from(runs)
    .innerJoin(claims, eq(claims.runId, runs.id))
    .where(and(eq(runs.roomId, roomId), eq(runs.status, 'paused'), eq(claims.responsibilityId, id)))
    .all()
    .find(({ run }) => roomRequestStop(run)?.cause === 'budget')?.claim;

/**
 * Turns a firing into a claim, or finds the claim that already covers it. A firing counts as
 * covered if the job has a claim with the same trigger key, or one whose run is paused for budget.
 * A refusal is thrown before anything is inserted, so a refused firing leaves no claim behind.
 */
const claimProgramRoomResponsibilityRun: JobClaims['claim'] = (firing) => {
  const { workspaceId, playbookId, triggerKey, triggerKind } = firing;
  const db = getDb();
  const job = jobOfPlaybook(workspaceId, playbookId);
  if (!job) throw refusal('Room responsibility binding not found.');
  requireClaimable(job);

  const admission = { responsibility: job, triggerKey, triggerKind };
  const earlier =
    db
      .select()
      .from(claims)
      .where(and(eq(claims.responsibilityId, job.id), eq(claims.triggerKey, triggerKey)))
      .get() ?? claimWaitingForBudget(job);
  if (earlier) {
    // Only a failed claim hands its error on. A repeat of a firing that is queued, running or
    // completed just gets the earlier run's id and no failure.
    const failure = earlier.status === 'failed' ? earlier.error : null;
    return {
      ...admission,
      runId: earlier.runId ?? earlier.id,
      requestId: earlier.id,
      existingRun: true,
      failure,
    };
  }
  // The run's id is chosen before the run exists and is stored with the claim. After a crash,
  // looking up that id tells whether the run was ever prepared.
  const [id, runId] = [generateId(), generateId()];
  const { id: responsibilityId, planRevision, kind } = job;
  db.insert(claims)
    .values({
      id,
      workspaceId,
      responsibilityId,
      triggerKey,
      triggerKind,
      planRevision,
      runId,
      status: 'claimed',
      claimedAt: timestamp(),
    })
    .run();
  // Counted for new claims only, since repeats have already returned above.
  track('program_room', 'program_room.responsibility_fired', { kind, trigger_kind: triggerKind });
  return { ...admission, runId, requestId: id, existingRun: false };
};

type Claimed = Pick<JobAdmission, 'runId' | 'requestId'>;

/** The request, the claim's step and the release of the held run are one write: no run starts outside its room. */
function ensureProgramRoomResponsibilityRequest({ runId, requestId: claimId }: Claimed): boolean {
  const run = readRun(runId);
  const job = run && jobOfRun(run.workspaceId, runId);
  if (!run || !job) throw new Error('Responsibility run is not prepared in this workspace.');
  const { workspaceId, programId, roomId } = job;
  // A second call finds the request and changes nothing. This must come before the admission
  // check, because the first call has already removed the pending mark and queued the run, and the
  // check would throw.
  if (requestOfRun(workspaceId, runId)) return false;
  // The pending mark is split off here, and the inputs written back below are built from the rest,
  // so releasing the run also clears the mark.
  const { roomAdmissionPending, ...kept } = roomInputsOf(run);
  if (!roomAdmissionPending || run.status !== 'paused')
    throw new Error('Responsibility admission is inconsistent.');

  // Captured before the transaction opens: if it throws, the run is still paused and the claim
  // still has its old status.
  const runtimeSnapshot = captureRoomExecutionSelection({
    workspaceId,
    programId,
    agentId: run.agentId,
    taskClass: KIND,
  });
  const [id, now] = [generateId(), timestamp()];
  const inputs = { ...kept, roomRequestId: id, roomRequestKind: KIND } satisfies RoomRunInputs;
  getDb().transaction((db) => {
    db.insert(requests)
      .values({
        id,
        roomId,
        workspaceId,
        clientRequestId: claimId,
        kind: KIND,
        objective: job.title,
        requesterKind: 'responsibility',
        requesterResponsibilityId: job.id,
        runId,
        acceptedAt: now,
      })
      .run();
    // Error and end time are cleared too, so a queued claim carries no trace of an earlier
    // failure.
    db.update(claims)
      .set({ status: 'queued', error: null, completedAt: null })
      .where(eq(claims.id, claimId))
      .run();
    db.update(runs)
      .set({ status: 'queued', queuedAt: now, runtimeSnapshot, inputs })
      .where(eq(runs.id, runId))
      .run();
  });
  return true;
}

/**
 * Finds the claim by its own id, not by the run's, because a firing can fail before there is a
 * run. It leaves the run alone; a caller that has prepared one must cancel it.
 */
function markProgramRoomResponsibilityClaimFailed({ requestId }: Claimed, cause: unknown): void {
  const error = cause instanceof Error ? cause.message : String(cause);
  getDb()
    .update(claims)
    .set({ status: 'failed', error, completedAt: timestamp() })
    .where(eq(claims.id, requestId))
    .run();
}

/** A run that went through no source leaves the earlier checkpoint. */
function recordProgramRoomResponsibilityProgress(job: JobRow, runId: string, completedAt: string): void {
  const review = sessionsOfRun(job.workspaceId, runId).find(
    ({ session }) => session.programId === job.programId,
  );
  const checkpointJson: ResponsibilityCheckpoint | undefined = review && {
    workSessionId: review.id,
    status: review.session.status,
    sourceKey: review.session.sourceKey,
    reviewed: review.session.coverage.reviewed,
    staged: review.session.coverage.needsUser,
    nextCursor: review.session.checkpoint.nextCursor,
    sourceExhausted: review.session.checkpoint.sourceExhausted,
    limitReached: review.session.checkpoint.limitReached,
    recordedAt: completedAt,
  };
  // The next time comes from the cadence in the accepted setup entry. It is null for a manual
  // cadence or one without a schedule, which clears the time stored on the job.
  const nextEligibleAt = nextRun(acceptedEntryOf(job).cadence);
  writeJob(job.id, { ...(checkpointJson && { checkpointJson }), lastCheckedAt: completedAt, nextEligibleAt });
}

export const jobClaims = {
  claimProgramRoomResponsibilityRun,
  ensureProgramRoomResponsibilityRequest,
  markProgramRoomResponsibilityClaimFailed,
  /** Closes the claim of a run that has ended and notes how far its work has come. Nothing happens for other runs. */
  settleProgramRoomResponsibilityRun(workspaceId: string, runId: string, end: RunEnd): void {
    const job = jobOfRun(workspaceId, runId);
    if (!job) return;
    getDb().transaction((db) => {
      db.update(claims).set(end).where(eq(claims.runId, runId)).run();
      recordProgramRoomResponsibilityProgress(job, runId, end.completedAt);
    });
  },
};

/** At the start: a firing that was cut off with its run prepared goes on, and one without a run has failed. */
export function recoverResponsibilityClaims(): void {
  // Only claims that never got their request are still in this status: writing the request moves
  // them to queued in the same transaction.
  const open = getDb()
    .select({ claim: claims, job: jobs })
    .from(claims)
    .innerJoin(jobs, eq(jobs.id, claims.responsibilityId))
    .where(sql`${claims.status} = 'claimed'`)
    .all();
  for (const { claim, job } of open) {
    const claimed = { runId: claim.runId ?? claim.id, requestId: claim.id };
    const isPrepared = readRun(claimed.runId) !== undefined;
    // Each claim has its own try, so one that cannot go on does not keep the rest from recovering.
    try {
      if (!isPrepared) throw new Error(CUT_OFF);
      // The room may have changed since the claim was made, so the conditions are checked again.
      // If the room is paused by now, the claim fails and its prepared run is cancelled.
      requireClaimable(job);
      ensureProgramRoomResponsibilityRequest(claimed);
      executionEngine.startRun(claimed.runId);
    } catch (err) {
      log.warn({ err, responsibilityId: job.id }, 'A firing that was cut off cannot go on');
      markProgramRoomResponsibilityClaimFailed(claimed, err);
      if (isPrepared) executionEngine.cancelRun(claimed.runId);
    }
  }
}
