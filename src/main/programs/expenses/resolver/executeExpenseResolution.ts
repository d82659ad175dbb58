/*
 * Carries one run from running to its end state around a single reading of an expense. The result
 * of the reading is stored on the run first, then announced as progress and on the event bus, and
 * only then is the entry prepared for posting. An abort during the reading ends the function
 * before it records or announces a result.
 */
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import {
  type EngineContext,
  tellOthers,
  type RunRow,
  stateMachine,
  enterRunning,
  storedEvents,
} from '#main/engine/index.ts';
import { prepareResolvedPilotExpense } from '../posting/prepare.ts';
import { runExpenseResolution } from './runExpenseResolution.ts';

const log = createLogger('run-loop');

/** Reads one expense with a single model call. One that can't be read leaves its card for the owner to answer. */
export async function executeExpenseResolution(
  context: EngineContext,
  run: RunRow,
  signal: AbortSignal,
  events: AgentEvent[],
): Promise<void> {
  enterRunning(run.id);
  const resolution = await runExpenseResolution(run.id, signal);
  // The owner has stopped it; its status stays.
  if (signal.aborted) return;
  const { published, reply, error, costUsd } = resolution;
  // Added to the caller's own array before the log is stored, so the log holds earlier events as
  // well.
  events.push(...resolution.events);
  const outputs = [{ published, ...(error && { error }) }, ...(reply ? [reply] : [])];
  stateMachine.transition(run.id, published ? 'completed' : 'completed_with_errors', {
    outputs,
    eventLogJson: storedEvents(events),
    cost: costUsd,
    error: error ?? null,
  });
  context.engine.emitProgress(
    run.id,
    published
      ? { type: 'run_completed', runId: run.id, totalCost: costUsd }
      : { type: 'run_failed', runId: run.id, error: error ?? 'The expense could not be read.' },
  );
  eventBus.emit({ type: 'run.completed', runId: run.id, playbookId: run.playbookId, outputs });
  try {
    prepareResolvedPilotExpense(run.id);
  } catch (err) {
    // The run has already ended, so a failure here is logged and leaves its outcome alone.
    log.warn({ err, runId: run.id }, 'Expense read: preparing the entry failed');
  }
  tellOthers(run);
}
