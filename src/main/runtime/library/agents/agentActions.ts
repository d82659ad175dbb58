import { and, eq, inArray } from 'drizzle-orm';
import { desktop } from '#main/contracts/desktop.ts';
import { agents, chatSessions, getDb, playbooks, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { writeWhereChosen } from '#main/documents/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { getAgent, type Agent } from './agents.ts';

const refusal = (message: string) => new ServiceError('PRECONDITION_FAILED', message);

function requireOwnAgent(id: string): Agent {
  const agent = isSystemAgentId(id) ? null : getAgent(id);
  if (!agent) throw new ServiceError('NOT_FOUND', 'Agent not found');
  return agent;
}

/** Null allows every group of connections. */
export function setAgentSkills(id: string, enabledSkills: string[] | null): void {
  // An empty list is read as "every group", the opposite of what switching the last one off asks for.
  if (enabledSkills?.length === 0) throw refusal('Keep at least one skill group on.');
  requireOwnAgent(id);
  getDb().update(agents).set({ enabledSkills }).where(eq(agents.id, id)).run();
}

/** The copy has every limit of the original. */
export function duplicateAgent(id: string): Agent {
  const agent = requireOwnAgent(id);
  const origin = { createdAt: timestamp(), createdBySessionId: null, createdByRunId: null };
  return getDb()
    .insert(agents)
    .values({ ...agent, ...origin, id: generateId(), name: `${agent.name} (copy)` })
    .returning()
    .get();
}

/** Its runs and chats stay. One that work depends on is refused: that work would fail unattended. */
export function deleteAgent(id: string): void {
  const { name, workspaceId } = requireOwnAgent(id);
  getDb().transaction(
    (tx) => {
      const workflows = tx
        .select({
          id: playbooks.id,
          name: playbooks.name,
          lead: playbooks.defaultAgentId,
          helpers: playbooks.collaboratorAgentIds,
        })
        .from(playbooks)
        .where(eq(playbooks.workspaceId, workspaceId))
        .all();
      const led = workflows.find(({ lead }) => lead === id);
      if (led) {
        throw refusal(`${name} runs "${led.name}". Delete that workflow first, or make ${name} inactive.`);
      }
      const isAtWork = and(
        eq(workflowRuns.agentId, id),
        inArray(workflowRuns.status, [...ACTIVE_RUN_STATUSES]),
      );
      if (tx.select({ id: workflowRuns.id }).from(workflowRuns).where(isAtWork).get()) {
        throw refusal(`${name} has a run in progress. Let it finish or cancel it first.`);
      }
      for (const workflow of workflows.filter(({ helpers }) => helpers?.includes(id))) {
        const collaboratorAgentIds = workflow.helpers?.filter((helper) => helper !== id);
        tx.update(playbooks).set({ collaboratorAgentIds }).where(eq(playbooks.id, workflow.id)).run();
      }
      tx.update(todos).set({ assignedAgentId: null }).where(eq(todos.assignedAgentId, id)).run();
      tx.update(chatSessions).set({ agentId: null }).where(eq(chatSessions.agentId, id)).run();
      tx.delete(agents).where(eq(agents.id, id)).run();
    },
    { behavior: 'immediate' },
  );
}

/** Writes the stored agent where the owner says. False when he closes the dialog instead. */
export async function exportAgent(id: string): Promise<boolean> {
  const agent = requireOwnAgent(id);
  const path = await desktop.pickSavePath({
    title: 'Export agent',
    // A slash in the name would lead the dialog to another folder.
    defaultName: `${agent.name.replaceAll(/[\s/\\]+/g, '-').toLowerCase()}-agent.json`,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  });
  if (path === null) return false;
  await writeWhereChosen(path, 'json', JSON.stringify(agent, null, 2));
  return true;
}
