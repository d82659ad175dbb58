import { count, eq, inArray } from 'drizzle-orm';
import { getDb, hooks, workflowRuns } from '#main/db/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';

/** Whether anything goes on, or will start by itself, without the owner. */
export function hasStandingWork(): boolean {
  return (
    agentRuntime.hasLiveChats() ||
    countRuns(['queued', ...EXECUTING_RUN_STATUSES]) > 0 ||
    getDb().select({ id: hooks.id }).from(hooks).where(eq(hooks.active, true)).get() !== undefined
  );
}

/** Runs that quitting would interrupt. Those that wait for the owner have nothing to lose. */
export const countWorkingRuns = (): number => countRuns(['running', 'step_running']);

const countRuns = (statuses: RunStatus[]): number =>
  getDb().select({ runs: count() }).from(workflowRuns).where(inArray(workflowRuns.status, statuses)).get()
    ?.runs ?? 0;
