import { eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/**
 * What the owner has said to a run before its step starts. A run that does not belong to a room marks it as
 * applied; a room keeps its own account of it.
 */
export function queuedFollowups(runId: string): string[] {
  const run = getDb()
    .select({ inputs: workflowRuns.inputs })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  const inputs = run?.inputs ?? {};
  const followups: unknown[] = Array.isArray(inputs.roomPendingFollowups) ? inputs.roomPendingFollowups : [];
  const isQueued = (item: unknown) => isRecord(item) && item.state === 'queued';
  const queued = followups.filter(isQueued).filter(isRecord);
  if (!inputs.roomTarget && queued.length > 0) {
    const roomPendingFollowups = followups.map((item) =>
      isQueued(item) && isRecord(item) ? { ...item, state: 'applied' } : item,
    );
    getDb()
      .update(workflowRuns)
      .set({ inputs: { ...inputs, roomPendingFollowups } })
      .where(eq(workflowRuns.id, runId))
      .run();
  }
  return queued.flatMap(({ content }) => (typeof content === 'string' ? [content] : []));
}
