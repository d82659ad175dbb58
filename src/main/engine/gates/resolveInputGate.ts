import { executionEngine } from '#main/contracts/engine.ts';
import type { GateOutcome, GateRequest } from '#main/contracts/inputGates.ts';
import { isDbAvailable } from '#main/db/index.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { chatGateStore } from './chatGateStore.ts';
import { inputGate } from './InputGate.ts';
import { observeBefore } from '#main/runtime/index.ts';

/** Waits for the owner's answer to a question that has been shown. */
export async function resolveInputGate(request: GateRequest): Promise<GateOutcome> {
  const { workspaceId, runId, gateKind, inputId, signal, emit } = request;
  const isQueuedRun = runId !== undefined && isDbAvailable() && isQueuedRoomRun(runId);
  const sessionId = isQueuedRun ? undefined : request.sessionId;
  // Its answer will be a run command: what was stored for the chat would wait for ever.
  if (isQueuedRun) chatGateStore.withdraw(inputId);

  // Before anything is awaited: an answer may come as soon as the window has seen the question.
  const waiting = waitFor(request, sessionId);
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
    if (sessionId !== undefined && !outcome.resolved) {
      emit?.({ type: 'ui_panel_resolved', inputId, reason: outcome.reason });
    }
    const decision = outcome.resolved ? 'answered' : outcome.reason;
    await observation.after({ gateKind, inputId, decision });
    return outcome;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    await observation.error({ gateKind, inputId, message });
    throw error;
  }
}

function waitFor(
  { runId, inputId, signal }: GateRequest,
  sessionId: string | undefined,
): Promise<GateOutcome> {
  if (sessionId !== undefined) return inputGate.waitWithChatRecovery({ sessionId, runId, inputId, signal });
  if (runId !== undefined) return inputGate.waitWithRecovery({ runId, inputId, signal });
  return inputGate.waitForOutcome({ inputId, signal });
}
