/*
 * Wraps one backend call so that its events leave as envelopes with the attempt's ids and numbers
 * from 1. The backend gets a signal of this call's own, which follows the caller's.
 */
import type { StepResult } from '#main/contracts/agents.ts';
import {
  ABORTED_BEFORE_START,
  type AgentBackend,
  type EventEnvelope,
  type PreparedAttempt,
} from './attempts.ts';
import { followSignal } from './followSignal.ts';

/** Executes an attempt and numbers its events. Those that come after its end or an abort are dropped. */
export async function runAgentBackend(
  backend: AgentBackend,
  prepared: PreparedAttempt,
  signal: AbortSignal | undefined,
  onEvent: (envelope: EventEnvelope) => void,
): Promise<StepResult> {
  if (signal?.aborted) throw new Error(ABORTED_BEFORE_START);
  const { id: attemptId, runId, stepId, correlationId } = prepared;
  const { abort, unfollow } = followSignal(signal);
  let sequence = 0;
  let isOver = false;
  try {
    return await backend.execute(
      prepared,
      {
        emit(event) {
          if (isOver || abort.signal.aborted) return;
          onEvent({ attemptId, runId, stepId, correlationId, sequence: ++sequence, event });
        },
      },
      abort.signal,
    );
  } finally {
    // Shuts emit for a backend that still holds it after the call has settled, whether by return
    // or throw.
    isOver = true;
    unfollow();
  }
}
