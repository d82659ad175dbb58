import type { FailureClass, RepairMode } from './toolContract.ts';

export type StrategySource = 'tool_contract' | 'workspace_learning' | 'taxonomy_default' | 'user_choice';
export type RepairOutcome = 'fixed' | 'still_failing' | 'escalated' | 'aborted';

/** One attempt to repair a failed step. Those of a step, in the order of their numbers, are its repair chain. */
export interface RepairEvent {
  eventId: string;
  runId: string;
  stepId: string;
  attemptNumber: number;
  failureClass: FailureClass;
  failureReason: string;
  /** The code of the tool's own failure mode that matched. */
  failureMode?: string | undefined;
  mode: RepairMode;
  strategy: string;
  strategySource: StrategySource;
  /** A question or an instruction for the owner. */
  userPrompt?: string | undefined;
  /** The step as the strategy rewrote it. */
  patchedStep?: Record<string, unknown> | undefined;
  /** Absent while the attempt is only proposed. */
  outcome?: RepairOutcome | undefined;
  outcomeAt?: string | undefined;
  startedAt: string;
}

/** What the failure advisor suggests when a tool keeps failing. */
export interface FallbackRecommendation {
  failedTool: string;
  reason: string;
  recommendation: string;
  suggestedTool?: string;
  suggestedActivation?: string;
}
