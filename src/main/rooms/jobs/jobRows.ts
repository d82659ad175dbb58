/*
 * Holds the shared reads and writes of job rows, so that callers scope them by workspace and room
 * in one way. A claim row links a run to its job, and lookups that start from a run go through
 * that link. Lookups give undefined or leave the entry out when nothing matches, while requireJob
 * throws. The accepted setup is read from its own table, and the outcome of a run is settled from
 * claim and run without touching the database.
 */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  getDb,
  programRoomResponsibilities as jobs,
  programRoomResponsibilityRuns as claims,
  programRoomSetups as setups,
  timestamp,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  programRoomOperationalPlanSchema,
  type ProgramRoomOperationalPlan,
  type ProgramRoomResponsibility,
} from '#shared/rooms/index.ts';

export type JobRow = typeof jobs.$inferSelect;

/** How far the job's last review of its source has come. */
export const responsibilityCheckpointSchema = z.object({
  workSessionId: z.string(),
  status: z.string(),
  sourceKey: z.string(),
  reviewed: z.number(),
  staged: z.number(),
  nextCursor: z.string().nullable(),
  sourceExhausted: z.boolean(),
  limitReached: z.boolean(),
  recordedAt: z.string(),
});
export type ResponsibilityCheckpoint = z.infer<typeof responsibilityCheckpointSchema>;

export const JOB_NOT_IN_ROOM = 'This job is not in this room.';
export const RESPONSIBILITY_NOT_FOUND = 'Responsibility not found in this room.';

/**
 * Just the condition, for use in a where clause. Both ids are needed, so a job id from another
 * room or workspace finds nothing.
 */
export const jobsOfProgram = (workspaceId: string, programId: string) =>
  and(eq(jobs.workspaceId, workspaceId), eq(jobs.programId, programId));

/** In the order in which they were written. */
export const listJobRows = (workspaceId: string, programId: string): JobRow[] =>
  getDb()
    .select()
    .from(jobs)
    .where(jobsOfProgram(workspaceId, programId))
    .orderBy(sql`rowid`)
    .all();

/**
 * A job of another room and one that does not exist give the same NOT_FOUND error; the caller may
 * choose its text.
 */
export function requireJob(
  workspaceId: string,
  programId: string,
  id: string,
  missing = JOB_NOT_IN_ROOM,
): JobRow {
  const job = getDb()
    .select()
    .from(jobs)
    .where(and(jobsOfProgram(workspaceId, programId), eq(jobs.id, id)))
    .get();
  if (!job) throw new ServiceError('NOT_FOUND', missing);
  return job;
}

export const jobOfPlaybook = (workspaceId: string, playbookId: string): JobRow | undefined =>
  getDb()
    .select()
    .from(jobs)
    .where(and(eq(jobs.playbookId, playbookId), eq(jobs.workspaceId, workspaceId)))
    .get();

/**
 * The time of change is set after the spread, so an updatedAt passed in is overridden. An id that
 * matches no row changes nothing and raises no error.
 */
export const writeJob = (id: string, change: Partial<JobRow>): void =>
  void getDb()
    .update(jobs)
    .set({ ...change, updatedAt: timestamp() })
    .where(eq(jobs.id, id))
    .run();

/** The entry of the plan that the job was built from, with a cadence that can be carried out. */
export const acceptedEntryOf = ({ planJson }: Pick<JobRow, 'planJson'>) =>
  planJson as ProgramRoomResponsibility;

/** The job that a run carries out. */
export const jobOfRun = (workspaceId: string, runId: string): JobRow | undefined =>
  getDb()
    .select({ job: jobs })
    .from(claims)
    .innerJoin(jobs, eq(jobs.id, claims.responsibilityId))
    .where(and(eq(claims.runId, runId), eq(claims.workspaceId, workspaceId)))
    .get()?.job;

export const responsibilityForRun = (workspaceId: string, runId: string): string | undefined =>
  jobOfRun(workspaceId, runId)?.id;

/**
 * By run id.
 *
 * @public
 */
export function jobsForRuns(
  workspaceId: string,
  runIds: readonly (string | null | undefined)[],
): Map<string, { jobId: string; title: string }> {
  // Null, undefined and empty ids are dropped and repeats merged: [r1, null, r1] becomes [r1].
  const ids = [...new Set(runIds.flatMap((id) => id || []))];
  if (ids.length === 0) return new Map();
  // The sql wrapper only narrows the type of a column that may be null; the match against real ids
  // already rules null out. A run without a claim is simply absent from the map.
  const found = getDb()
    .select({ runId: sql<string>`${claims.runId}`, jobId: jobs.id, title: jobs.title })
    .from(claims)
    .innerJoin(jobs, eq(jobs.id, claims.responsibilityId))
    .where(and(inArray(claims.runId, ids), eq(claims.workspaceId, workspaceId)))
    .all();
  return new Map(found.map(({ runId, ...job }) => [runId, job]));
}

export interface AcceptedSetup {
  workspaceId: string;
  programId: string;
  setupId: string;
  revision: number;
  plan: ProgramRoomOperationalPlan;
}

/** Undefined for a room that was made without a setup. */
export function acceptedSetupOf(workspaceId: string, programId: string): AcceptedSetup | undefined {
  const row = getDb()
    .select({ setupId: setups.id, revision: setups.currentRevision, plan: setups.acceptedPlanJson })
    .from(setups)
    .where(
      and(
        eq(setups.workspaceId, workspaceId),
        eq(setups.activatedProgramId, programId),
        eq(setups.status, 'activated'),
      ),
    )
    .get();
  // A missing row and a stored plan that no longer fits the schema both give undefined here
  // instead of throwing, so callers see either as a room without a setup.
  const plan = programRoomOperationalPlanSchema.safeParse(row?.plan).data;
  // The parsed plan comes last in the spread and replaces the raw one from the row.
  return row && plan && { ...row, workspaceId, programId, plan };
}

interface Outcome {
  status: string;
  error: string | null;
}

/** The run knows best, for one that is cancelled never tells its claim; unless it was cancelled for the claim's failure. */
export function outcomeOf(claim: Outcome, run: Outcome | null): Outcome {
  // A claim still marked running with a cancelled run gives "cancelled", from the run. A failed
  // claim with a cancelled run gives "failed", as the cancelling was only its consequence. Without
  // a run, the claim is all there is.
  const { status, error } = !run || (claim.status === 'failed' && run.status === 'cancelled') ? claim : run;
  // Status and error may come from different rows: a failed run that recorded no error is shown
  // with the claim's.
  return { status, error: error ?? claim.error };
}
