import type { EngineContext } from './EngineContext.ts';
import { withWaitingRuns } from './queue/capacity.ts';

// The owner's time to answer does not count towards the limits of the run and its step, nor of a run that waits for it.

export function pauseTimeLimits({ registers }: EngineContext, runId: string): void {
  for (const id of withWaitingRuns(runId)) {
    registers.stepTimeouts.get(id)?.pause();
    registers.runTimeouts.get(id)?.pause();
  }
}

export function resumeTimeLimits({ registers }: EngineContext, runId: string): void {
  for (const id of withWaitingRuns(runId)) {
    registers.stepTimeouts.get(id)?.resume();
    registers.runTimeouts.get(id)?.resume();
  }
}

export function clearTimeLimits({ registers }: EngineContext, runId: string): void {
  for (const limits of [registers.stepTimeouts, registers.runTimeouts]) {
    limits.get(runId)?.clear();
    limits.delete(runId);
  }
}
