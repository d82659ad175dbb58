import { service } from './service.ts';

/**
 * What the loop and its recovery ask of the parts of the engine around them. Those provide it before any run
 * starts; the loop goes on without what nobody provides.
 */

export interface PendingSend {
  keyHash: string;
  tool: string;
  at: string;
}

/** outward/: which messages and writes have left, or may have. */
export interface SendRecords {
  /** Handed to their service and not confirmed: of one run, or of all runs of the workspace. */
  listPendingSends(workspaceId: string, runId?: string): PendingSend[];
}
export const sendRecords = service<SendRecords>('the record of what was sent');

/** triggers/: what started a run hears how it ended. */
export interface HookTicks {
  /** Never fails. */
  recordTickOutcome(runId: string): void;
}
export const hookTicks = service<HookTicks>('the hooks');
