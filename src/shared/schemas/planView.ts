import type { StaleReason } from './authoringStepState.ts';
import type { CompileConvergenceExceededPayload } from './compileEvents.ts';
import type { StepInputSource } from './physicalStep.ts';
import type { PromoteReadiness } from './promoteReadiness.ts';

export type PlanStepStatus = 'planned' | 'testing' | 'ready' | 'needs_fix';

export interface CompletionCheck {
  label: string;
  blocking: boolean;
}

/** A field is there only when it has a value. */
export interface PlanStepDetail {
  outputKind?: string;
  outputKey?: string;
  outputFields?: { name: string; type: string; required: boolean }[];
  outputFieldsSource?: string;
  completionGuidance?: string[];
  allowedTools?: string[];
  instructions?: string;
  rationale?: string;
  riskLevel?: string;
  approvalRequired?: boolean;
  /** Its tool is not known to be harmless, so a real test needs the owner's word. */
  writes?: boolean;
  /** On an approval gate: the key of the step that it guards. */
  approvalTarget?: string;
  successCriteria?: string[];
  completionChecks?: CompletionCheck[];
  stepType?: string;
  /** Absent on a step that the compiler or the owner added, which is no operation of the plan. */
  operationType?: string;
  actionType?: string;
  connectionId?: string;
  staticInputs?: Record<string, unknown>;
  inputSources?: StepInputSource[];
  onEmpty?: string;
}

/** One card of the plan. An approval gate has a card too, but no step row: it cannot be tested. */
export interface PlanStepView {
  key: string;
  label: string;
  toolName?: string;
  status: PlanStepStatus;
  /** `validated`: from a step row, tested or not. */
  origin: 'validated' | 'compiled' | 'semantic';
  staleReason?: StaleReason;
  detail?: PlanStepDetail;
  dependsOn: string[];
}

export interface PlanInputView {
  name: string;
  description?: string;
  sample?: string;
}

export interface PlanOutputView {
  label: string;
  kind: string;
}

export interface CompileQuestionView {
  id: string;
  prompt: string;
  operationId?: string;
}

/** One thing that the session waits for from the owner. */
export type PendingInputEntry = { id: string } & (
  | { kind: 'chat_gate'; inputId: string; panelType: string; props: Record<string, unknown> }
  | { kind: 'stage_gate'; gate: 'draft' }
  | { kind: 'step_review'; compileSessionId: string; stepId: string }
  | {
      kind: 'convergence';
      compileSessionId: string;
      stepId: string;
      reason?: CompileConvergenceExceededPayload['reason'];
      costUsd?: number;
      attempts?: number;
      recentFailureClasses?: string[];
    }
  | { kind: 'compile_question'; questionId: string; prompt: string }
);

/** What the authoring screens draw a session from. */
export interface PlanView extends Pick<PromoteReadiness, 'cta' | 'ctaLabel'> {
  steps: PlanStepView[];
  inputs: PlanInputView[];
  output: PlanOutputView;
  compileQuestions: CompileQuestionView[];
  pendingInput: PendingInputEntry[];
}

/** A call that a rehearsal held back. */
export interface RehearsedAct {
  toolName: string;
  args: Record<string, unknown>;
  connectionName?: string;
  integrationId?: string;
  /** What the ids in the arguments stand for. */
  known?: { names: Record<string, string> };
}

export type OutputPreview =
  /** What a rehearsal of the draft as it stands has made from real data. */
  | { kind: 'rehearsed'; runId: string; text: string; acts: RehearsedAct[]; lastUpdated: string }
  | {
      kind: 'preview';
      payload: { format: string; destination: string; description: string; skeletonContent: string };
      lastUpdated: string;
    }
  /** What the latest test that passed gave. */
  | { kind: 'fallback'; stepId: string; outputs?: unknown; lastUpdated: string | null }
  | { kind: 'none' };

export interface OutputPreviewResult {
  ran: boolean;
  recordCount: number;
  skippedReason?: 'no_compose_step' | 'provider_error';
}
