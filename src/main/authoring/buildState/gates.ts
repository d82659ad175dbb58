import type { GateOutcome } from '#main/contracts/inputGates.ts';
import { timestamp } from '#main/db/index.ts';
import { inputGate } from '#main/engine/index.ts';
import type { CompileStepReviewDecision } from '#shared/schemas/compileEvents.ts';
import { transitionSessionState, updateLiveBuild } from './compileSessions.ts';

const reviewInputId = (buildId: string, stepId: string) => `compile-review:${buildId}:${stepId}`;
const plannerResumeInputId = (buildId: string, stepId: string) => `compile-planner:${buildId}:${stepId}`;
const convergenceInputId = (buildId: string, stepId: string) => `compile-convergence:${buildId}:${stepId}`;

const GATES = {
  awaiting_review: reviewInputId,
  awaiting_planner: plannerResumeInputId,
  awaiting_user_decision: convergenceInputId,
};
type Gate = keyof typeof GATES;

/** The time that a build has worked; waiting for somebody does not count. */
export class ActiveTimeClock {
  private readonly compileSessionId: string;
  private countedMs = 0;
  private runningSince: number | null = Date.now();

  constructor(compileSessionId: string) {
    this.compileSessionId = compileSessionId;
  }

  get elapsedMs(): number {
    return this.countedMs + Math.max(0, Date.now() - (this.runningSince ?? Infinity));
  }

  pause(): void {
    this.countedMs = this.elapsedMs;
    this.runningSince = null;
    updateLiveBuild(this.compileSessionId, {
      wallClockElapsedMs: this.countedMs,
      wallClockPausedAt: timestamp(),
    });
  }

  resume(): void {
    this.runningSince ??= Date.now();
    updateLiveBuild(this.compileSessionId, { wallClockPausedAt: null });
  }
}

/**
 * Answers are not stored, so the gate is listened at before `announce` tells anybody of it: whoever answers at once
 * is heard.
 */
export async function waitAtGate(
  gate: Gate,
  { compileSessionId, stepId }: { compileSessionId: string; stepId: string },
  wait: { signal: AbortSignal; clock: ActiveTimeClock; timeoutMs: number; announce: () => void },
): Promise<GateOutcome> {
  const { signal, clock, timeoutMs } = wait;
  if (signal.aborted || !transitionSessionState(compileSessionId, gate, { currentStepId: stepId })) {
    return { resolved: false, reason: 'aborted' };
  }
  clock.pause();
  const waiting = inputGate.waitForOutcome({
    inputId: GATES[gate](compileSessionId, stepId),
    signal,
    timeoutMs,
  });
  wait.announce();
  const outcome = await waiting;
  // An answer and a cancel can come in one turn of the event loop.
  if (signal.aborted) return { resolved: false, reason: 'aborted' };
  clock.resume();
  transitionSessionState(compileSessionId, 'running');
  return outcome;
}

/** The state changes before the burst wakes, so that a second answer is refused. False when nobody waits. */
function wake(gate: Gate, compileSessionId: string, stepId: string, answer: string): boolean {
  const inputId = GATES[gate](compileSessionId, stepId);
  if (!inputGate.hasPending(inputId)) return false;
  transitionSessionState(compileSessionId, 'running');
  return inputGate.provide(inputId, answer);
}

export interface ReviewAnswer {
  decision: CompileStepReviewDecision;
  alternativeId?: string | undefined;
  note?: string | undefined;
}

export function resolveStepReviewWake({
  compileSessionId,
  stepId,
  ...answer
}: ReviewAnswer & { compileSessionId: string; stepId: string }): void {
  wake('awaiting_review', compileSessionId, stepId, JSON.stringify(answer));
}

/** Harmless when the build does not wait for the planner about this step. */
export function wakeCompileAfterPlanner(compileSessionId: string, stepId: string, outcome: string): void {
  wake('awaiting_planner', compileSessionId, stepId, outcome);
}

export function transitionAfterConvergence(
  compileSessionId: string,
  stepId: string,
  decision: 'skip' | 'edit' | 'keep_trying',
): void {
  wake('awaiting_user_decision', compileSessionId, stepId, decision);
}
