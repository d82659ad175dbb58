import { agentRuntime } from '#main/contracts/agents.ts';
import { patternMemory } from '#main/contracts/patternMemory.ts';
import { provide } from '#main/contracts/service.ts';
import { pruneStalePatterns } from '#main/knowledge/index.ts';
import { AgentRuntime } from './AgentRuntime.ts';
import { startForgettingTurns } from './chat/toldTurns.ts';
import { stopSavingAnswers } from './chat/unsavedAnswers.ts';

/** Makes agents answer. What it returns stops their turns and waits for what they still write. */
export function startAgentRuntime(): () => Promise<void> {
  const runtime = new AgentRuntime();
  provide(agentRuntime, runtime);
  provide(patternMemory, { pruneStalePatterns });
  const stopForgettingTurns = startForgettingTurns();
  return async () => {
    await runtime.shutdown();
    stopForgettingTurns();
    stopSavingAnswers();
  };
}
