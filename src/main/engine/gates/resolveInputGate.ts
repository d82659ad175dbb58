import { executionEngine } from '#main/contracts/engine.ts';
import type { GateOutcome, GateRequest } from '#main/contracts/inputGates.ts';
import { isDbAvailable } from '#main/db/index.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { answerWhileAway, type AwayWatch } from './answerWhileAway.ts';
import { chatGateStore } from './chatGateStore.ts';
import { inputGate } from './InputGate.ts';
import { observeBefore } from './lifecycleObservers.ts';

/** Waits for the owner's answer to a question that has been shown. */
export async function resolveInputGate(request: GateRequest): Promise<GateOutcome> {
  const { workspaceId, runId, gateKind, inputId, signal, emit, awayAutoResolve } = request;
  const isQueuedRun = runId !== undefined && isDbAvailable() && isQueuedRoomRun(runId);
  const sessionId = isQueuedRun ? undefined : request.sessionId;
  // Its answer will be a run command: what was stored for the chat would wait for ever.
  if (isQueuedRun) chatGateStore.withdraw(inputId);

  // Before anything is awaited: an answer may come as soon as the window has seen the question.
  const waiting = waitFor(request, sessionId);
  const away: AwayWatch | undefined =
    sessionId !== undefined && awayAutoResolve
      ? answerWhileAway(sessionId, inputId, awayAutoResolve)
      : undefined;
  const observation = observeBefore({
    kind: 'approval_decision',
    workspaceId,
    runId,
    meta: { gateKind, inputId, durability: sessionId === undefined ? 'run_commands' : 'chat_gate_store' },
  });

  try {
    const outcome = await waiting;
    if (runId !== undefined && !signal?.aborted) {
      // Where the question has ended past the engine, the run still counts as waiting.
      await executionEngine.regainPlace(runId, signal);
      executionEngine.inputAnswered(runId, inputId);
    }
    const isAwayAnswer = outcome.resolved && away?.hasAnswered() === true;
    if (sessionId !== undefined && (!outcome.resolved || isAwayAnswer)) {
      emit?.({
        type: 'ui_panel_resolved',
        inputId,
        reason: outcome.resolved ? 'auto_resolved' : outcome.reason,
      });
    }
    await observation.after({ gateKind, inputId, decision: decisionOf(outcome, isAwayAnswer) });
    return outcome;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    await observation.error({ gateKind, inputId, message });
    throw error;
  } finally {
    away?.stop();
  }
}

async function waitFor(
  { runId, inputId, signal }: GateRequest,
  sessionId: string | undefined,
): Promise<GateOutcome> {
  if (sessionId !== undefined) return inputGate.waitWithChatRecovery({ sessionId, runId, inputId, signal });
  if (runId !== undefined) return inputGate.waitWithRecovery({ runId, inputId, signal });
  const answer = await inputGate.wait(inputId, signal);
  return answer === null ? { resolved: false, reason: 'aborted' } : { resolved: true, answer };
}

function decisionOf(outcome: GateOutcome, isAwayAnswer: boolean): string {
  if (!outcome.resolved) return outcome.reason;
  return isAwayAnswer ? 'answered_away_defaults' : 'answered';
}
