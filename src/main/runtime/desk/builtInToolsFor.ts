import { and, eq, type SQL } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { heldMessages } from '#main/contracts/heldMessages.ts';
import { isProvided } from '#main/contracts/service.ts';
import { artifacts, getDb, knowledgeDocs } from '#main/db/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import { getTools } from '../context/offer/getTools.ts';

const documentsOf = ({ workspaceId }: AgentTask, which: SQL) =>
  getDb()
    .select({ fileFormat: artifacts.fileFormat, docxMode: artifacts.docxMode })
    .from(artifacts)
    .where(and(eq(artifacts.workspaceId, workspaceId), which));

export function isWordFileOpen(task: AgentTask): boolean {
  const { entityType, entityId = '' } = task.pageContext ?? {};
  const document =
    entityType === 'artifact' ? documentsOf(task, eq(artifacts.id, entityId)).get() : undefined;
  return document !== undefined && isKeptAsWordFile(document);
}

/** Hands on what the owner answers in a chat about the whole business to a job that has asked him on Home. */
export const ANSWERS_JOBS = 'answer_job';

const isAnyAsking = ({ type, incognito, workspaceId }: AgentTask): boolean =>
  type === 'chat' && !incognito && isProvided(heldMessages) && heldMessages.questions(workspaceId).length > 0;

/** The built-in tools that exist for a task. Questions on Home, Word files, and a knowledge file that the owner has open, bring their own. */
export function builtInToolsFor(task: AgentTask): LLMTool[] {
  const { mode = 'action', agentId, authoringSessionId, pageContext, workspaceId } = task;
  const { entityType, entityId = '' } = pageContext ?? {};
  const file =
    entityType === 'context_file'
      ? getDb()
          .select({ id: knowledgeDocs.id })
          .from(knowledgeDocs)
          .where(and(eq(knowledgeDocs.id, entityId), eq(knowledgeDocs.workspaceId, workspaceId)))
          .get()
      : undefined;
  const tools = getTools(mode, {
    agentId,
    authoringSessionId,
    artifactEditing: documentsOf(task, eq(artifacts.fileFormat, 'docx')).all().some(isKeptAsWordFile),
    contextEditing: file !== undefined,
  });
  return isAnyAsking(task) ? tools : tools.filter(({ name }) => name !== ANSWERS_JOBS);
}
