import type { AuthoringStepState } from './authoringState.ts';
import type { AuthoringFailureClass } from './failureHistory.ts';
import type { FieldSourcePolicy } from './toolContract.ts';
import type { ValidationEvidence } from './validationEvidence.ts';

/** The agent that the run of a step's test names. No engine executes such a run. */
export const STEP_TEST_AGENT_ID = '__authoring_test__';

export type DispatchMode =
  | 'live'
  | 'mocked'
  | 'skipped_event_only'
  | 'skipped_needs_confirm'
  | 'not_registered'
  | 'judgment_bound';

export type SkippedReason = 'event_only_tool' | 'requires_confirm_write';

/** Why an output does not look like what its step was meant to produce. */
export interface SemanticDiagnostic {
  code: string;
  message: string;
  stepId: string;
  toolName?: string | undefined;
  toolArgs?: Record<string, unknown> | undefined;
  expectedSignals?: string[] | undefined;
  observedResultSummary?: string | undefined;
  validatorName: string;
  severity: 'needs_review' | 'fail';
  coverage?: 'full' | 'partial' | 'none' | undefined;
}

/** Who can mend a failed call, and how. */
export interface FailureDiagnostic {
  class: AuthoringFailureClass;
  code: string;
  /** These three only of a `compile_miss`. */
  field?: string;
  sourcePolicy?: FieldSourcePolicy;
  repairTool?: string;
  repairHint: string;
  originalMessage: string;
}

export interface StepTestResult {
  runId: string;
  status: 'succeeded' | 'failed' | 'skipped';
  finalState: AuthoringStepState;
  /** The draft changed during the test, so the result does not count. */
  invalidatedByEdit: boolean;
  output?: unknown;
  outputHash?: string | undefined;
  latencyMs: number;
  dispatchMode: DispatchMode;
  errorMessage?: string | undefined;
  skippedReason?: SkippedReason | undefined;
  semanticDiagnostic?: SemanticDiagnostic | undefined;
  failureDiagnostic?: FailureDiagnostic | undefined;
  judgeVerdict?: ValidationEvidence['judge'];
  costUsd: number;
}
