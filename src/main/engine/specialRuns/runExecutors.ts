import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { EngineContext } from '../EngineContext.ts';
import type { RunRow } from '../runs.ts';

/** Carries runs from their start to their end by code, in place of the agents' step loop. */
export interface RunExecutor {
  isFor(run: Pick<RunRow, 'id' | 'workspaceId'>): boolean;
  /** What it throws fails the run. `events` takes what the run has done. */
  execute(context: EngineContext, run: RunRow, signal: AbortSignal, events: AgentEvent[]): Promise<void>;
  /** Whether the run needs neither a place nor its turn, and must never be repeated by itself. */
  standsAlone?(runId: string): boolean;
}

const executors = new Set<RunExecutor>();

/** What it returns takes the executor away again. */
export function registerRunExecutor(executor: RunExecutor): () => void {
  executors.add(executor);
  return () => void executors.delete(executor);
}

export const executorOf = (run: RunRow): RunExecutor | undefined =>
  [...executors].find((executor) => executor.isFor(run));

export const standsAlone = (runId: string): boolean =>
  [...executors].some((executor) => executor.standsAlone?.(runId));
