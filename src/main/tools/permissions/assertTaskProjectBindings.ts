import { eq } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { AgentTask } from '#main/contracts/agents.ts';
import {
  agents,
  artifacts,
  authoringSessions,
  chatSessions,
  getDb,
  knowledgeDocs,
  playbooks,
  workflowRuns,
} from '#main/db/index.ts';

type OwnedTable = SQLiteTable & { id: SQLiteColumn; workspaceId: SQLiteColumn };

function pageBinding(page: AgentTask['pageContext']): [string, OwnedTable, string | undefined][] {
  switch (page?.entityType) {
    case 'artifact':
      return [['Document', artifacts, page.entityId]];
    case 'context_file':
    case 'guideline':
      return [['Knowledge document', knowledgeDocs, page.entityId]];
    default:
      return [];
  }
}

/**
 * Refuses a turn that names anything of another workspace, so that no id that it was handed leads to another
 * project's data. What does not exist passes: that is for the code that uses it.
 */
export function assertTaskProjectBindings(task: AgentTask): void {
  const bindings: [string, OwnedTable, string | undefined][] = [
    ['Agent', agents, task.agentId],
    ['Chat', chatSessions, task.sessionId],
    ['Run', workflowRuns, task.runId],
    ['Workflow', playbooks, task.playbookId],
    ['Authoring session', authoringSessions, task.authoringSessionId],
    ...pageBinding(task.pageContext),
  ];
  for (const [label, table, id] of bindings) {
    if (!id) continue;
    const row = getDb().select({ workspaceId: table.workspaceId }).from(table).where(eq(table.id, id)).get();
    if (row && row.workspaceId !== task.workspaceId) throw new Error(`${label} belongs to another project`);
  }
}
