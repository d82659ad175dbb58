import { and, eq } from 'drizzle-orm';
import { agents, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentCreate, AgentUpdate } from '#shared/schemas/agent.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { newestRuns } from '../newestRuns.ts';

export type Agent = typeof agents.$inferSelect;

export interface AgentLastRun {
  id: string;
  agentId: string;
  status: (typeof workflowRuns.$inferSelect)['status'];
  playbookName: string;
  startTime: string;
  endTime: string | null;
  cost: number;
  /** All is done but what waits for the owner's yes. */
  hasHeldBack: boolean;
}

/** The owner's own agents, each with what it did last. */
export function listAgents(workspaceId: string): (Agent & { lastRun: AgentLastRun | null })[] {
  const rows = getDb()
    .select()
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all()
    .filter(({ id }) => !isSystemAgentId(id));
  const lastRuns = new Map<string, AgentLastRun>();
  const ids = rows.map(({ id }) => id);
  for (const { playbookId: _, ...run } of newestRuns(workspaceId, workflowRuns.agentId, ids)) {
    if (!lastRuns.has(run.agentId)) lastRuns.set(run.agentId, run);
  }
  return rows.map((agent) => ({ ...agent, lastRun: lastRuns.get(agent.id) ?? null }));
}

/** Null as well when the agent belongs to another workspace than the one given. */
export function getAgent(id: string, workspaceId?: string): Agent | null {
  const inWorkspace = workspaceId === undefined ? undefined : eq(agents.workspaceId, workspaceId);
  return (
    getDb()
      .select()
      .from(agents)
      .where(and(eq(agents.id, id), inWorkspace))
      .get() ?? null
  );
}

export function createAgent(agent: AgentCreate): Agent {
  return getDb()
    .insert(agents)
    .values({ ...agent, id: generateId(), createdAt: timestamp() })
    .returning()
    .get();
}

export function updateAgent({ id, ...changes }: AgentUpdate): Agent {
  if (Object.values(changes).some((value) => value !== undefined)) {
    const { linkedGuidelines, linkedContextFiles } = changes;
    // The same documents may stand in a third list, through which one that was unlinked would still be read.
    const linkedKnowledgeDocIds =
      linkedGuidelines &&
      linkedContextFiles &&
      getAgent(id)?.linkedKnowledgeDocIds.filter((doc) =>
        [...linkedGuidelines, ...linkedContextFiles].includes(doc),
      );
    getDb()
      .update(agents)
      .set({ ...changes, linkedKnowledgeDocIds })
      .where(eq(agents.id, id))
      .run();
  }
  const agent = getAgent(id);
  // Told, so that nobody takes the edits for saved.
  if (!agent) throw new ServiceError('NOT_FOUND', 'Agent not found');
  return agent;
}
