import type { AuthoringAgenda } from '#shared/schemas/authoringAgenda.ts';
import type { AuthoringEventPayload } from '#shared/schemas/authoringEvent.ts';
import { service } from './service.ts';

export interface RequiredTool {
  stepId: string;
  toolName: string;
  connectionId: string | null;
  kind: 'mcp' | 'builtin';
}

/** Begins the note, in a session's chat, of the schedule that the owner had chosen before the session began. */
export const CADENCE_PREFILL = '[cadence prefill]';

/** The sessions in which playbooks are written: what the planner is told of its own, and what it hears of a turn. */
export interface PlanAuthoring {
  /** Undefined for a session that cannot be read, and for one of the older kind. */
  computeAuthoringAgenda(authoringSessionId: string): AuthoringAgenda | undefined;
  /** The stored requirements, plan and compile result as a block of the prompt. */
  formatSemanticIrSessionSnapshot(authoringSessionId: string): string | undefined;
  /** The tools of the compiled steps as a section of the prompt; empty without any. */
  formatRequiredToolPromptSection(authoringSessionId: string): string;
  /** The offered tools as the agent of this id should see them. */
  applyAuthoringPlannerToolExposure<Tool extends { name: string }>(
    tools: Tool[],
    options: { agentId: string | undefined },
  ): Tool[];
  /** One complete set of requirements with its plan, as JSON. */
  readonly workedExample: string;
  /** One entry for each compiled step with a tool. */
  deriveRequiredToolManifest(authoringSessionId: string): RequiredTool[];
  /** The workspace's flag `authoring.single_bus`; undefined for a session that does not exist. */
  hasSingleBus(authoringSessionId: string): boolean | undefined;
  recordAndPublish(
    authoringSessionId: string,
    type: 'chat_message',
    payload: AuthoringEventPayload<'chat_message'>,
  ): void;
  recordDraftAttempt(attempt: {
    authoringSessionId: string;
    runId: string | undefined;
    /** The planner's finalizing call succeeded in this turn. */
    finalized: boolean;
  }): void;
  /** The owner has said yes to the planner's confirmation: a draft that waited for it may be compiled. */
  confirmDraft(authoringSessionId: string): void;
}

export const planAuthoring = service<PlanAuthoring>('the writing of playbooks');
