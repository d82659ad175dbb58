/*
 * Writes audit entries for the start and the end of runs: who acted, what triggered the run and,
 * on request, how far a person approved it. auditRunLifecycle builds the entry from the run's row
 * and gets the trigger and the autonomy level from the two functions below it. A failure is logged
 * at debug level and goes no further, so that the run itself does not suffer from it.
 */
import { and, count, eq, inArray, isNotNull } from 'drizzle-orm';
import { agentActor, type AuditEvent, auditTrail, getDb, resolveActor, runCommands } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import type { RunRow } from '../runs.ts';

const log = createLogger('run-audit');

export type AutonomyLevel = 'fully_autonomous' | 'human_approved' | 'auto_approved_by_policy';

export interface LifecycleDetails {
  outcome?: AuditEvent['outcome'];
  reason?: string;
  /** Also says how much of the run a person has approved. */
  withAutonomy?: boolean;
  /**
   * Spread in last, so a key given here replaces a standard one such as model or mode.
   */
  details?: Record<string, unknown>;
}

/** Records a step of a run's life. Never fails. */
export function auditRunLifecycle(
  run: RunRow,
  action: 'run.start' | 'run.complete' | 'run.fail' | 'run.cancel',
  { outcome = 'success', reason, withAutonomy, details }: LifecycleDetails = {},
): void {
  try {
    auditTrail.auditLenient(run.workspaceId, {
      ...agentActor(run.agentId, run.agentName, resolveActor()),
      action,
      outcome,
      reason: reason ?? null,
      objectType: 'run',
      objectId: run.id,
      runId: run.id,
      objectName: run.playbookName || run.agentName,
      trigger: auditTriggerForRun(run.triggerKind, run.mode),
      details: {
        playbookId: run.playbookId || null,
        model: run.model,
        mode: run.mode,
        ...(withAutonomy && { autonomyLevel: deriveAutonomyLevel(run.id, run.approvalPolicy) }),
        ...details,
      },
    });
  } catch (err) {
    log.debug({ err, runId: run.id }, 'Run lifecycle audit failed (non-fatal)');
  }
}

/**
 * The Record type demands an entry for every trigger kind, so a new kind does not compile until it
 * is placed here.
 */
const AUDIT_TRIGGERS: Record<RunTriggerKind, NonNullable<AuditEvent['trigger']>> = {
  manual: 'manual',
  room_message: 'manual',
  rehearsal: 'manual',
  schedule: 'schedule',
  room_background: 'schedule',
  event: 'hook',
  email: 'hook',
  webhook: 'webhook',
  chat_handoff: 'agent',
  system: 'agent',
};

export function auditTriggerForRun(
  triggerKind: RunTriggerKind | null,
  mode: RunRow['mode'],
): AuditEvent['trigger'] {
  // The mode outranks the stored kind: a rehearsal whose kind is "schedule" is still recorded as
  // manual.
  if (mode === 'rehearsal') return 'manual';
  return triggerKind ? (AUDIT_TRIGGERS[triggerKind] ?? null) : null;
}

export function deriveAutonomyLevel(runId: string, approvalPolicy: ApprovalPolicy): AutonomyLevel {
  if (approvalPolicy === 'unattended') return 'fully_autonomous';
  try {
    // Counts only the decisions that have been consumed. A rejection counts too, since it also
    // shows that a person decided.
    const decisions = getDb()
      .select({ taken: count() })
      .from(runCommands)
      .where(
        and(
          eq(runCommands.runId, runId),
          inArray(runCommands.type, ['approve', 'approve_all', 'reject']),
          isNotNull(runCommands.consumedAt),
        ),
      )
      .get();
    return decisions?.taken ? 'human_approved' : 'auto_approved_by_policy';
  } catch {
    // When the decisions cannot be read, the entry does not claim a human approval that nothing
    // supports.
    return 'auto_approved_by_policy';
  }
}
