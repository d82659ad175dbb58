/** A collector's books: the calls that it plans, and the receipts of what its source did. */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, rfpScanSourceCalls as calls, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { isActiveRfpState, type RfpSourceReceipt } from '#shared/rfp/index.ts';
import {
  discoveryDeadline,
  hasReducer,
  isScanActive,
  receiptsOf,
  reductionOfScan,
  scanRow,
  taskRow,
  writeTask,
  type TaskRow,
} from './scanRows.ts';

export type SourceCall = typeof calls.$inferSelect;

/** The task as it stands now. Fails unless it may still add to its scan: ask again after every wait. */
export function assertActive(taskId: string, workspaceId: string): TaskRow {
  const task = taskRow(workspaceId, taskId);
  const scan = task && scanRow(workspaceId, task.scanId);
  if (!task || !scan || !isScanActive(scan) || !isActiveRfpState(task.status)) {
    throw new Error('RFP discovery task is no longer active');
  }
  if (!hasReducer(scan)) return task;
  const isOpen =
    reductionOfScan(workspaceId, scan.id)?.phase === 'discovering' && discoveryDeadline(scan) > Date.now();
  if (!isOpen) throw new Error('RFP discovery is closed; late source results were not retained');
  return task;
}

/** Nothing happens when the task has a receipt of that source, unit and attempt. */
export function appendSourceReceipt(
  taskId: string,
  workspaceId: string,
  receipt: Omit<RfpSourceReceipt, 'recordedAt'> & { recordedAt?: string },
): void {
  const task = taskRow(workspaceId, taskId);
  if (!task) return;
  const isKnown = receiptsOf(task).some(
    ({ sourceId, workUnitId, attempt }) =>
      sourceId === receipt.sourceId && workUnitId === receipt.workUnitId && attempt === receipt.attempt,
  );
  if (isKnown) return;
  writeTask(taskId, { sourceReceipts: [...task.sourceReceipts, { recordedAt: timestamp(), ...receipt }] });
}

export const sourceCallsOf = (taskId: string): SourceCall[] =>
  getDb().select().from(calls).where(eq(calls.taskId, taskId)).all();

export const latestSourceCall = (taskId: string, toolName: string, workUnitKey: string) =>
  getDb()
    .select()
    .from(calls)
    .where(and(eq(calls.taskId, taskId), eq(calls.toolName, toolName), eq(calls.workUnitKey, workUnitKey)))
    .orderBy(desc(calls.attempt))
    .get();

/** The unit's next attempt. Undefined while the unit is in flight, and once it is done. */
export function planSourceCall(
  task: TaskRow,
  unit: Pick<SourceCall, 'toolName' | 'workUnitKey' | 'sources' | 'resultMeta'>,
): SourceCall | undefined {
  const latest = latestSourceCall(task.id, unit.toolName, unit.workUnitKey);
  if (latest?.status === 'planned' || latest?.status === 'succeeded') return undefined;
  const { workspaceId, scanId, runId } = task;
  return getDb()
    .insert(calls)
    .values({
      ...unit,
      id: generateId(),
      workspaceId,
      scanId,
      taskId: task.id,
      runId,
      attempt: (latest?.attempt ?? 0) + 1,
      status: 'planned',
      createdAt: timestamp(),
    })
    .returning()
    .get();
}

/** False when the call had ended before. */
export const finishSourceCall = (
  callId: string,
  status: 'succeeded' | 'partial' | 'failed',
  errorCode: string | null = null,
): boolean =>
  getDb()
    .update(calls)
    .set({ status, errorCode, finishedAt: timestamp() })
    .where(and(eq(calls.id, callId), eq(calls.status, 'planned')))
    .run().changes === 1;

/** Fails what the task has in flight, and leaves a receipt for each call. */
export function abandonPlannedCalls(
  task: TaskRow,
  why: { status: 'failed' | 'cancelled'; reasonCode: string; message: string },
): void {
  for (const { id, sources, workUnitKey: workUnitId, attempt } of sourceCallsOf(task.id)) {
    if (!finishSourceCall(id, 'failed', why.reasonCode)) continue;
    for (const sourceId of sources) {
      appendSourceReceipt(task.id, task.workspaceId, { ...why, sourceId, workUnitId, attempt });
    }
  }
}

/** At the start of the application: the outcome of what was in flight is lost. */
export function recoverRfpDiscoveryCalls(workspaceId: string): void {
  const lost = getDb()
    .selectDistinct({ taskId: calls.taskId })
    .from(calls)
    .where(and(eq(calls.workspaceId, workspaceId), eq(calls.status, 'planned')))
    .all();
  for (const { taskId } of lost) {
    const task = taskRow(workspaceId, taskId);
    const message = 'Tavrin was closed before the source had answered.';
    if (task) abandonPlannedCalls(task, { status: 'failed', reasonCode: 'interrupted', message });
  }
}
