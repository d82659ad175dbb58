import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { runStatus, stateMachine } from '../stateMachine.ts';

// Runs that reach their end without the agents' step loop.

export function enterRunning(runId: string): void {
  if (runStatus(runId) === 'running') return;
  stateMachine.transition(runId, 'running', { queuedAt: null, error: null, endTime: null });
}

export const storedEvents = (events: readonly AgentEvent[]): Record<string, unknown>[] =>
  events.map((event) => ({ ...event }));
