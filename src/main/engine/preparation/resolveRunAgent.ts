/*
 * Picks one agent for a run and returns its id and name. The agent named in the request comes
 * first, then the playbook's saved one if it may execute, then the workspace's first active agent.
 * Only the chosen id is looked up, so a failed look-up does not move on to the next candidate.
 */
import { and, eq } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import type { PlaybookCopy, RunPreparationRequest } from './request.ts';
import { executableDefault, firstActiveAgent, isAuthoringOnly } from './validation/playbookAgent.ts';

const log = createLogger('run-preparation');

/** Who carries the run out. An agent that was named or saved works whatever its status. */
export function resolveRunAgent(
  { agentId, workspaceId }: Pick<RunPreparationRequest, 'agentId' | 'workspaceId'>,
  { id: playbookId, defaultAgentId }: Pick<PlaybookCopy, 'id' | 'defaultAgentId'>,
): { id: string; name: string } {
  // A named authoring agent is refused outright, while a saved one is passed over below.
  if (agentId && isAuthoringOnly(agentId)) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'Authoring agents cannot execute workflows. Choose an execution teammate or the workspace assistant.',
    );
  }
  const requested = agentId || executableDefault(defaultAgentId) || firstActiveAgent(workspaceId)?.id;
  // Logged before the check for an empty result, so the entry also appears when no replacement was
  // found; `agentId` is null then.
  if (!agentId && defaultAgentId && requested !== defaultAgentId) {
    log.warn(
      { playbookId, savedAgentId: defaultAgentId, agentId: requested ?? null },
      'Repaired authoring-only workflow runner for this run',
    );
  }
  if (!requested) {
    throw new Error('No agentId provided, playbook has no defaultAgentId, and no active agents exist');
  }
  // The assistant's name comes from a constant, so it needs no row in `agents`.
  if (requested === DEFAULT_ASSISTANT_AGENT_ID) {
    return { id: requested, name: DEFAULT_ASSISTANT_AGENT_NAME };
  }
  // The workspace is part of the condition: an id that belongs to another workspace ends as not
  // found.
  const agent = getDb()
    .select({ id: agents.id, name: agents.name })
    .from(agents)
    .where(and(eq(agents.id, requested), eq(agents.workspaceId, workspaceId)))
    .get();
  if (!agent) throw new Error(`Agent ${requested} not found in this project`);
  return agent;
}
