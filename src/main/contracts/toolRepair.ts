import type { FallbackRecommendation } from '#shared/schemas/fallbackRecommendation.ts';
import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

export interface AdvisorRequest {
  workspaceId: string;
  stepGoal: string;
  failedTool: string;
  errorMessage: string;
  toolsTriedThisStep: string[];
  availableTools: { name: string; description: string }[];
  reason: string;
}

type Recommendation = Pick<
  FallbackRecommendation,
  'recommendation' | 'suggestedTool' | 'suggestedActivation'
>;

export interface StrategyOutcome {
  outcome: 'still_failing' | 'escalated';
  reason?: string;
}

/** What to do when a tool keeps failing. */
export interface ToolRepair {
  /** Chooses how to go on after the failure; what it has to say to the model goes through `pushNotice`. */
  repairToolFailure(failure: {
    task: AgentTask;
    failedTool: string;
    errorMessage: string;
    unattended: boolean;
    pushNotice: (text: string) => void;
    /** Plans the step anew. */
    advisor: () => Promise<StrategyOutcome>;
  }): Promise<void>;
  /** Null without a model, without budget and when nothing helps. */
  suggestFallback(request: AdvisorRequest, signal: AbortSignal): Promise<Recommendation | null>;
}

export const toolRepair = service<ToolRepair>('the repair of failed steps');
