import type { StepResult } from '#main/contracts/agents.ts';
import type { agentExecutionAttempts } from '#main/db/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

export type AttemptRow = typeof agentExecutionAttempts.$inferSelect;

/** One call of an agent backend for one step of a run. */
export interface PreparedAttempt {
  id: string;
  runId: string;
  stepId: string;
  correlationId: string;
}

export interface EventEnvelope {
  attemptId: string;
  runId: string;
  stepId: string;
  correlationId: string;
  /** From 1, without gaps, so that a viewer can tell a gap from a repeat. */
  sequence: number;
  event: AgentEvent;
}

export interface AgentBackend {
  describeCapabilities(): Readonly<Record<string, boolean>>;
  execute(
    prepared: PreparedAttempt,
    host: { emit: (event: AgentEvent) => void },
    signal?: AbortSignal,
  ): Promise<StepResult>;
  /** Resolves once the attempt has stopped. */
  cancel(attemptId: string): Promise<void>;
}

export const ABORTED_BEFORE_START = 'Agent execution aborted before start';
