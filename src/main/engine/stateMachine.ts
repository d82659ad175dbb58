import { and, eq, inArray, isNotNull, isNull, ne, not, sql } from 'drizzle-orm';
import { agentExecutionAttempts, getDb, runSteps, timestamp, workflowRuns } from '#main/db/index.ts';
import { nonFatal, persistFinalExplainProgress } from '#main/oversight/index.ts';
import {
  EXECUTING_RUN_STATUSES,
  isFinalRunStatus,
  VALID_TRANSITIONS,
  type RunStatus,
} from '#shared/schemas/runStatus.ts';
import { STEP_TEST_AGENT_ID } from '#shared/schemas/stepTest.ts';
import { runHosts } from './hosts.ts';

export type RunPatch = Partial<Omit<typeof workflowRuns.$inferInsert, 'id' | 'status'>>;

export const stateMachine = {
  /** Writes the status and the patch, or fails and writes nothing when the status may not follow the present one. */
  transition(runId: string, status: RunStatus, patch: RunPatch = {}): void {
    const current = runStatus(runId);
    if (!current) throw new Error(`Run ${runId} not found`);
    if (!VALID_TRANSITIONS[current].includes(status)) {
      throw new Error(`Invalid transition: ${current} → ${status}`);
    }
    const endTime = isFinalRunStatus(status) ? { endTime: timestamp() } : {};
    const reopened = isFinalRunStatus(current) ? { endTime: null } : {};
    const { workspaceId } = getDb()
      .update(workflowRuns)
      .set({ ...reopened, ...endTime, ...patch, status })
      .where(eq(workflowRuns.id, runId))
      .returning({ workspaceId: workflowRuns.workspaceId })
      .get();
    nonFatal(
      { warning: 'The host of a run could not take up its new status', fallback: undefined, runId },
      () => runHosts.changed({ id: runId, workspaceId }),
    );
    // Every end of a run passes here, once its steps have their last status.
    if (isFinalRunStatus(status)) {
      const warning = 'The progress of a run that has ended was not stored';
      nonFatal({ warning, fallback: undefined, runId }, () => persistFinalExplainProgress(runId));
    }
  },

  /**
   * Takes over from a process that has gone: whatever it executed is interrupted, and its leases are void, for
   * only one process runs at a time. Call it once, before any run starts.
   */
  recoverInterrupted(): void {
    const db = getDb();
    // The test of a draft's step can't be resumed. Authoring fails it.
    const isNoStepTest = ne(workflowRuns.agentId, STEP_TEST_AGENT_ID);
    db.transaction(() => {
      db.update(workflowRuns)
        .set({ status: 'interrupted' })
        .where(
          and(
            inArray(workflowRuns.status, [...EXECUTING_RUN_STATUSES]),
            not(isWaitingSerialRun),
            isNoStepTest,
          ),
        )
        .run();
      db.update(workflowRuns)
        .set({ leaseOwner: null, leaseExpiresAt: null })
        .where(isNotNull(workflowRuns.leaseOwner))
        .run();
      const interrupted = db
        .select({ id: workflowRuns.id })
        .from(workflowRuns)
        .where(eq(workflowRuns.status, 'interrupted'));
      db.update(runSteps)
        .set({ status: 'pending' })
        .where(and(eq(runSteps.status, 'running'), inArray(runSteps.runId, interrupted)))
        .run();
      db.update(agentExecutionAttempts)
        .set({ endedAt: timestamp(), transportOutcome: 'aborted' })
        .where(isNull(agentExecutionAttempts.endedAt))
        .run();
    });
  },
};

/** No process executes a serial plan while it waits for its answer, so nothing has interrupted it. */
const isWaitingSerialRun = sql`(${workflowRuns.status} = 'awaiting_input' AND
  coalesce(${workflowRuns.playbookSnapshot} ->> '$.planData.executionPolicy.executor', '') = 'serial')`;

export const runStatus = (runId: string): RunStatus | undefined =>
  getDb().select({ status: workflowRuns.status }).from(workflowRuns).where(eq(workflowRuns.id, runId)).get()
    ?.status;
