import { and, asc, eq, lte, sql } from 'drizzle-orm';
import { getDb, lastRestore, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { nextQueuePlace } from '../queue/queuePlace.ts';

const log = createLogger('run-recovery');

/**
 * Puts the workspace's queued runs back into the queue, in their old order, and starts it; answers how many. Those that
 * had begun before have been resumed and keep their places, ahead of all others.
 */
export function recoverQueuedRuns(
  context: EngineContext,
  workspaceId: string,
  begun: ReadonlySet<string> = new Set(),
): number {
  const db = getDb();
  const queued = db
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(and(eq(sql`+${workflowRuns.workspaceId}`, workspaceId), eq(workflowRuns.status, 'queued')))
    .orderBy(asc(sql`coalesce(${workflowRuns.queuedAt}, ${workflowRuns.startTime})`))
    .all()
    .filter(({ id }) => !begun.has(id));
  if (queued.length === 0) return 0;
  const place = db
    .update(workflowRuns)
    .set({ queuedAt: sql`${sql.placeholder('queuedAt')}` })
    .where(eq(workflowRuns.id, sql.placeholder('id')))
    .prepare();
  db.transaction(() => {
    for (const { id } of queued) place.run({ id, queuedAt: nextQueuePlace(context) });
  });
  context.engine.dequeueNext(workspaceId);
  log.info({ workspaceId, runs: queued.length }, 'Recovered queued runs on startup');
  return queued.length;
}

/** They waited when the copy was made, and may have run since. */
export function holdRunsOfSafetyCopy(): void {
  const restore = lastRestore();
  if (!restore) return;
  const { status, queuedAt, startTime } = workflowRuns;
  getDb()
    .update(workflowRuns)
    .set({ status: 'interrupted' })
    .where(and(eq(status, 'queued'), lte(sql`coalesce(${queuedAt}, ${startTime})`, restore.restoredAt)))
    .run();
}
