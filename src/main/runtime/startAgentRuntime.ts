import { agentRuntime } from '#main/contracts/agents.ts';
import { finalizationCritic } from '#main/contracts/finalizationCritic.ts';
import { patternMemory } from '#main/contracts/patternMemory.ts';
import { provide } from '#main/contracts/service.ts';
import { pruneStalePatterns } from '#main/knowledge/index.ts';
import { AgentRuntime } from './AgentRuntime.ts';
import { startForgettingTurns } from './chat/toldTurns.ts';
import { stopSavingAnswers } from './chat/unsavedAnswers.ts';
import { criticCall } from '#main/tools/index.ts';

/** Makes agents answer. What it returns stops their turns and waits for what they still write. */
export function startAgentRuntime(): () => Promise<void> {
  const runtime = new AgentRuntime();
  provide(agentRuntime, runtime);
  provide(patternMemory, { pruneStalePatterns });
  provide(finalizationCritic, { criticCall });
  const stopForgettingTurns = startForgettingTurns();
  return async () => {
    await runtime.shutdown();
    stopForgettingTurns();
    stopSavingAnswers();
  };
}
