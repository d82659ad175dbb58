import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, playbooks } from '#main/db/index.ts';

/** The form that the playbook asks for: of the task's own step, else of the whole result. */
export function declaredFormat({ type, playbookId, stepId }: AgentTask): string | undefined {
  if (type !== 'playbook-step' || !playbookId) return undefined;
  const { steps, finalOutput, id } = playbooks;
  const playbook = getDb().select({ steps, finalOutput }).from(playbooks).where(eq(id, playbookId)).get();
  const step = playbook?.steps?.find((candidate) => candidate.id === stepId);
  return step?.outputFormat ?? playbook?.finalOutput?.format;
}
