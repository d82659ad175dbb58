/*
 * Wraps an agent runtime as a backend whose attempts can be cancelled by id. While a step runs,
 * execute keeps it in a map and relays the run channel's events to the host; cancel aborts that
 * entry and waits until execute has cleaned up.
 */
import type { AgentRuntime, AgentTask } from '#main/contracts/agents.ts';
import { runChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { ABORTED_BEFORE_START, type AgentBackend } from './attempts.ts';
import { followSignal } from './followSignal.ts';

export const TAVRIN_BACKEND_CAPABILITIES = Object.freeze({
  streamsEvents: true,
  cancels: true,
  asksOwner: true,
  resumesFromHistory: true,
  resumesFromCheckpoint: false,
});

/** Carries out one task with the application's own agents. */
export function createTavrinBackend(runtime: AgentRuntime, nativeTask: AgentTask): AgentBackend {
  const live = new Map<string, { abort: AbortController; ended: Promise<void> }>();

  return {
    describeCapabilities: () => TAVRIN_BACKEND_CAPABILITIES,

    async execute({ id }, host, signal) {
      if (live.has(id)) throw new Error('Agent attempt is already executing');
      // An already aborted signal fires no further abort event, so followSignal would not pass it
      // on.
      if (signal?.aborted) throw new Error(ABORTED_BEFORE_START);
      const { abort, unfollow } = followSignal(signal);
      const { promise: ended, resolve: end } = Promise.withResolvers<void>();
      live.set(id, { abort, ended });
      const channel = runChannel(nativeTask.runId ?? '');
      const relay = (event: AgentEvent) => {
        if (!abort.signal.aborted) host.emit(event);
      };
      runtime.on(channel, relay);
      try {
        return await runtime.executeStep(nativeTask, abort.signal);
      } finally {
        runtime.off(channel, relay);
        unfollow();
        live.delete(id);
        end();
      }
    },

    async cancel(attemptId) {
      const execution = live.get(attemptId);
      execution?.abort.abort('host_cancelled');
      // Settles in execute's finally, whether the step returned or threw, and so never rejects
      // with the step's error.
      await execution?.ended;
    },
  };
}
