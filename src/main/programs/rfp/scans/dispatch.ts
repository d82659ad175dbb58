/** Starts the runs of a scan. It may be woken any number of times: the rows decide what is left to do. */
import { executionEngine } from '#main/contracts/engine.ts';
import { prepareRun, readRun, type RunPreparationRequest } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isTerminalRfpTask } from '#shared/rfp/index.ts';
import { rfpSourceMeta } from '#shared/rfpSources.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { sourceWithoutKey } from '../sources/readiness.ts';
import { freezeRfpScanDiscovery } from './barrier.ts';
import { reconcileRfpScan } from './reconcile.ts';
import {
  discoveryDeadline,
  endReduction,
  hasReducer,
  isScanActive,
  reductionOfRun,
  reductionOfScan,
  scanProfile,
  scanRow,
  taskOfRun,
  taskRow,
  tasksOfScan,
  writeTask,
  type ScanRow,
  type TaskRow,
} from './scanRows.ts';
import { appendSourceReceipt } from './sourceCalls.ts';

const log = createLogger('rfp-scans');

const deadlineTimers = new Map<string, NodeJS.Timeout>();
const wakeUps = new Map<string, NodeJS.Immediate>();
const keyOf = (workspaceId: string, scanId: string) => `${workspaceId}:${scanId}`;

/** In a turn of its own, so never inside the change of a run's status. */
export function wakeRfpScan(workspaceId: string, scanId: string): void {
  const key = keyOf(workspaceId, scanId);
  if (wakeUps.has(key)) return;
  const dispatch = () => {
    wakeUps.delete(key);
    dispatchRfpScan(workspaceId, scanId).catch((err: unknown) =>
      log.warn({ err, scanId }, 'RFP dispatch wakeup failed'),
    );
  };
  wakeUps.set(key, setImmediate(dispatch));
}

/** The timer only wakes the barrier, which goes by the saved deadline. */
function scheduleRfpDiscoveryDeadline(workspaceId: string, scanId: string, deadline: number): void {
  const key = keyOf(workspaceId, scanId);
  if (Number.isNaN(deadline) || deadlineTimers.has(key)) return;
  const wake = () => {
    deadlineTimers.delete(key);
    // A whole dispatch: a timer may fire a moment early, and must then be armed again.
    dispatchRfpScan(workspaceId, scanId).catch((err: unknown) =>
      log.warn({ err, scanId }, 'RFP scan deadline reducer wakeup failed'),
    );
  };
  deadlineTimers.set(key, setTimeout(wake, Math.max(deadline - Date.now(), 0)).unref());
}

export function clearRfpDiscoveryDeadline(workspaceId: string, scanId: string): void {
  clearTimeout(deadlineTimers.get(keyOf(workspaceId, scanId)));
  deadlineTimers.delete(keyOf(workspaceId, scanId));
}

export function stopDispatching(): void {
  deadlineTimers.forEach((timer) => clearTimeout(timer));
  wakeUps.forEach((wakeUp) => clearImmediate(wakeUp));
  deadlineTimers.clear();
  wakeUps.clear();
}

export async function dispatchRfpScan(workspaceId: string, scanId: string): Promise<void> {
  const scan = scanRow(workspaceId, scanId);
  if (!scan || !isScanActive(scan)) return;
  const isDiscovering = reductionOfScan(workspaceId, scanId)?.phase === 'discovering';
  if (isDiscovering) scheduleRfpDiscoveryDeadline(workspaceId, scanId, discoveryDeadline(scan));
  const reserved = tasksOfScan(scanId).filter(({ status }) => status === 'reserved');
  await Promise.all(reserved.map((task) => startCollector(scan, task)));
  await dispatchReducerIfReady(scan);
}

/** All runs of a scan carry its trigger. */
function requestFor(scan: ScanRow): Omit<RunPreparationRequest, 'playbookId'> {
  const { products, scheduledBy } = scanProfile(scan);
  return {
    workspaceId: scan.workspaceId,
    force: true,
    ownInputs: { rfpScanId: scan.id, rfpScanGroupId: scan.id, products },
    ...(scheduledBy
      ? {
          mode: 'unattended',
          approvalPolicy: 'unattended',
          triggerKind: 'schedule',
          triggeredBy: scheduledBy,
        }
      : { mode: 'interactive', triggerKind: 'manual' }),
  };
}

async function startCollector(scan: ScanRow, task: TaskRow): Promise<void> {
  const { id, workspaceId, playbookId, reservedRunId: runId } = task;
  if (!playbookId) return;
  const keyless = sourceWithoutKey(workspaceId, task.expectedSources);
  if (keyless) {
    // An agent would only be told so, again and again, at the owner's cost.
    const message = `Add your ${rfpSourceMeta(keyless).label} API key in Settings > Credentials.`;
    const refusal = { workUnitId: 'key', attempt: 1, status: 'blocked', reasonCode: 'missing_key' } as const;
    for (const sourceId of task.expectedSources)
      appendSourceReceipt(id, workspaceId, { ...refusal, sourceId, message });
    writeTask(id, { status: 'completed', error: message });
    return;
  }
  writeTask(id, { status: 'preparing' });
  try {
    await prepareRun({ ...requestFor(scan), playbookId, runId, rfpScanTaskId: id });
    executionEngine.startRun(runId);
  } catch (err) {
    log.warn({ err, scanId: scan.id, taskId: id }, 'A collector of an RFP scan could not start');
    // It may have been stopped or cut off meanwhile.
    if (taskRow(workspaceId, id)?.status !== 'preparing') return;
    writeTask(id, { status: 'failed', error: err instanceof Error ? err.message : String(err) });
  }
}

/** Joins the transaction that creates the run. */
export function commitRfpScanRun(
  run: Record<'workspaceId' | 'taskId' | 'playbookId' | 'runId', string>,
): void {
  const { workspaceId, taskId, playbookId, runId } = run;
  const task = taskRow(workspaceId, taskId);
  const scan = task && scanRow(workspaceId, task.scanId);
  const isAvailable =
    scan &&
    isScanActive(scan) &&
    task.status === 'preparing' &&
    task.playbookId === playbookId &&
    task.reservedRunId === runId &&
    task.runId === null;
  if (!isAvailable) throw new Error('RFP task reservation is no longer available');
  writeTask(taskId, { runId, status: 'queued', error: null });
}

export function cancelRuns(runIds: readonly string[]): void {
  for (const runId of runIds) {
    const run = readRun(runId);
    if (run && !isFinalRunStatus(run.status)) executionEngine.cancelRun(runId);
  }
}

async function dispatchReducerIfReady(scan: ScanRow): Promise<void> {
  const { id: scanId, workspaceId } = scan;
  reconcileRfpScan(workspaceId, scanId);
  const { ready } = freezeRfpScanDiscovery(workspaceId, scanId);
  const reduction = reductionOfScan(workspaceId, scanId);
  if (!ready || !reduction) return;
  clearRfpDiscoveryDeadline(workspaceId, scanId);
  const tasks = tasksOfScan(scanId);
  // Those that the deadline has cut off, and those that a restart has left for the owner to resume in vain.
  cancelRuns(tasks.flatMap(({ runId }) => runId ?? []));

  // A playbook that has hosted a collector is known to have an agent.
  const playbookId = (tasks.find(({ runId }) => runId) ?? tasks.find((task) => task.playbookId))?.playbookId;
  const { id: rfpScanReductionId, reservedRunId: runId } = reduction;
  const fail = (error: string) => endReduction(reduction.id, { status: 'failed', error });
  if (playbookId) {
    try {
      const taskTitle = 'Reduce and assess RFP search results';
      await prepareRun({ ...requestFor(scan), playbookId, runId, rfpScanReductionId, taskTitle });
      executionEngine.startRun(runId);
    } catch (err) {
      if (reductionOfScan(workspaceId, scanId)?.status === 'reserved') {
        // Nothing would wake the scan again, and no other can start while it is active.
        log.warn({ err, scanId }, 'RFP reducer preparation failed');
        fail(err instanceof Error ? err.message : String(err));
      } else log.warn({ err, scanId, runId }, 'RFP reducer start failed after admission');
    }
  } else fail('No installed scout playbook can host the reducer trace.');
  reconcileRfpScan(workspaceId, scanId);
}

/** The engine calls it whenever a run changes its status. */
export function reconcileRfpScanForRun(workspaceId: string, runId: string): void {
  const { scanId } = taskOfRun(workspaceId, runId) ?? reductionOfRun(workspaceId, runId) ?? {};
  if (!scanId) return;
  reconcileRfpScan(workspaceId, scanId);
  const scan = scanRow(workspaceId, scanId);
  const task = taskOfRun(workspaceId, runId);
  if (scan && hasReducer(scan) && task && isTerminalRfpTask(task)) wakeRfpScan(workspaceId, scanId);
}
