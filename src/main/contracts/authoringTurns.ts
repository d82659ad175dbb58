import { service } from './service.ts';

export interface RequiredTool {
  stepId: string;
  toolName: string;
  connectionId: string;
  kind: 'mcp' | 'builtin';
}

/** The sessions in which playbooks are written. */
export interface AuthoringTurns {
  /** One entry for each compiled step with a tool. */
  deriveRequiredToolManifest(authoringSessionId: string): RequiredTool[];
  /** The workspace's flag `authoring.single_bus`; undefined for a session that does not exist. */
  hasSingleBus(authoringSessionId: string): boolean | undefined;
  recordAndPublish(authoringSessionId: string, type: 'chat_message', payload: Record<string, unknown>): void;
  /** Steps of the session that are not demoted. */
  countDraftedSteps(authoringSessionId: string): number;
  recordDraftAttempt(attempt: {
    authoringSessionId: string;
    runId: string | undefined;
    /** The planner's finalizing call succeeded in this turn. */
    finalized: boolean;
    stepCount: number;
  }): void;
}

export const authoringTurns = service<AuthoringTurns>('the writing of playbooks');
