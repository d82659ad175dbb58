import { eq } from 'drizzle-orm';
import { redactSecretsDeep } from '#main/connections/index.ts';
import {
  contractEvents,
  getDb,
  repairEvents,
  runOutputMap,
  runPlanProgress,
  runPlanState,
  timestamp,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { nonFatal } from './nonFatal.ts';

export type ContractEventKind =
  | 'correlation_observed'
  | 'plan_state_parity'
  | 'criterion_observed'
  | 'plan_divergence_observed'
  | 'dependency_allowed'
  | 'dependency_would_block'
  | 'dependency_blocked'
  | 'dependency_parity'
  | 'policy_allowed'
  | 'policy_blocked'
  | 'policy_would_block'
  | 'contract_violation';

/** How a run kept to what its tools and its plan promise. */
export interface ContractEvent {
  workspaceId: string;
  runId?: string | undefined;
  /** Never a mere candidate. */
  stepId?: string | undefined;
  callId?: string | undefined;
  kind: ContractEventKind;
  /** `log_only`: nothing was blocked or allowed because of the record. */
  mode: 'log_only' | 'enforced';
  outcome?: string | undefined;
  reasonCode: string;
  toolName?: string | undefined;
  detail?: Record<string, unknown> | undefined;
  /** ISO-8601; now when it is left out. */
  createdAt?: string | undefined;
}

/** Never fails. The event's id; null when it was not written. */
export function recordContractEvent({ detail, createdAt, ...event }: ContractEvent): string | null {
  const { kind, reasonCode } = event;
  const warning = 'contract event write failed — swallowed (observation must not fail a run)';
  return nonFatal({ warning, fallback: null, kind, reasonCode }, () => {
    const eventId = generateId();
    const detailJson = detail ? redactSecretsDeep(detail) : null;
    getDb()
      .insert(contractEvents)
      .values({ ...event, eventId, detailJson, createdAt: createdAt ?? timestamp() })
      .run();
    return eventId;
  });
}

/** What was observed of runs. The rows outlive their run, and go with their workspace. */
export const contractRecordTables = () =>
  [contractEvents, repairEvents, runOutputMap, runPlanState, runPlanProgress] as const;

/** Joins the caller's transaction, before the runs go. Never fails. */
export function markRunDeleted(runIds: readonly string[], at = timestamp()): void {
  for (const runId of runIds) {
    nonFatal({ warning: 'failed to stamp runDeletedAt (non-fatal)', fallback: undefined, runId }, () => {
      for (const table of contractRecordTables()) {
        getDb().update(table).set({ runDeletedAt: at }).where(eq(table.runId, runId)).run();
      }
    });
  }
}
