import { and, count, eq } from 'drizzle-orm';
import { getDb, rfpScanObservations, rfpScanReductions as reductions, timestamp } from '#main/db/index.ts';
import { isTerminalRfpTask } from '#shared/rfp/index.ts';
import { reconcileRfpScan } from './reconcile.ts';
import {
  discoveryDeadline,
  hasReducer,
  isScanActive,
  reductionOfScan,
  scanRow,
  tasksOfScan,
  writeTask,
  type TaskRow,
} from './scanRows.ts';
import { abandonPlannedCalls, appendSourceReceipt } from './sourceCalls.ts';

const DEADLINE_EXCEEDED = 'discovery_deadline_exceeded';
const OUT_OF_TIME = 'This source did not finish in time. What it had found is still assessed.';

interface Barrier {
  /** The reducer may be started. */
  ready: boolean;
  /** This very call closed discovery. */
  closed: boolean;
  timedOut: boolean;
  /** The collectors that were cut off; the caller cancels them. */
  runIds: string[];
}

const NOT_READY: Barrier = { ready: false, closed: false, timedOut: false, runIds: [] };

/** Closes discovery when every collector has ended or the deadline has passed. */
export function freezeRfpScanDiscovery(workspaceId: string, scanId: string, now = Date.now()): Barrier {
  return getDb().transaction((tx) => {
    const scan = scanRow(workspaceId, scanId);
    const reduction = reductionOfScan(workspaceId, scanId);
    if (!scan || !hasReducer(scan) || !isScanActive(scan) || reduction?.status !== 'reserved')
      return NOT_READY;
    if (reduction.phase !== 'discovering') return { ...NOT_READY, ready: true };

    const tasks = tasksOfScan(scanId);
    const unfinished = tasks.filter((task) => !isTerminalRfpTask(task));
    const timedOut = tasks.length === 0 || unfinished.length > 0;
    const hasExpired = discoveryDeadline(scan) <= now;
    if (timedOut && !hasExpired) return NOT_READY;

    const observed = tx
      .select({ n: count() })
      .from(rfpScanObservations)
      .where(eq(rfpScanObservations.scanId, scanId))
      .get();
    const { changes } = tx
      .update(reductions)
      .set({
        phase: 'selecting',
        stopReason: timedOut ? DEADLINE_EXCEEDED : 'all_collectors_terminal',
        inputRevision: observed?.n ?? 0,
        updatedAt: timestamp(now),
      })
      .where(
        and(
          eq(reductions.id, reduction.id),
          eq(reductions.status, 'reserved'),
          eq(reductions.phase, 'discovering'),
        ),
      )
      .run();
    if (changes === 0) return NOT_READY;
    unfinished.forEach(cutOff);
    reconcileRfpScan(workspaceId, scanId);
    return { ready: true, closed: true, timedOut, runIds: unfinished.flatMap(({ runId }) => runId ?? []) };
  });
}

function cutOff(task: TaskRow): void {
  const message = 'The source had not answered when the time was up.';
  abandonPlannedCalls(task, { status: 'failed', reasonCode: DEADLINE_EXCEEDED, message });
  for (const sourceId of task.expectedSources) {
    appendSourceReceipt(task.id, task.workspaceId, {
      sourceId,
      workUnitId: `deadline:${task.scanId}`,
      attempt: 1,
      status: 'limited',
      reasonCode: DEADLINE_EXCEEDED,
      message: 'Discovery stopped at the saved scan deadline; retained observations will still be assessed.',
    });
  }
  writeTask(task.id, { status: 'interrupted', error: OUT_OF_TIME });
}
