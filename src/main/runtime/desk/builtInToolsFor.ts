import { and, eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb, knowledgeDocs } from '#main/db/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import { getTools } from '../context/offer/getTools.ts';

/** The built-in tools that exist for a task. A document or knowledge file that the owner has open brings its own. */
export function builtInToolsFor(task: AgentTask): LLMTool[] {
  const { mode = 'action', agentId, authoringSessionId, pageContext, workspaceId } = task;
  const { entityType, entityId = '' } = pageContext ?? {};
  const document =
    entityType === 'artifact'
      ? getDb()
          .select()
          .from(artifacts)
          .where(and(eq(artifacts.id, entityId), eq(artifacts.workspaceId, workspaceId)))
          .get()
      : undefined;
  const file =
    entityType === 'context_file'
      ? getDb()
          .select({ id: knowledgeDocs.id })
          .from(knowledgeDocs)
          .where(and(eq(knowledgeDocs.id, entityId), eq(knowledgeDocs.workspaceId, workspaceId)))
          .get()
      : undefined;
  return getTools(mode, {
    agentId,
    authoringSessionId,
    artifactEditing: document !== undefined && isKeptAsWordFile(document),
    artifactType: document?.type,
    contextEditing: file !== undefined,
  });
}
