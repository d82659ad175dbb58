/*
 * Turns the rows of a run, its steps and its repairs into one progress object. A run under way is
 * computed anew on each request; persistFinalExplainProgress stores the result on the run's row,
 * and later reads return that copy while its status equals the run's. The final status must
 * therefore be written before the picture is persisted, or the copy will not match and goes
 * unused.
 */
import { asc, eq, isNull, sql } from 'drizzle-orm';
import { getDb, repairEvents, runSteps, workflowRuns } from '#main/db/index.ts';
import {
  ExplainProgressSchema,
  type ExplainedRepair,
  type ExplainedStep,
  type ExplainProgress,
} from '#shared/schemas/explainProgress.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import { isFinalRunStatus, type RunStatus } from '#shared/schemas/runStatus.ts';
import { readObservedPlan } from './observedPlan.ts';

type Repair = Pick<
  typeof repairEvents.$inferSelect,
  'eventId' | 'failureClass' | 'mode' | 'strategy' | 'outcome'
>;

const isTerminal = (status: RunStatus): boolean => isFinalRunStatus(status) || status === 'interrupted';

/** How far a run has got; for one that has ended, as it stood then. Null when there is no such run. */
export function projectExplainProgress({ runId }: { runId: string }): ExplainProgress | null {
  const run = getDb()
    .select({ status: workflowRuns.status, stored: workflowRuns.wesExplainProgressJson })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  if (!run) return null;
  // A missing record, or one that the schema no longer accepts, yields undefined here and leads to
  // the live projection.
  const stored = isTerminal(run.status) ? ExplainProgressSchema.safeParse(run.stored).data : undefined;
  // A record of another status stems from an earlier end, after which the run was started again.
  return stored?.runStatus === run.status ? stored : projectLive(runId);
}

/** For a run that has just ended, in place of what an earlier end has left. */
export function persistFinalExplainProgress(runId: string): void {
  // Goes straight to the live rows. A run that failed, was started again and failed once more
  // would otherwise get its first picture back, since the status is the same.
  const wesExplainProgressJson = projectLive(runId);
  if (!wesExplainProgressJson) return;
  getDb().update(workflowRuns).set({ wesExplainProgressJson }).where(eq(workflowRuns.id, runId)).run();
}

/** The window asks every few seconds, so neither outputs nor event logs are read. */
function projectLive(runId: string): ExplainProgress | null {
  const db = getDb();
  const { status, startTime, endTime, playbookSnapshot } = workflowRuns;
  // Takes only the plan out of the snapshot, as JSON text, and leaves the rest of it in the
  // database. The value is null where there is no plan.
  const run = db
    .select({ status, startTime, endTime, plan: sql<string | null>`${playbookSnapshot} -> '$.planData'` })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  if (!run) return null;
  const planSteps = readObservedPlan(JSON.parse(run.plan ?? 'null')).steps;
  // Read once for the run and shared out among the steps below, each chain keeping this order.
  const repairs = db
    .select()
    .from(repairEvents)
    .where(eq(repairEvents.runId, runId))
    .orderBy(asc(repairEvents.attemptNumber), asc(repairEvents.startedAt))
    .all();

  // The ordinal is the place in the list, counted from 0, and not a fixed number of the step: one
  // that starts ahead of others moves up.
  const steps = listSteps(runId).map((row, ordinal): ExplainedStep => {
    // Steps are matched to the plan by planStepId, or by their own id without one. An unmatched
    // step shows its stored name and no tool.
    const planned = planSteps.find(({ id }) => id === (row.planStepId ?? row.id));
    // The start of the step serves as the time of the request, and the start of the run where the
    // step has none.
    const requestedAt = row.startTime ?? run.startTime;
    return {
      stepId: row.id,
      ordinal,
      goal: planned?.goal ?? row.name,
      ...(planned?.toolName && { toolName: planned.toolName }),
      status: mapStepStatus(row.status),
      repairChain: repairs.filter(({ stepId }) => stepId === row.id).map(explainRepair),
      ...(row.status === 'awaiting_approval' && { awaitingApproval: { reason: 'pending', requestedAt } }),
    };
  });
  // Throws if the result does not fit the schema, unlike the lenient reading of a stored copy. The
  // repair totals also count repairs whose step is not in the list, so they can exceed the sum of
  // the chains.
  return ExplainProgressSchema.parse({
    wesVersion: WES_VERSION,
    runId,
    runStatus: run.status,
    steps,
    totalRepairs: repairs.length,
    successfulRepairs: repairs.filter(({ outcome }) => outcome === 'fixed').length,
    outstandingApprovals: steps.filter(({ awaitingApproval }) => awaitingApproval).length,
    startedAt: run.startTime,
    ...(run.endTime && { endedAt: run.endTime }),
  });
}

/** As they were started; the others last, as the plan has laid them down. */
function listSteps(runId: string) {
  // SQLite sorts nulls first in ascending order, so the null test has to lead to put unstarted
  // steps last. Among those, rowid gives the order of insertion.
  const { id, planStepId, name, status, startTime } = runSteps;
  return getDb()
    .select({ id, planStepId, name, status, startTime })
    .from(runSteps)
    .where(eq(runSteps.runId, runId))
    .orderBy(isNull(startTime), asc(startTime), sql`rowid`)
    .all();
}

function mapStepStatus(stored: string): ExplainedStep['status'] {
  switch (stored) {
    case 'completed':
    case 'failed':
    case 'skipped':
    case 'repaired':
      return stored;
    case 'running':
    case 'step_running':
      return 'running';
    case 'awaiting_approval':
    case 'awaiting_input':
    case 'awaiting_step_advance':
      return 'awaiting_approval';
    // A status not named above reads as not yet begun instead of failing the whole projection.
    default:
      return 'pending';
  }
}

function explainRepair(repair: Repair): ExplainedRepair {
  const { eventId, failureClass, mode, strategy, outcome } = repair;
  return {
    eventId,
    failureClass,
    mode,
    strategy,
    ...(outcome && { outcome }),
    summary: summarizeRepair(repair),
  };
}

/**
 * A repair without an outcome passes every test and ends as pending: an automatic retry reads
 * "retry (auto) — pending", and once fixed "Auto-recovered via retry".
 */
function summarizeRepair({ outcome, mode, strategy }: Repair): string {
  if (outcome === 'fixed' && mode === 'auto') return `Auto-recovered via ${strategy}`;
  if (outcome === 'fixed' && mode === 'assisted') return `User-assisted ${strategy} succeeded`;
  if (outcome === 'fixed' && mode === 'replan') return `Re-planned (${strategy}) and succeeded`;
  if (outcome === 'still_failing') return `Tried ${strategy} (${mode}); still failing`;
  if (outcome === 'escalated') return `Escalated to user via ${strategy}`;
  if (outcome === 'aborted') return `User skipped ${strategy}`;
  return `${strategy} (${mode}) — pending`;
}
