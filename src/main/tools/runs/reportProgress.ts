/*
 * Passes on a progress report as a traced event and, when the task belongs to a run, appends it to
 * the output of the running step. The event goes out first and does not depend on the checkpoint,
 * whose failure is only logged.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { bookkeepingTool } from '../planning/bookkeepingTool.ts';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { number } from '../support/parseInput.ts';
import { stepText } from './coerceStep.ts';

const log = createLogger('run-tools');

const ProgressSchema = z.object({
  summary: stepText.describe('One sentence on what is done'),
  phase: stepText.optional(),
  percentComplete: number.optional(),
});
type Progress = z.infer<typeof ProgressSchema>;

export const reportProgress = defineTool({
  ...bookkeepingTool,
  name: 'report_progress',
  description: 'Tell the owner how far you are, at each milestone of long work.',
  input: ProgressSchema,
  run(progress, context) {
    const { summary, phase, percentComplete } = progress;
    // An empty phase is dropped, but the percentage is compared with undefined so that 0 is still
    // sent.
    emitTraced(context, {
      type: 'progress',
      summary,
      ...(phase && { phase }),
      ...(percentComplete !== undefined && { percentComplete }),
    });
    const { runId } = context.task;
    if (runId) saveCheckpoint(runId, progress);
    return { acknowledged: true };
  },
});

/** Beside the output of the step that runs now. */
function saveCheckpoint(runId: string, { phase, summary, percentComplete }: Progress): void {
  try {
    const step = getDb()
      .select({ id: runSteps.id, output: runSteps.output })
      .from(runSteps)
      .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'running')))
      .get();
    // Between steps there is nowhere to keep a checkpoint, so only the event remains.
    if (!step) return;
    // A step without output, or whose checkpoints are not a list, starts a new list.
    const earlier = Array.isArray(step.output?.checkpoints) ? step.output.checkpoints : [];
    const checkpoints = [...earlier, { phase, summary, percentComplete, timestamp: timestamp() }];
    // The column is written whole, so the earlier output is spread in to keep its other keys.
    getDb()
      .update(runSteps)
      .set({ output: { ...step.output, checkpoints } })
      .where(eq(runSteps.id, step.id))
      .run();
  } catch (err) {
    log.warn({ err, runId }, 'Checkpoint save failed (non-fatal)');
  }
}
