/*
 * Moves a run to 'awaiting_input' together with the input it waits for, then pauses its time
 * limits. A malformed input is logged and handed on as it came, so a schema mismatch does not keep
 * the run from waiting.
 */
import { createLogger } from '#main/log/index.ts';
import { PendingInputSchema, type PendingInput } from '#shared/schemas/pendingInput.ts';
import type { EngineContext } from '../EngineContext.ts';
import { stateMachine } from '../stateMachine.ts';
import { pauseTimeLimits } from '../timeLimits.ts';

const log = createLogger('run-answers');

export function suspendRunForInput(
  context: EngineContext,
  runId: string,
  pendingInput: PendingInput,
  source: string,
): void {
  const { success, data, error } = PendingInputSchema.safeParse(pendingInput);
  if (!success) {
    log.error(
      { runId, source, issues: error.issues },
      'suspendRunForInput: malformed pendingInput; persisting raw shape anyway',
    );
  }
  try {
    stateMachine.transition(runId, 'awaiting_input', { pendingInput: success ? data : { ...pendingInput } });
  } catch (err) {
    log.debug(
      { err, runId, source },
      'suspendRunForInput: state transition failed (may already be awaiting)',
    );
    // Leaves before the pause, so the limits are paused only by a call whose transition succeeded.
    return;
  }
  pauseTimeLimits(context, runId);
}
