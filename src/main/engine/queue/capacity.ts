import { eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { MAX_CONCURRENT_RUNS } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';
import { standsAlone } from '../specialRuns/runExecutors.ts';
import { runStatus } from '../stateMachine.ts';

/** How many groups of runs may execute at once. */
export function getConcurrentRunLimit(env: NodeJS.ProcessEnv = process.env): number {
  const lever = Number.parseInt(env.MAX_PARALLEL_RUNS ?? '', 10);
  return lever > 0 ? Math.min(lever, MAX_CONCURRENT_RUNS) : MAX_CONCURRENT_RUNS;
}

/** The run, and then those that wait for it: the run that has started it, the one that has started that, and so on. */
export function withWaitingRuns(runId: string): Set<string> {
  const runs = new Set([runId]);
  for (let parentId = readLineage(runId)?.parentRunId; parentId && !runs.has(parentId);) {
    const parent = readLineage(parentId);
    if (!parent || !isExecuting(parent.status)) break;
    runs.add(parentId);
    parentId = parent.parentRunId;
  }
  return runs;
}

/**
 * Runs with one key share a place. A run that waits for a run it has started keeps its place meanwhile, so the
 * two must share it, or the child would wait for its own parent.
 */
export const executionCapacityKey = (runId: string): string => [...withWaitingRuns(runId)].at(-1) ?? runId;

const readLineage = (runId: string) =>
  getDb()
    .select({ parentRunId: workflowRuns.parentRunId, status: workflowRuns.status })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();

const isExecuting = (status: RunStatus): boolean =>
  (EXECUTING_RUN_STATUSES as readonly RunStatus[]).includes(status);

/**
 * The places that are taken. Parked runs have none, nor have those that wait for them, or a few questions would hold
 * up all work.
 */
export function takenCapacityKeys({ registers: { activeRuns, parkedRuns } }: EngineContext): Set<string> {
  const waiting = new Set(Array.from(parkedRuns, (id) => [...withWaitingRuns(id)]).flat());
  const working = [...activeRuns.keys()].filter((id) => !waiting.has(id));
  return new Set(working.map(executionCapacityKey));
}

export function isAwaitingOwner(runId: string): boolean {
  const status = runStatus(runId);
  return status === 'awaiting_input' || status === 'awaiting_approval';
}

/** Whether the run may execute now, as far as capacity goes. */
export function hasExecutionCapacity(context: EngineContext, runId: string, maxRuns: number): boolean {
  const taken = takenCapacityKeys(context);
  return taken.size < maxRuns || taken.has(executionCapacityKey(runId)) || standsAlone(runId);
}
