import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

export interface PrivateEmails {
  /** The whole prompt of a private e-mail task. Fails when the task is no longer valid. */
  buildEmailPrompt(scope: NonNullable<AgentTask['emailScope']>): string;
}

export const privateEmails = service<PrivateEmails>('private e-mail drafts');
