import { and, eq } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ToolDefinition, ToolInput } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { coerceStep } from './coerceStep.ts';

const log = createLogger('run-tools');

export const reportProgress: ToolDefinition = {
  name: 'report_progress',
  description: 'Tell the owner how far you are. Use it in long work, at each milestone.',
  inputSchema: {
    type: 'object',
    properties: {
      summary: { type: 'string', description: 'One sentence on what is done' },
      phase: { type: 'string', description: 'The name of the phase' },
      percentComplete: { type: 'number', description: '0 to 100' },
    },
    required: ['summary'],
  },
  sideEffects: 'none',
  sideEffectClass: 'event',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async execute(input, context) {
    const phase = coerceStep(input.phase);
    const percent = Number(input.percentComplete);
    emitTraced(context, {
      type: 'progress',
      summary: coerceStep(input.summary),
      ...(phase && { phase }),
      ...(input.percentComplete != null && Number.isFinite(percent) && { percentComplete: percent }),
    });
    const { runId } = context.task;
    if (runId) saveCheckpoint(runId, input);
    return { acknowledged: true };
  },
};

/** Beside the output of the step that runs now. */
function saveCheckpoint(runId: string, { phase, summary, percentComplete }: ToolInput): void {
  try {
    const step = getDb()
      .select({ id: runSteps.id, output: runSteps.output })
      .from(runSteps)
      .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'running')))
      .get();
    if (!step) return;
    const earlier = Array.isArray(step.output?.checkpoints) ? step.output.checkpoints : [];
    const checkpoints = [...earlier, { phase, summary, percentComplete, timestamp: timestamp() }];
    getDb()
      .update(runSteps)
      .set({ output: { ...step.output, checkpoints } })
      .where(eq(runSteps.id, step.id))
      .run();
  } catch (err) {
    log.warn({ err, runId }, 'Checkpoint save failed (non-fatal)');
  }
}
