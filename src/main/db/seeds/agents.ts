import { and, count, eq, notLike } from 'drizzle-orm';
import {
  AGENT_BUILDER_TEMPLATE,
  agentBuilderAgentId,
  type AgentTemplate,
  DEFAULT_STARTER_AGENTS,
  PLANNER_AGENT_TEMPLATE,
  plannerAgentId,
} from '#shared/agentTemplates.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { getDb } from '../connection/current.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { agents } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

/** Leaves an agent that is there as the owner has made it. */
function addAgent(db: QueryBuilder, workspaceId: string, id: string, template: AgentTemplate): void {
  db.insert(agents)
    .values({ ...template, id, workspaceId, createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
}

export const seedPlannerAgent = (db: QueryBuilder, workspaceId: string): void =>
  addAgent(db, workspaceId, plannerAgentId(workspaceId), PLANNER_AGENT_TEMPLATE);

export const seedAgentBuilderAgent = (db: QueryBuilder, workspaceId: string): void =>
  addAgent(db, workspaceId, agentBuilderAgentId(workspaceId), AGENT_BUILDER_TEMPLATE);

/** Gives a workspace without agents of its own some to work with. */
export function seedDefaultStarterAgents(db: QueryBuilder, workspaceId: string): void {
  const own = db
    .select({ count: count() })
    .from(agents)
    .where(
      and(
        eq(agents.workspaceId, workspaceId),
        notLike(agents.id, `${PLANNER_ID_PREFIX}%`),
        notLike(agents.id, `${AGENT_BUILDER_ID_PREFIX}%`),
      ),
    )
    .get();
  if (own && own.count > 0) return;
  for (const template of DEFAULT_STARTER_AGENTS) {
    addAgent(db, workspaceId, `${template.id}-${workspaceId}`, template);
  }
}

/** The id of the workspace's planner, which is there afterwards. */
export function ensurePlannerAgent(workspaceId: string): string {
  seedPlannerAgent(getDb(), workspaceId);
  return plannerAgentId(workspaceId);
}

/** The id of the workspace's agent builder, which is there afterwards. */
export function ensureAgentBuilderAgent(workspaceId: string): string {
  seedAgentBuilderAgent(getDb(), workspaceId);
  return agentBuilderAgentId(workspaceId);
}
