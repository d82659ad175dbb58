import { vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { runMemory } from '#main/knowledge/index.ts';
import { AgentRuntime, agentRuntime } from '#main/runtime/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { createExecutionEngine, type RecoverableEngine } from './createExecutionEngine.ts';
import { startOwnerGates } from './startOwnerGates.ts';

/** Engine, agents and questions as the application starts them. After `stop()` a second one is the next process. */
export function startRealEngine(): { engine: RecoverableEngine; stop: () => Promise<void> } {
  withoutRunReports();
  const createRuntime = () => new AgentRuntime();
  const runtime = createRuntime();
  const engine = createExecutionEngine({ createRuntime });
  const takeBack = [startOwnerGates(), standIn(agentRuntime, runtime), provide(executionEngine, engine)];
  return {
    engine,
    async stop() {
      await engine.shutdown();
      await runtime.shutdown();
      for (const undo of takeBack) undo();
    },
  };
}

/** The summary and the card of a finished run would take the answers that a test has scripted for its agents. */
export function withoutRunReports(): void {
  vi.stubEnv('TAVRIN_DISABLE_RUN_SUMMARY', '1');
  vi.stubEnv('TAVRIN_DISABLE_PUBLISHER_FEED', '1');
  vi.spyOn(runMemory, 'summarizeRunCompletion').mockResolvedValue();
  vi.spyOn(runMemory, 'captureCorrection').mockReturnValue();
}
