import { service } from './service.ts';

interface ReservedRun {
  workspaceId: string;
  playbookId: string;
  runId: string;
}

export interface ReducerExecution {
  workspaceId: string;
  runId: string;
  signal: AbortSignal;
  /** Adds to the run's trace. */
  emit: (event: 'assessment_batch' | 'publication_failed', data: Record<string, unknown>) => void;
}

/** The runs that a scan for opportunities has set aside for its work. */
export interface RfpRuns {
  /** Binds the run to its reservation. Joins the caller's transaction; fails when the reservation is gone. */
  commitRfpScanRun(run: ReservedRun & { taskId: string }): void;
  /** As `commitRfpScanRun()`, for the run that assesses and publishes what the others found. */
  commitRfpReductionRun(run: ReservedRun & { reductionId: string }): void;
  /** The run has another status now. Nothing happens for a run of no scan. */
  reconcileRfpScanForRun(workspaceId: string, runId: string): void;
  /** How far a collector has come; null for every other run. */
  rfpRunSettlement(workspaceId: string, runId: string): { complete: boolean; partial: boolean } | null;
  isReducerRun(workspaceId: string, runId: string): boolean;
  /** `report` is Markdown; `complete` unless candidates are left unassessed or unpublished. */
  runRfpReducer(execution: ReducerExecution): Promise<{ report: string; complete: boolean }>;
}

export const rfpRuns = service<RfpRuns>('the scans for opportunities');
