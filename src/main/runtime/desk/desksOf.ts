/*
 * Turns a task into the kinds of work whose tools it may use. The checks run from narrow to broad
 * and the first match returns, so a room's request wins over the agent's id, and the agent's id
 * over the task type.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { EVERY_ROOM, type Desk } from '#shared/tools/index.ts';

/** The kinds of work that a turn does. It can use the tools of each. */
export function desksOf(task: AgentTask): readonly Desk[] {
  const { agentId, roomScope, roomRequestKind, type, compiledSteps, researchMode, authoringSessionId } = task;
  if (roomScope) return [EVERY_ROOM.find((lane) => lane === roomRequestKind) ?? 'finite_preparation'];
  if (agentId.startsWith(PLANNER_ID_PREFIX)) return ['planner'];
  if (agentId.startsWith(AGENT_BUILDER_ID_PREFIX)) return ['agent_builder'];
  const research: readonly Desk[] = researchMode ? ['research'] : [];
  if (type === 'playbook-step') {
    // An empty list of steps counts as having no plan.
    return compiledSteps?.length ? ['run', ...research] : ['chat', 'errand', ...research];
  }
  return authoringSessionId ? ['chat', 'planner', ...research] : ['chat', ...research];
}
