import { eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import type { RunPatch } from './stateMachine.ts';

/** A run with all that is stored of it. */
export type RunRow = typeof workflowRuns.$inferSelect;

export const readRun = (runId: string): RunRow | undefined =>
  getDb().select().from(workflowRuns).where(eq(workflowRuns.id, runId)).get();

/** Writes fields of a run. Its status changes through the state machine. */
export function writeRun(runId: string, patch: RunPatch): void {
  getDb().update(workflowRuns).set(patch).where(eq(workflowRuns.id, runId)).run();
}
