import { and, eq, inArray, isNull, type SQL } from 'drizzle-orm';
import {
  auditTrail,
  chatSessions,
  feedItems,
  getDb,
  programRoomRequests,
  seenItems,
  snapshot,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { markRunDeleted } from '#main/oversight/index.ts';
import { runStaging, runWorkbench, SEND_STREAM_PREFIX } from '#main/tools/index.ts';
import { markRunDeleted as markReceiptsOfDeleted } from './receipts.ts';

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
 * Deletes runs with what they have read, gathered and sent. The audit log tells of each, and what was observed of them
 * stays, stamped. To be called in a transaction.
 */
export function deleteRuns(which: SQL, details?: Record<string, unknown>): void {
  const db = getDb();
  const runs = db.select(runFields).from(workflowRuns).where(which).all();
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
      ...(details && { details }),
    });
  }
  const runIds = runs.map(({ id }) => id);
  const now = timestamp();
  markRunDeleted(runIds, now);
  markReceiptsOfDeleted(runIds, now);
  const deleted = db.select({ id: workflowRuns.id }).from(workflowRuns).where(which);
  db.update(chatSessions).set({ sourceRunId: null }).where(inArray(chatSessions.sourceRunId, deleted)).run();
  // News that leads nowhere, of work that the owner wants to hear no more of. What a room keeps is its own.
  const isTheirNews = and(
    inArray(feedItems.runId, deleted),
    eq(feedItems.state, 'active'),
    isNull(feedItems.recordType),
  );
  db.update(feedItems).set({ state: 'archived' }).where(isTheirNews).run();
  // One request without its run would fail every listing of its room.
  db.delete(programRoomRequests).where(inArray(programRoomRequests.runId, deleted)).run();
  runWorkbench.deleteEvidence(runIds);
  runStaging.deleteRecords(runIds);
  for (const { id, workspaceId } of runs) {
    const isSentBy = and(
      eq(seenItems.workspaceId, workspaceId),
      eq(seenItems.stream, SEND_STREAM_PREFIX + id),
    );
    db.delete(seenItems).where(isSentBy).run();
  }
  db.delete(workflowRuns).where(which).run();
}
