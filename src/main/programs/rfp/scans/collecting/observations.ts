/** What a source's answer leaves in the scan. Nothing that a model says about it ever does. */
import type { AgentTask } from '#main/contracts/agents.ts';
import type { RfpCollection } from '#main/contracts/rfpCollection.ts';
import { getDb, rfpScanObservations } from '#main/db/index.ts';
import { runStaging } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { registerCandidateInScan } from '../../discovery/identity/candidates.ts';
import { hasReducer, scanRow, taskOfRun, type TaskRow } from '../scanRows.ts';
import { assertActive } from '../sourceCalls.ts';
import { answerOf, cleanRecord, isApiSearch, isWebSearch, rowsOf, type FoundRecord } from './answers.ts';

/** The collector that the agent works for, when the tool is one of its searches. */
export function managedRfpDiscoveryTask(task: AgentTask, toolName: string): TaskRow | undefined {
  if (!task.runId || !(isApiSearch(toolName) || isWebSearch(toolName))) return undefined;
  const worker = taskOfRun(task.workspaceId, task.runId);
  if (worker && task.incognito) throw new Error('Managed RFP discovery requires durable storage');
  return worker;
}

/** One sighting. Without a reducer, which would choose among them, each becomes a candidate at once. */
export function recordRfpScanObservation(worker: TaskRow, record: FoundRecord, noticeText?: string): void {
  const { id: taskId, workspaceId, scanId } = worker;
  const { sourceId, externalId } = record;
  const scan = scanRow(workspaceId, scanId);
  const candidateId =
    scan && !hasReducer(scan) ? registerCandidateInScan(workspaceId, scan, record).id : null;
  const fieldsJson = { ...record, ...(noticeText && { noticeText }) };
  getDb()
    .insert(rfpScanObservations)
    .values({ id: generateId(), workspaceId, scanId, taskId, sourceId, externalId, fieldsJson, candidateId })
    .run();
}

/** A collector that assesses for itself reads its finds from the run's collection. */
export const stageManagedRfpRecords: RfpCollection['stageAnswer'] = (task, toolName, result) => {
  const worker = managedRfpDiscoveryTask(task, toolName);
  const scan = worker && scanRow(worker.workspaceId, worker.scanId);
  if (!scan) return null;
  if (hasReducer(scan)) return 'observed';
  const rows = rowsOf(answerOf(result), toolName) ?? [];
  const records = rows.flatMap((row) => cleanRecord(row, isWebSearch(toolName), task) ?? []);
  getDb().transaction(() => {
    assertActive(worker.id, worker.workspaceId);
    for (const record of records) {
      const fields = { ...record, stagedBy: 'auto' };
      if (!runStaging.stageRecord(task, 'opportunities', record.externalId, fields))
        throw new Error('RFP staging scope unavailable');
    }
  });
  return {
    count: records.length,
    keyField: scan.profile.identityPolicyVersion ? 'canonicalKey' : 'externalId',
  };
};
