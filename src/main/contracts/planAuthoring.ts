import type { AuthoringAgenda } from '#shared/schemas/authoringAgenda.ts';
import { service } from './service.ts';

export interface AuthoringStep {
  stepId: string;
  name: string;
  state: string;
}

/** Begins the note, in a session's chat, of the schedule that the owner had chosen before the session began. */
export const CADENCE_PREFILL = '[cadence prefill]';

/** What the planner is told of the session in which it writes a playbook. */
export interface PlanAuthoring {
  /** Undefined for a session that cannot be read, and for one of the older kind. */
  computeAuthoringAgenda(authoringSessionId: string): AuthoringAgenda | undefined;
  /** The stored requirements, plan and compile result as a block of the prompt. */
  formatSemanticIrSessionSnapshot(authoringSessionId: string): string | undefined;
  /** The tools of the compiled steps as a section of the prompt; empty without any. */
  formatRequiredToolPromptSection(authoringSessionId: string): string;
  /** In the order of the plan. */
  listSteps(authoringSessionId: string): AuthoringStep[];
  /** The offered tools as the agent of this id should see them. */
  applyAuthoringPlannerToolExposure<Tool extends { name: string }>(
    tools: Tool[],
    options: { agentId: string | undefined },
  ): Tool[];
  /** One complete set of requirements with its plan, as JSON. */
  readonly workedExample: string;
}

export const planAuthoring = service<PlanAuthoring>('the writing of playbooks');
