import type { ReactNode } from 'react';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import type { SessionRequirements } from '#shared/schemas/sessionRequirements.ts';

/** Why a step's latest test failed. */
export interface StepFailure {
  stepId: string;
  message: string;
  /** There when a repair was proposed, which the owner may accept. */
  repairEventId?: string;
  failureClass?: string;
}

export interface StepTestOptions {
  sampleInputs?: Record<string, unknown>;
  /** Only from "Run for real". */
  confirmWrite?: boolean;
}

/** The steps of a draft and all that the owner can do about them. */
export interface JobStepTrack {
  mode: 'test';
  /** Without the demoted ones. */
  steps: AuthoringStepStateRecord[];
  testingInFlight: ReadonlySet<string>;
  /** Steps whose test would write, and which wait for the owner's word. */
  needsConfirmFor: ReadonlySet<string>;
  sampleInputs: SessionRequirements['inputs'];
  compilationErrors: CompilationError[];
  latestFailures: StepFailure[];
  isTestable: boolean;
  onTestStep: (stepId: string, mode: 'real' | 'mock', options?: StepTestOptions) => void;
  onTestGraphPrefix: (stepId: string) => void;
  onAcknowledgeSkip: (stepId: string) => void;
  onAcceptRepair: (stepId: string, repairEventId: string) => void;
  onDeclineRepair: (stepId: string, repairEventId: string) => void;
  onFixInChat: (stepId: string, errors: CompilationError[]) => void;
  onFixStepFailure: (failure: { stepId: string; toolName?: string; lastTestRunId?: string }) => void;
  onAlternativeApplied: (stepId: string) => void;
  /** Opens the question whether the step's test may write. */
  onRequestConfirm: (stepId: string) => void;
  onCancelConfirm: (stepId: string) => void;
  onRemoveStep: (stepId: string) => void;
  isRepairPending: boolean;
  repairTargetStepId: string | null;
  alternativesSessionId: string;
  alternativesWorkspaceId: string;
  alternativesRevision: number;
  pendingAlternativesStepId: string | null;
  onClearPendingAlternatives: () => void;
  compileAgentManaged: boolean;
  sessionPromoted: boolean;
  pendingFocusedStepId: string | null;
  onClearPendingFocusedStepId: () => void;
}

/** What the Plan tab's list is given. */
export interface StepListProps {
  /** Every card of the plan, also those without a step row. */
  planSteps: PlanStepView[];
  track: JobStepTrack;
  onAskAboutStep: (step: PlanStepView) => void;
}

/** What the Flow tab is given. */
export interface WorkflowFlowProps extends StepListProps {
  workspaceId: string;
  authoringSessionId: string;
  revision: number;
  /** Stands at the left of the canvas's bar. */
  schedule?: ReactNode;
  /** Whether the conversation has made way for the canvas, and what switches that. */
  focus?: boolean;
  onFocus?: () => void;
  /** A step to open in the inspector's setup view; every new object is a new request. */
  editRequest: { stepKey: string } | null;
  /** Shows the Plan tab with this step in focus. */
  onOpenInPlan: (stepKey: string) => void;
}
