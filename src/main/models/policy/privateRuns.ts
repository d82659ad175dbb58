import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';

const isMarked = sql`${runs.runMetrics} ->> '$.privateTurns' > 0`;

/** A run whose agent has worked on the private route. Nothing that it wrote may go to another model. */
export function markRunPrivate(runId: string): void {
  const runMetrics = sql`json_set(coalesce(${runs.runMetrics}, '{}'), '$.privateTurns', 1)`;
  getDb().update(runs).set({ runMetrics }).where(eq(runs.id, runId)).run();
}

export const isPrivateRun = (runId: string): boolean => isAnyRunPrivate([runId]);

export const isAnyRunPrivate = (runIds: readonly string[]): boolean =>
  getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(and(inArray(runs.id, [...runIds]), isMarked))
    .get() !== undefined;

/** Selects their ids, as part of another query. */
export const privateRuns = (workspaceId: string) =>
  getDb()
    .select({ id: runs.id })
    .from(runs)
    .where(and(eq(runs.workspaceId, workspaceId), isMarked));
