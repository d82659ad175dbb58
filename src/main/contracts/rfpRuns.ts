import { service } from './service.ts';

interface ReservedRun {
  workspaceId: string;
  playbookId: string;
  runId: string;
}

/** The runs that a scan for opportunities has set aside for its work. */
export interface RfpRuns {
  /** Binds the run to its reservation. Joins the caller's transaction; fails when the reservation is gone. */
  commitRfpScanRun(run: ReservedRun & { taskId: string }): void;
  /** As `commitRfpScanRun()`, for the run that assesses and publishes what the others found. */
  commitRfpReductionRun(run: ReservedRun & { reductionId: string }): void;
}

export const rfpRuns = service<RfpRuns>('the scans for opportunities');
