import type { AuthoringEventPayload } from '#shared/schemas/authoringEvent.ts';
import { service } from './service.ts';

export interface RequiredTool {
  stepId: string;
  toolName: string;
  connectionId: string | null;
  kind: 'mcp' | 'builtin';
}

/** The sessions in which playbooks are written. */
export interface AuthoringTurns {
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

export const authoringTurns = service<AuthoringTurns>('the writing of playbooks');
