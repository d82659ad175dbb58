import { asc, eq, sql } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { forgetObservedSteps } from '#main/oversight/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { HELD_BACK_INPUT_KEY, hasHeldBack } from '#shared/schemas/runStatus.ts';
import type { EngineContext } from '../EngineContext.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import { nextQueuePlace } from '../queue/queuePlace.ts';
import { readRun } from '../runs.ts';
import { isSerialRun } from '../serialRuns.ts';
import { stateMachine } from '../stateMachine.ts';

const log = createLogger('run-control');

/** A retry counts up, so that no approval given before it passes the step unasked. */
const fresh = {
  status: 'pending',
  startTime: null,
  endTime: null,
  output: null,
  retryCount: sql`${runSteps.retryCount} + 1`,
} as const;

/** A summary that stayed would be taken for that of the new result. */
const withoutResult = { error: null, endTime: null, runSummary: null, notifiedAt: null };

/** Its earlier words are no answer any more. */
const workBefore = (runId: string): Record<string, unknown>[] =>
  readStepEvents(runId).map((event) =>
    event.type === 'text_segment' ? { ...event, type: 'superseded_text_segment' } : { ...event },
  );

export function resumeFromStep(
  context: EngineContext,
  runId: string,
  stepId: string,
  _action: 'retry' | 'skip',
): void {
  const run = readRun(runId);
  if (!run) {
    log.error({ runId }, 'resumeFromStep: run not found');
    return;
  }
  if (run.status !== 'failed' && run.status !== 'completed_with_errors') {
    log.warn({ runId, status: run.status }, 'resumeFromStep: run not in retryable state');
    return;
  }
  const db = getDb();
  if (isSerialRun(run)) {
    const steps = db
      .select({ id: runSteps.id, status: runSteps.status })
      .from(runSteps)
      .where(eq(runSteps.runId, runId))
      .orderBy(asc(sql`rowid`))
      .all();
    const target =
      steps.find(({ id }) => id === stepId) ??
      steps.find(({ status }) => status === 'failed') ??
      steps.at(-1);
    if (!target) return;
    db.transaction(() => {
      stateMachine.transition(runId, 'queued', {
        queuedAt: nextQueuePlace(context),
        ...withoutResult,
      });
      db.update(runSteps).set(fresh).where(eq(runSteps.id, target.id)).run();
    });
  } else {
    // One agent carries the whole run, so whatever step is meant, all of it starts again. Only what was held back for
    // want of the owner is complete up to there, and goes on with what it has found: however late he comes, he finds
    // what was written for him.
    const inputs = hasHeldBack(run) ? { ...run.inputs, [HELD_BACK_INPUT_KEY]: false } : run.inputs;
    const kept = hasHeldBack(run) ? workBefore(runId) : [];
    try {
      db.transaction(() => {
        const queuedAt = nextQueuePlace(context);
        stateMachine.transition(runId, 'queued', { queuedAt, inputs, ...withoutResult });
        db.update(runSteps)
          .set({ ...fresh, eventLog: kept.length > 0 ? kept : null })
          .where(eq(runSteps.runId, runId))
          .run();
        if (kept.length === 0) forgetObservedSteps(runId);
      });
    } catch (err) {
      log.warn({ err, runId }, 'resumeFromStep: state transition failed');
      return;
    }
  }
  context.engine.startRun(runId);
}

export function retryStepWithInstructions(
  context: EngineContext,
  runId: string,
  stepId: string,
  instructions: string,
): void {
  const text = instructions.trim();
  if (text) {
    try {
      agentRuntime.steerRun(runId, text);
    } catch (err) {
      log.warn({ err, runId }, 'steerRun failed during retryStepWithInstructions (non-fatal)');
    }
  }
  resumeFromStep(context, runId, stepId, 'retry');
}

/** The reason is the caller's to store with the run. */
export function markStepFailed({ clock }: EngineContext, stepId: string, _reason: string): void {
  try {
    getDb()
      .update(runSteps)
      .set({ status: 'failed', endTime: timestamp(clock.now()) })
      .where(eq(runSteps.id, stepId))
      .run();
  } catch (err) {
    log.debug({ err, stepId }, 'markStepFailed update failed (non-fatal)');
  }
}
