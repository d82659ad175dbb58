import { and, desc, eq, inArray, isNull, or, type SQL } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { heldBackAmong } from './heldBackRuns.ts';

const RUNS_PER_OWNER = 10;

/**
 * The newest runs of a workspace's agents or playbooks, rehearsals left out. Who has not run for long enough is
 * not among them: a list tells what happened lately, and stays fast with any number of runs.
 */
export function newestRuns(
  workspaceId: string,
  column: typeof workflowRuns.agentId | typeof workflowRuns.playbookId,
  ids: readonly string[],
) {
  if (ids.length === 0) return [];
  const isNormal: SQL | undefined = or(isNull(workflowRuns.mode), eq(workflowRuns.mode, 'normal'));
  const runs = getDb()
    .select({
      id: workflowRuns.id,
      agentId: workflowRuns.agentId,
      playbookId: workflowRuns.playbookId,
      playbookName: workflowRuns.playbookName,
      status: workflowRuns.status,
      startTime: workflowRuns.startTime,
      endTime: workflowRuns.endTime,
      cost: workflowRuns.cost,
    })
    .from(workflowRuns)
    .where(and(eq(workflowRuns.workspaceId, workspaceId), inArray(column, [...ids]), isNormal))
    .orderBy(desc(workflowRuns.startTime))
    .limit(RUNS_PER_OWNER * ids.length)
    .all();
  const held = heldBackAmong(runs);
  return runs.map((run) => ({ ...run, hasHeldBack: held.has(run.id) }));
}
