/*
 * Reads and writes the rows behind a scan: the scan itself, its tasks, and the reduction that
 * follows them. Most lookups take the workspace as well as the ID, so an ID from another workspace
 * finds nothing. `tasksOfScan` and the writers take a bare ID, so their callers must have settled
 * whose it is. The writers do not look at the present status either: `isScanActive` and
 * `isReductionLive` are there to be asked first.
 */
import { and, desc, eq, sql } from 'drizzle-orm';
import {
  getDb,
  perConnection,
  rfpScanReductions,
  rfpScans,
  rfpScanTasks,
  timestamp,
} from '#main/db/index.ts';
import {
  isActiveRfpState,
  RFP_REDUCER_ORCHESTRATION,
  RfpScanProfileSchema,
  RfpScanReportSchema,
  RfpSourceReceiptSchema,
  type RfpScanProfile,
  type RfpScanReport,
  type RfpSourceReceipt,
} from '#shared/rfp/index.ts';

export type ScanRow = typeof rfpScans.$inferSelect;
export type TaskRow = typeof rfpScanTasks.$inferSelect;
export type ReductionRow = typeof rfpScanReductions.$inferSelect;

export const scanRow = (workspaceId: string, scanId: string): ScanRow | undefined =>
  getDb()
    .select()
    .from(rfpScans)
    .where(and(eq(rfpScans.id, scanId), eq(rfpScans.workspaceId, workspaceId)))
    .get();

/**
 * Throws if the stored profile does not fit the schema. `hasReducer` reads the stored column
 * directly and does no such check.
 */
export const scanProfile = (scan: ScanRow): RfpScanProfile => RfpScanProfileSchema.parse(scan.profile);

/**
 * Both conditions count: a finish time ends a scan whatever its lifecycle says, and a cancelled
 * lifecycle ends it before a finish time is written.
 */
export const isScanActive = (scan: ScanRow): boolean => !scan.finishedAt && isActiveRfpState(scan.lifecycle);

/** Its collectors only collect. In any other scan each of them assesses and publishes for itself. */
export const hasReducer = (scan: ScanRow): boolean =>
  scan.profile.orchestrationVersion === RFP_REDUCER_ORCHESTRATION;

/** It counts milliseconds, and is NaN for a scan without one. */
export const discoveryDeadline = (scan: ScanRow): number =>
  Date.parse(String(scan.report?.discoveryDeadlineAt));

/**
 * Null stands both for an unknown scan and for one that has no report stored.
 */
export function getRfpScanReport(workspaceId: string, scanId: string): RfpScanReport | null {
  const report = scanRow(workspaceId, scanId)?.report;
  return report ? RfpScanReportSchema.parse(report) : null;
}

/**
 * Ordering by rowid keeps the tasks in the order of their insertion, so a task's place in the list
 * does not shift as its status changes.
 */
export const tasksOfScan = (scanId: string): TaskRow[] =>
  getDb()
    .select()
    .from(rfpScanTasks)
    .where(eq(rfpScanTasks.scanId, scanId))
    .orderBy(sql`rowid`)
    .all();

export const taskRow = (workspaceId: string, taskId: string): TaskRow | undefined =>
  getDb()
    .select()
    .from(rfpScanTasks)
    .where(and(eq(rfpScanTasks.id, taskId), eq(rfpScanTasks.workspaceId, workspaceId)))
    .get();

/** Every run asks, at each change of its status. */
const ofRun = perConnection((db) => {
  // Placeholders leave the IDs open, so each query is prepared once and then run with the values
  // of whichever run asks.
  const isOfRun = ({ runId, workspaceId }: typeof rfpScanTasks | typeof rfpScanReductions) =>
    and(eq(runId, sql.placeholder('runId')), eq(workspaceId, sql.placeholder('workspaceId')));
  return {
    task: db.select().from(rfpScanTasks).where(isOfRun(rfpScanTasks)).prepare(),
    reduction: db.select().from(rfpScanReductions).where(isOfRun(rfpScanReductions)).prepare(),
  };
});

export const taskOfRun = (workspaceId: string, runId: string): TaskRow | undefined =>
  ofRun().task.get({ workspaceId, runId });

export const receiptsOf = (task: TaskRow): RfpSourceReceipt[] =>
  RfpSourceReceiptSchema.array().parse(task.sourceReceipts);

/**
 * `updatedAt` follows the spread, so a value passed in `fields` cannot replace it. Fields that are
 * left out keep what they had.
 */
export function writeTask(taskId: string, fields: Partial<TaskRow>): void {
  getDb()
    .update(rfpScanTasks)
    .set({ ...fields, updatedAt: timestamp() })
    .where(eq(rfpScanTasks.id, taskId))
    .run();
}

/**
 * The highest attempt comes first: of attempts 1 and 2 for one scan, this returns 2.
 */
const reductionWhere = (workspaceId: string, condition: ReturnType<typeof eq>): ReductionRow | undefined =>
  getDb()
    .select()
    .from(rfpScanReductions)
    .where(and(eq(rfpScanReductions.workspaceId, workspaceId), condition))
    .orderBy(desc(rfpScanReductions.attempt))
    .get();

export const reductionRow = (workspaceId: string, reductionId: string) =>
  reductionWhere(workspaceId, eq(rfpScanReductions.id, reductionId));

/** Returns the latest attempt. */
export const reductionOfScan = (workspaceId: string, scanId: string) =>
  reductionWhere(workspaceId, eq(rfpScanReductions.scanId, scanId));

export const reductionOfRun = (workspaceId: string, runId: string): ReductionRow | undefined =>
  ofRun().reduction.get({ workspaceId, runId });

/**
 * Whatever is not one of the three final statuses counts as live, and so would a status added
 * later.
 */
export const isReductionLive = ({ status }: ReductionRow): boolean =>
  status !== 'completed' && status !== 'failed' && status !== 'cancelled';

/** For whoever ends a reduction without holding its lease. */
export function endReduction(
  reductionId: string,
  end: { status: 'failed' | 'cancelled'; error?: string; stopReason?: string },
): void {
  // Taken once, so that `updatedAt` and `finishedAt` agree. Clearing the lease in the same write
  // leaves no owner on a reduction that has ended.
  const now = timestamp();
  getDb()
    .update(rfpScanReductions)
    .set({
      ...end,
      phase: 'settled',
      leaseOwner: null,
      leaseExpiresAt: null,
      updatedAt: now,
      finishedAt: now,
    })
    .where(eq(rfpScanReductions.id, reductionId))
    .run();
}
