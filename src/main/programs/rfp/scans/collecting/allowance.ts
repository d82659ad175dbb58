/** A collector's model is paid for by its scan, and a page that leads it on cannot use up the assessment's part. */
import type { RfpCollection } from '#main/contracts/rfpCollection.ts';
import {
  recordRfpScanSpending,
  RFP_COLLECTOR_MAX_COST_MICROS,
  RFP_SCAN_MAX_COST_MICROS,
  rfpScanBudgetSummary,
} from '../budget.ts';
import { hasReducer, scanRow, taskOfRun, tasksOfScan, type TaskRow } from '../scanRows.ts';
import { appendSourceReceipt } from '../sourceCalls.ts';

const MICROS_PER_USD = 1_000_000;

/** So that the report tells that these sources were not searched to the end. */
export function noteBudgetExhausted(worker: TaskRow, sources: readonly string[], message: string): void {
  for (const sourceId of sources) {
    appendSourceReceipt(worker.id, worker.workspaceId, {
      sourceId,
      workUnitId: 'budget',
      attempt: 1,
      status: 'blocked',
      reasonCode: 'budget_exhausted',
      message,
    });
  }
}

export const modelAllowance: RfpCollection['modelAllowance'] = ({ workspaceId, runId }) => {
  const worker = runId ? taskOfRun(workspaceId, runId) : undefined;
  const scan = worker && scanRow(workspaceId, worker.scanId);
  if (!runId || !scan) return undefined;
  // Without a reducer each collector assesses for itself.
  const share = hasReducer(scan)
    ? RFP_COLLECTOR_MAX_COST_MICROS
    : RFP_SCAN_MAX_COST_MICROS / tasksOfScan(scan.id).length;
  const { settledCostMicros } = rfpScanBudgetSummary(workspaceId, scan.id, runId);
  return {
    leftUsd: Math.max(0, share - settledCostMicros) / MICROS_PER_USD,
    charge(usd) {
      const costMicros = Math.ceil(usd * MICROS_PER_USD);
      recordRfpScanSpending({ workspaceId, scanId: scan.id, runId, phase: 'discovery', costMicros });
    },
    cutShort: () =>
      noteBudgetExhausted(worker, worker.expectedSources, 'This search has reached its limit on cost.'),
  };
};
