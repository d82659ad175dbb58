import { service } from './service.ts';

/** Records of what a run did that outlive it. */
export interface RunRecords {
  /** Joins the caller's transaction, before the runs go. Never fails. */
  markRunDeleted(runIds: readonly string[], at?: string): void;
}

/** What was there of all that a run needed. */
export const dependencyReceipts = service<RunRecords>('the checks before runs');
