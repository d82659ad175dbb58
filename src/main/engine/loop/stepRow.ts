import { and, eq, isNull } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { RunRow } from '../runs.ts';

export type Step = typeof runSteps.$inferSelect;

/** The one step of a run that an agent carries, at work. Its row is kept when the run goes on or is retried. */
export function openStep(run: RunRow): Step {
  const db = getDb();
  const now = timestamp();
  const earlier = db
    .select()
    .from(runSteps)
    .where(and(eq(runSteps.runId, run.id), isNull(runSteps.planStepId)))
    .get();
  if (earlier) {
    writeStep(earlier.id, { status: 'running', startTime: earlier.startTime ?? now, endTime: null });
    return earlier;
  }
  const name = run.playbookName || run.taskTitle || 'Task';
  return db
    .insert(runSteps)
    .values({ id: generateId(), runId: run.id, name, type: 'action', status: 'running', startTime: now })
    .returning()
    .get();
}

export function writeStep(stepId: string, fields: Partial<Step>): void {
  getDb().update(runSteps).set(fields).where(eq(runSteps.id, stepId)).run();
}
