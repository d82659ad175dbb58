/*
 * Takes a run through running to completed without the agent loop, with the summary as its only
 * output and a cost of zero. The result is stored first; then progress listeners, the event bus
 * and the others are told.
 */
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { EngineContext } from '../EngineContext.ts';
import { tellOthers } from '../loop/finishRun.ts';
import type { RunRow } from '../runs.ts';
import { enterRunning, storedEvents } from './specialRun.ts';
import { stateMachine } from '../stateMachine.ts';

const log = createLogger('run-loop');

/** Ends a run whose saved browser steps found nothing new. */
export function completeReplayedRun(
  context: EngineContext,
  run: RunRow,
  summary: string,
  events: readonly AgentEvent[],
): void {
  const outputs = [summary];
  enterRunning(run.id);
  // Status, outputs and events are written before anything is emitted, so a listener that reads
  // the run on hearing of it finds the result.
  stateMachine.transition(run.id, 'completed', { outputs, eventLogJson: storedEvents(events) });
  context.engine.emitProgress(run.id, { type: 'run_completed', runId: run.id, totalCost: 0 });
  eventBus.emit({ type: 'run.completed', runId: run.id, playbookId: run.playbookId, outputs });
  tellOthers(run);
  log.info({ runId: run.id }, 'Run completed by replaying saved browser steps, with no model call');
}
