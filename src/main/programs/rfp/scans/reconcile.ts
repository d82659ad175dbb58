/** A scan's state is derived here alone, from its runs and its reduction. */
import { eq } from 'drizzle-orm';
import { getDb, rfpScanReductions, rfpScans, timestamp, workflowRuns } from '#main/db/index.ts';
import {
  isActiveRfpState,
  isTerminalRfpTask,
  RfpScanReportSchema,
  type RfpScanLifecycle,
  type RfpScanTaskStatus,
} from '#shared/rfp/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { RFP_SCAN_MAX_CALLS, RFP_SCAN_MAX_COST_MICROS, rfpScanBudgetUsed } from './budget.ts';
import {
  countDispositions,
  projectRfpScanResults,
  representativeRfpScanExamples,
  sourceBreakdown,
} from './results/projection.ts';
import { isReached, latestReceipts, summarizeRfpResults } from './results/summary.ts';
import {
  endReduction,
  isReductionLive,
  receiptsOf,
  reductionOfScan,
  scanRow,
  tasksOfScan,
  writeTask,
  type ReductionRow,
  type ScanRow,
  type TaskRow,
} from './scanRows.ts';
import { abandonPlannedCalls } from './sourceCalls.ts';

/**
 * Folds the engine's finer run states into those of a task. The default passes on the names that
 * both sides share.
 */
export function runTaskStatus(status: RunStatus): RfpScanTaskStatus {
  switch (status) {
    case 'completed_with_errors':
      return 'completed';
    case 'step_running':
      return 'running';
    case 'paused':
    case 'awaiting_approval':
    case 'awaiting_input':
    case 'awaiting_step_advance':
      return 'waiting';
    default:
      return status;
  }
}

/**
 * A run that cannot be found reads as failed rather than unknown, so a task whose run was deleted
 * still reaches an end.
 */
function stateOfRun(runId: string | null): { status: RfpScanTaskStatus; error: string | null } {
  const run = getDb()
    .select({ status: workflowRuns.status, error: workflowRuns.error })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId ?? ''))
    .get();
  return run
    ? { status: runTaskStatus(run.status), error: run.error }
    : { status: 'failed', error: 'The run of this search was deleted.' };
}

function followRun(task: TaskRow): void {
  // Without a run there is nothing to follow, and stateOfRun would call the task failed.
  if (!task.runId) return;
  const run = stateOfRun(task.runId);
  // The rest happens only on a change of status, so repeated reconciling does not rewrite the
  // task.
  if (run.status === task.status) return;
  // What the source said tells the owner more than that the run fell short.
  const receipts = latestReceipts(receiptsOf(task));
  // Once one source was reached, the receipts no longer explain a failure, and the run's own error
  // stands.
  const refusals = receipts.some(isReached) ? [] : receipts;
  // The latest refusal wins, but an exhausted budget is named only if no other reason was given.
  const { message: refusal } =
    refusals.findLast(({ reasonCode }) => reasonCode !== 'budget_exhausted') ?? refusals.at(-1) ?? {};
  // A refusal replaces an error and never creates one: if the run has no error, the task gets null
  // even when there are refusals.
  writeTask(task.id, { status: run.status, error: (run.error && refusal) ?? run.error });
  if (!isTerminalRfpTask(run)) return;
  const message = 'The search ended before the source had answered.';
  abandonPlannedCalls(task, { status: 'failed', reasonCode: 'interrupted', message });
}

function followReducerRun(reduction: ReductionRow): void {
  // A reserved reduction has no run yet, so looking one up would wrongly end it as failed. One
  // that is no longer live keeps its end.
  if (reduction.status === 'reserved' || !isReductionLive(reduction)) return;
  const { status, error } = stateOfRun(reduction.runId);
  if (status === 'cancelled') endReduction(reduction.id, { status, stopReason: 'cancelled_by_user' });
  else if (status === 'failed' || status === 'completed') {
    // The reducer settles its reduction before its run finishes, so a run that completed while the
    // reduction is still live left no result and counts as a failure.
    endReduction(reduction.id, {
      status: 'failed',
      error: error ?? 'The assessment ended without a result.',
    });
  } else if (status !== 'running' && reduction.status === 'running') {
    // Nothing executes the run, so the next execution need not wait for the lease to expire.
    getDb()
      .update(rfpScanReductions)
      .set({ status: 'interrupted', updatedAt: timestamp() })
      .where(eq(rfpScanReductions.id, reduction.id))
      .run();
  }
}

/**
 * Settled reductions decide first, then the reducer's phase, then the tasks. Without a reduction,
 * one completed task is enough for a completed scan, and a scan with no tasks at all is failed.
 */
function lifecycleOf(tasks: readonly TaskRow[], reduction: ReductionRow | undefined): RfpScanLifecycle {
  const states = new Set(tasks.map(({ status }) => status));
  if (reduction) {
    const { status, phase, runId } = reduction;
    if (status === 'completed' || status === 'failed' || status === 'cancelled') return status;
    // Past discovery the collectors no longer matter: the scan waits if the reducer's run waits
    // and is running otherwise, even before that run exists.
    if (phase !== 'discovering')
      return runId && stateOfRun(runId).status === 'waiting' ? 'waiting' : 'running';
  } else if (tasks.every(isTerminalRfpTask)) return states.has('completed') ? 'completed' : 'failed';
  if (states.has('running')) return 'running';
  if (states.has('waiting')) return 'waiting';
  // Some tasks done and others still queued means work is under way: completed plus queued gives
  // running, while queued alone gives queued.
  return states.has('completed') ? 'running' : 'queued';
}

/** Joins the caller's transaction. */
export function reconcileRfpScan(workspaceId: string, scanId: string): void {
  getDb().transaction((tx) => {
    const scan = scanRow(workspaceId, scanId);
    // A finish time is final, so later calls change neither the lifecycle nor the report.
    if (!scan || scan.finishedAt) return;
    // A scan that was just stopped has its last lifecycle, but not yet its last report.
    const isOpen = isActiveRfpState(scan.lifecycle);
    const before = reductionOfScan(workspaceId, scanId);
    // Tasks are followed until the reducer leaves discovery; after that their rows stay as they
    // were.
    if (isOpen && (!before || before.phase === 'discovering')) tasksOfScan(scanId).forEach(followRun);
    if (isOpen && before) followReducerRun(before);

    // Both are read again because following the runs may just have changed them.
    const tasks = tasksOfScan(scanId);
    const reduction = reductionOfScan(workspaceId, scanId);
    const lifecycle = isOpen ? lifecycleOf(tasks, reduction) : scan.lifecycle;
    // The finish time is set in the same write as the last lifecycle, which is what makes the
    // early return above hold.
    const state = { lifecycle, finishedAt: isActiveRfpState(lifecycle) ? null : timestamp() };
    // The new state is laid over the row read earlier, so that the report describes the scan as it
    // is about to be stored.
    const report = reportOf({ ...scan, ...state }, tasks, reduction);
    tx.update(rfpScans)
      .set({ ...state, report })
      .where(eq(rfpScans.id, scanId))
      .run();
  });
}

function reportOf(scan: ScanRow, tasks: readonly TaskRow[], reduction: ReductionRow | undefined) {
  const { id: scanId, workspaceId, createdAt, finishedAt, lifecycle } = scan;
  const counts = countDispositions(scanId);
  const withReceipts = tasks.map((task) => ({ ...task, sourceReceipts: receiptsOf(task) }));
  const summary = summarizeRfpResults(counts, withReceipts, finishedAt !== null);
  // What was collected and never assessed must not read as if nothing had been found.
  const wasCutShort = lifecycle === 'cancelled' || reduction?.status === 'failed';
  const found = counts.published_new + counts.published_updated;
  // Later spreads override earlier ones. A cancelled scan that published nothing therefore gets
  // the STOPPED headline, even where NOT_ASSESSED applied as well. The stored report is replaced
  // whole, so the discovery deadline has to be carried over from the previous one.
  return RfpScanReportSchema.parse({
    ...summary,
    ...(wasCutShort && { outcome: 'incomplete', accountingComplete: false }),
    ...(wasCutShort && found === 0 && summary.outcome !== 'unavailable' && { headline: NOT_ASSESSED }),
    ...(lifecycle === 'cancelled' && found === 0 && { headline: STOPPED }),
    scanId,
    createdAt,
    finishedAt,
    lifecycle,
    phase: reduction?.phase,
    discoveryDeadlineAt: scan.report?.discoveryDeadlineAt,
    tasks,
    counts,
    sourceBreakdown: sourceBreakdown(scanId),
    reducer: reduction,
    examples: finishedAt ? representativeRfpScanExamples(projectRfpScanResults(scanId).rows) : [],
    budget: {
      ...rfpScanBudgetUsed(workspaceId, scanId),
      maxCostMicros: RFP_SCAN_MAX_COST_MICROS,
      maxCalls: RFP_SCAN_MAX_CALLS,
    },
  });
}

const STOPPED = 'Search stopped — results are incomplete';
const NOT_ASSESSED = 'What the search found could not be assessed — search again';
