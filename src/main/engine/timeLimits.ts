import type { EngineContext } from './EngineContext.ts';

// The owner's time to answer does not count towards the limits of the run and its step.

export function pauseTimeLimits({ registers }: EngineContext, runId: string): void {
  registers.stepTimeouts.get(runId)?.pause();
  registers.runTimeouts.get(runId)?.pause();
}

export function resumeTimeLimits({ registers }: EngineContext, runId: string): void {
  registers.stepTimeouts.get(runId)?.resume();
  registers.runTimeouts.get(runId)?.resume();
}

export function clearTimeLimits({ registers }: EngineContext, runId: string): void {
  for (const limits of [registers.stepTimeouts, registers.runTimeouts]) {
    limits.get(runId)?.clear();
    limits.delete(runId);
  }
}
