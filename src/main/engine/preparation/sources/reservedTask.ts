import { and, eq } from 'drizzle-orm';
import { getDb, rfpScans, rfpScanTasks } from '#main/db/index.ts';
import type { RunPreparationRequest } from '../request.ts';

export type CollectorTask = typeof rfpScanTasks.$inferSelect;

const LIVE = new Set<(typeof rfpScans.$inferSelect)['lifecycle']>(['queued', 'running', 'waiting']);

/** Scans of this kind have one run that assesses and publishes what all the others collect. */
const REDUCER_ORCHESTRATION = 'parallel-discovery-reducer-v1';

const scanOf = ({ workspaceId, scanId }: Pick<CollectorTask, 'workspaceId' | 'scanId'>) =>
  getDb()
    .select()
    .from(rfpScans)
    .where(and(eq(rfpScans.id, scanId), eq(rfpScans.workspaceId, workspaceId)))
    .get();

/** The task that the run was set aside for, as long as its scan still waits for it. */
export function reservedTask(request: RunPreparationRequest): CollectorTask | null {
  const { rfpScanTaskId, runId, workspaceId, playbookId } = request;
  if (!rfpScanTaskId || !runId) return null;
  const task = getDb()
    .select()
    .from(rfpScanTasks)
    .where(and(eq(rfpScanTasks.id, rfpScanTaskId), eq(rfpScanTasks.workspaceId, workspaceId)))
    .get();
  const isReserved =
    task?.status === 'preparing' &&
    task.playbookId === playbookId &&
    task.reservedRunId === runId &&
    task.runId === null;
  if (!isReserved) return null;
  const scan = scanOf(task);
  return scan && !scan.finishedAt && LIVE.has(scan.lifecycle) ? task : null;
}

export const isReducerCollector = (task: Pick<CollectorTask, 'workspaceId' | 'scanId'>): boolean =>
  scanOf(task)?.profile.orchestrationVersion === REDUCER_ORCHESTRATION;
