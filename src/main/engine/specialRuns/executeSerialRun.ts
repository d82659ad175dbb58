/** A serial plan is carried stage by stage, by code. A stage that has completed is never run again. */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { EngineContext } from '../EngineContext.ts';
import { finishRun, storeCost } from '../loop/finishRun.ts';
import { writeStep } from '../loop/stepRow.ts';
import type { RunRow } from '../runs.ts';
import { runPlan } from '../serialRuns.ts';
import { stateMachine } from '../stateMachine.ts';
import { roomStreamEvents } from '../streams/RoomStreamEvents.ts';
import { runSerialStage, type StageQuestion } from './serialStages.ts';
import { enterRunning } from './specialRun.ts';

const MAX_NAME_CHARS = 100;

/**
 * At least one stage is required. A plan that does not fit throws before any step row is written,
 * though the run has entered running by then.
 */
const StagesSchema = z
  .array(
    z.object({
      id: z.string(),
      title: z.string().nullish(),
      goal: z.string(),
      definitionRef: z.object({ definitionId: z.string() }),
    }),
  )
  .min(1);
type Stages = z.infer<typeof StagesSchema>;

/** The stages in the plan's order, each with its row. */
function seedRows(runId: string, stages: Stages) {
  return getDb().transaction((db) => {
    const rows = stages.map(({ id, title, goal }) => ({
      id: generateId(),
      runId,
      planStepId: id,
      name: title || goal.slice(0, MAX_NAME_CHARS),
      type: 'action' as const,
      autoApprove: true,
    }));
    // When a run is taken up again, rows that conflict with stored ones are skipped, so earlier
    // statuses and outputs survive. The ids generated above may thus be unused, which is why the
    // rows are read back.
    db.insert(runSteps).values(rows).onConflictDoNothing().run();
    const stored = db.select().from(runSteps).where(eq(runSteps.runId, runId)).all();
    // Going by the stages restores the plan's order, whatever order the query returned, and adds
    // the definition id from the plan.
    return stages.flatMap(({ id, definitionRef: { definitionId } }) =>
      stored.filter(({ planStepId }) => planStepId === id).map((row) => ({ ...row, definitionId })),
    );
  });
}

/**
 * Can be called again for a run that stopped halfway. With three stages of which the first has
 * completed, index 0 is passed over, index 1 runs with stepCursor 1, and index 2 runs and finishes
 * the run.
 */
export async function executeSerialRun(
  context: EngineContext,
  run: RunRow,
  signal: AbortSignal,
): Promise<void> {
  const { engine } = context;
  enterRunning(run.id);
  const steps = seedRows(run.id, StagesSchema.parse(runPlan(run).steps));
  for (const [stepIndex, { id: stepId, name, definitionId, ...step }] of steps.entries()) {
    const isLast = stepIndex === steps.length - 1;
    // A completed stage brings its stored output and costs nothing now, so a run whose last stage
    // was done already can still be finished.
    let { output } = step;
    let costUsd = 0;
    if (step.status !== 'completed') {
      stateMachine.transition(run.id, 'step_running', { stepCursor: stepIndex });
      writeStep(stepId, { status: 'running', startTime: timestamp(), endTime: null });
      engine.emitProgress(run.id, { type: 'step_started', stepId, stepName: name, stepIndex });
      roomStreamEvents.invalidateRun(run.id);
      const outcome = await runSerialStage(run.id, definitionId, signal).catch((error: unknown) => {
        // An error after an abort is no failure of the stage: undefined leads to the reset to
        // pending below.
        if (signal.aborted) return undefined;
        writeStep(stepId, { status: 'failed', endTime: timestamp() });
        engine.emitProgress(run.id, { type: 'step_failed', stepId, error: messageOf(error) });
        throw error;
      });
      // The signal is checked even when the stage gave a result. That result is dropped, and the
      // stage runs anew the next time.
      if (!outcome || signal.aborted) return writeStep(stepId, { status: 'pending' });
      if ('question' in outcome) return ask(context, run, stepId, outcome);
      ({ output, costUsd } = outcome);
      // The output is stored together with the status before the next stage begins; a later call
      // relies on both to pass over this stage.
      writeStep(stepId, { status: 'completed', endTime: timestamp(), output });
    }
    if (isLast) {
      // Only text content becomes an output of the run. Anything else finishes it with an empty
      // list.
      const outputs = typeof output?.content === 'string' ? [output.content] : [];
      const verdict = { status: 'passed' as const, criteria: [], notes: [] };
      finishRun(context, run, { stepId, stepIndex, outputs, verdict, costUsd });
    } else if (step.status !== 'completed') {
      engine.emitProgress(run.id, { type: 'step_completed', stepId, stepIndex, costUsd });
    }
  }
}

/** The loop ends here. The answer queues the run again, and the stage starts anew with it. */
function ask({ engine }: EngineContext, run: RunRow, stepId: string, asked: StageQuestion): void {
  // A question with a context, even an empty one, is shown as a review; only a missing context
  // makes it a plain question.
  const panelType = asked.context === undefined ? 'ask_user' : 'request_review';
  const panel = { inputId: generateId(), panelType, props: { ...asked } };
  // The reset step, the cost and the waiting status belong together, so they share a transaction.
  // The panel is announced after it, when the pending input can already be read.
  getDb().transaction(() => {
    writeStep(stepId, { status: 'pending' });
    storeCost(run);
    stateMachine.transition(run.id, 'awaiting_input', { pendingInput: panel });
  });
  engine.emitProgress(run.id, { type: 'agent_event', event: { type: 'ui_panel', blocking: true, ...panel } });
  roomStreamEvents.invalidateRun(run.id);
}
