import { and, eq, inArray } from 'drizzle-orm';
import { deletePlaybookSourceCredentials } from '#main/connections/index.ts';
import {
  auditTrail,
  chatSessions,
  getDb,
  hooks,
  playbooks,
  snapshot,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { contractRecords, dependencyReceipts } from '#main/contracts/deletedRuns.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { isProvided } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { EXECUTING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { getPlaybook, type PlaybookRow } from './playbooks.ts';

const log = createLogger('playbooks-router');

const PLAYBOOK_SNAPSHOT_FIELDS = [
  'id',
  'workspaceId',
  'name',
  'description',
  'category',
  'status',
  'listed',
  'version',
  'defaultAgentId',
  'programId',
  'createdAt',
  'lastModified',
] as const satisfies (keyof PlaybookRow)[];

const runFields = {
  id: workflowRuns.id,
  workspaceId: workflowRuns.workspaceId,
  playbookId: workflowRuns.playbookId,
  playbookName: workflowRuns.playbookName,
  playbookVersion: workflowRuns.playbookVersion,
  agentId: workflowRuns.agentId,
  agentName: workflowRuns.agentName,
  status: workflowRuns.status,
  mode: workflowRuns.mode,
  triggerKind: workflowRuns.triggerKind,
  cost: workflowRuns.cost,
  startTime: workflowRuns.startTime,
  endTime: workflowRuns.endTime,
};
const RUN_SNAPSHOT_FIELDS = Object.keys(runFields) as (keyof typeof runFields)[];

/**
 * Deletes a playbook with its runs, schedules and keys: all of it, or nothing when something fails. What the audit
 * log and the records of its runs say about it stays.
 */
export function deletePlaybook(id: string): void {
  stopRuns(id);
  getDb().transaction(
    (tx) => {
      const playbook = getPlaybook(id);
      const runs = tx.select(runFields).from(workflowRuns).where(eq(workflowRuns.playbookId, id)).all();
      const runIds = runs.map((run) => run.id);
      auditTrail.auditStrict(playbook?.workspaceId ?? DEFAULT_WORKSPACE_ID, {
        action: 'playbook.delete',
        outcome: 'success',
        objectType: 'playbook',
        objectId: id,
        objectName: playbook?.name ?? null,
        objectSnapshot: playbook && snapshot(playbook, PLAYBOOK_SNAPSHOT_FIELDS),
        trigger: 'manual',
        details: { cascadedRunCount: runs.length },
      });
      for (const run of runs) {
        auditTrail.auditStrict(run.workspaceId, {
          action: 'run.delete',
          outcome: 'success',
          objectType: 'run',
          objectId: run.id,
          objectName: run.playbookName || run.agentName,
          objectSnapshot: snapshot(run, RUN_SNAPSHOT_FIELDS),
          runId: run.id,
          trigger: 'manual',
          reason: null,
          details: { cascadedFrom: 'playbook.delete', playbookId: id },
        });
      }
      const now = timestamp();
      for (const records of [contractRecords, dependencyReceipts]) {
        if (isProvided(records)) records.markRunDeleted(runIds, now);
      }
      const ofPlaybook = tx
        .select({ id: workflowRuns.id })
        .from(workflowRuns)
        .where(eq(workflowRuns.playbookId, id));
      tx.update(chatSessions)
        .set({ sourceRunId: null })
        .where(inArray(chatSessions.sourceRunId, ofPlaybook))
        .run();
      deletePlaybookSourceCredentials(id);
      tx.delete(hooks).where(eq(hooks.playbookId, id)).run();
      runWorkbench.deleteEvidence(runIds);
      tx.delete(workflowRuns).where(eq(workflowRuns.playbookId, id)).run();
      tx.delete(playbooks).where(eq(playbooks.id, id)).run();
    },
    { behavior: 'immediate' },
  );
  scheduler.reload();
}

/** A run that went on would write to what is gone. */
function stopRuns(playbookId: string): void {
  const active = getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.playbookId, playbookId),
        inArray(workflowRuns.status, ['queued', ...EXECUTING_RUN_STATUSES]),
      ),
    )
    .all();
  for (const run of active) {
    try {
      executionEngine.cancelRun(run.id);
    } catch (err) {
      log.warn({ err, runId: run.id }, 'A run of a playbook that is being deleted could not be cancelled');
    }
  }
}
