import type { AgentEvent } from './agentEvent.ts';

interface ProgressFields {
  run_queued: { runId: string; queueDepth: number };
  run_retrying: { runId: string; attempt: number; delayMs: number; kind: 'rate-limit' | 'service' };
  step_started: { stepId: string; stepName: string; stepIndex: number };
  step_completed: { stepId: string; stepIndex: number; costUsd: number };
  step_failed: { stepId: string; error: string };
  /** The answer failed the run's checks and the agent works on. */
  step_retry: { reason: 'verifier_failed'; unmetCriteria: string[]; attempt: number; stepId: string };
  agent_event: { event: AgentEvent };
  awaiting_approval: {
    stepId: string;
    stepName: string;
    approvalMode?: string;
    stepIndex?: number;
    totalSteps?: number;
  };
  run_paused: { runId: string };
  run_cancelled: { runId: string };
  run_interrupted: { runId: string };
  run_completed: { runId: string; totalCost: number };
  run_failed: { runId: string; error: string };
}

export type RunProgressEventType = keyof ProgressFields;

/** What the execution engine reports of a run on the channel `run:<run id>`. */
export type RunProgressEvent = {
  [Type in RunProgressEventType]: { type: Type } & ProgressFields[Type];
}[RunProgressEventType];

/** After these a run does nothing more, for now or for good. */
export const RUN_STOPS: ReadonlySet<string> = new Set<RunProgressEventType>([
  'run_completed',
  'run_failed',
  'run_cancelled',
  'run_paused',
  'run_interrupted',
]);
