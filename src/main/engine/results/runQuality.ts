import { eq } from 'drizzle-orm';
import { getDb, memoryItems, runSteps, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { writeRun } from '../runs.ts';

const log = createLogger('run-output');

const upToThree = (count: number) => Math.min(count, 3) / 3;

/** From 0 to 1, by the help that the run needed on its way. */
export function computeRunQuality(runId: string, status: RunStatus): number {
  if (status === 'failed') return 0;
  if (status === 'cancelled') return 0.3;
  const steps = getDb().select().from(runSteps).where(eq(runSteps.runId, runId)).all();
  if (steps.length === 0) return 0.5;
  const failed = steps.filter((step) => step.status === 'failed').length;
  const retries = steps.reduce((sum, { retryCount }) => sum + retryCount, 0);
  const steers = steps
    .flatMap(({ eventLog }) => eventLog ?? [])
    .filter(({ type }) => type === 'steer_injected');
  const score =
    1 - 0.15 * upToThree(steers.length) - 0.1 * upToThree(retries) - 0.2 * (failed / steps.length);
  return Math.min(1, Math.max(0, score));
}

/** Stores the score with the run and weighs what was remembered of it. Never fails. */
export function storeRunQuality(runId: string, status: RunStatus): void {
  try {
    const score = computeRunQuality(runId, status);
    // A run that is scored again holds its items in a record already.
    const db = getDb();
    const run = db
      .select({ outputs: workflowRuns.outputs })
      .from(workflowRuns)
      .where(eq(workflowRuns.id, runId))
      .get();
    writeRun(runId, { outputs: { _quality: score, items: normalizeOutputItems(run?.outputs) } });
    db.update(memoryItems)
      .set({ usageCount: Math.max(0, Math.round((score - 0.5) * 4)), confidence: score })
      .where(eq(memoryItems.source, `run:${runId}`))
      .run();
    log.info({ runId, score }, 'Run quality score stored');
  } catch (err) {
    log.warn({ err, runId }, 'Run quality scoring failed (non-fatal)');
  }
}
