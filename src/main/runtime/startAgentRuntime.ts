/*
 * Opens the agent runtime together with the services around it, and hands back one function that
 * takes them down in a fixed order.
 */
import { patternMemory } from '#main/contracts/patternMemory.ts';
import { provide } from '#main/contracts/service.ts';
import { pruneStalePatterns } from '#main/knowledge/index.ts';
import { startRememberingMissed } from './chat/memory/missedExchanges.ts';
import { startForgettingTurns } from './chat/toldTurns.ts';
import { stopSavingAnswers } from './chat/unsavedAnswers.ts';
import { agentRuntime } from './theRuntime.ts';

/** Makes agents answer. What it returns stops their turns and waits for what they still write. */
export function startAgentRuntime(): () => Promise<void> {
  agentRuntime.open();
  provide(patternMemory, { pruneStalePatterns });
  const stopForgettingTurns = startForgettingTurns();
  const stopRemembering = startRememberingMissed();
  return async () => {
    stopRemembering();
    // Remembering has already stopped here, while what the two calls below end stays active until
    // shutdown has resolved.
    await agentRuntime.shutdown();
    stopForgettingTurns();
    stopSavingAnswers();
  };
}
