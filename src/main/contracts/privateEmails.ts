import type { AgentTask } from './agents.ts';
import { service } from './service.ts';

export interface PrivateEmails {
  /** The whole prompt of a private e-mail task. Fails when the task is no longer valid. */
  buildEmailPrompt(scope: NonNullable<AgentTask['emailScope']>): string;
  /** The step with nothing left but its scope. Fails likewise. */
  restrictEmailTask(task: AgentTask & Required<Pick<AgentTask, 'emailScope'>>): AgentTask;
}

export const privateEmails = service<PrivateEmails>('private e-mail drafts');
