/*
 * Removes a playbook and what hangs from it. Active runs are cancelled first; then one transaction
 * writes the audit entry and deletes runs, source credentials, hooks, wordings and at last the
 * playbook itself. The scheduler reloads only after the commit, since an error inside the
 * transaction is thrown on to the caller. An unknown id goes the same way, with no name or
 * snapshot in its entry.
 */
import { and, count, eq, inArray } from 'drizzle-orm';
import { deletePlaybookSourceCredentials } from '#main/connections/index.ts';
import { auditTrail, getDb, hooks, playbooks, snapshot, workflowRuns } from '#main/db/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { createLogger } from '#main/log/index.ts';
import { EXECUTING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { deleteRuns } from './deleteRuns.ts';
import { getPlaybook, type PlaybookRow } from './playbooks.ts';
import { forgetWordings } from './wordings.ts';

const log = createLogger('playbooks-router');

/**
 * What the audit entry keeps of the row. Trigger and task configuration are not among it;
 * satisfies makes a misspelt column a compile error.
 */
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

/**
 * Deletes a playbook with its runs, schedules and keys: all of it, or nothing when something fails. What the audit
 * log and the records of its runs say about it stays.
 */
export function deletePlaybook(id: string): void {
  stopRuns(id);
  getDb().transaction(
    (tx) => {
      // Read and counted before anything is deleted, because the audit entry needs the name, the
      // snapshot and the number of runs.
      const playbook = getPlaybook(id);
      const ofPlaybook = eq(workflowRuns.playbookId, id);
      const runs = tx.select({ all: count() }).from(workflowRuns).where(ofPlaybook).get();
      auditTrail.auditStrict(playbook?.workspaceId ?? DEFAULT_WORKSPACE_ID, {
        action: 'playbook.delete',
        outcome: 'success',
        objectType: 'playbook',
        objectId: id,
        objectName: playbook?.name ?? null,
        objectSnapshot: playbook && snapshot(playbook, PLAYBOOK_SNAPSHOT_FIELDS),
        trigger: 'manual',
        details: { cascadedRunCount: runs?.all ?? 0 },
      });
      // The same condition as in the count above, so the entry's cascadedRunCount is the number of
      // runs deleted here.
      deleteRuns(ofPlaybook, { cascadedFrom: 'playbook.delete', playbookId: id });
      deletePlaybookSourceCredentials(id);
      tx.delete(hooks).where(eq(hooks.playbookId, id)).run();
      forgetWordings(id);
      tx.delete(playbooks).where(eq(playbooks.id, id)).run();
    },
    { behavior: 'immediate' },
  );
  scheduler.reload();
}

/** A run that went on would write to what is gone. */
function stopRuns(playbookId: string): void {
  // Queued runs are named separately, so that those not yet executing are cancelled as well.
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
  // Each run has its own try: one that cannot be cancelled is logged and holds up neither the
  // others nor the deletion.
  for (const run of active) {
    try {
      executionEngine.cancelRun(run.id);
    } catch (err) {
      log.warn({ err, runId: run.id }, 'A run of a playbook that is being deleted could not be cancelled');
    }
  }
}
