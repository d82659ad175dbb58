import { and, eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { roomPrograms } from '#main/contracts/roomTurns.ts';
import { artifacts, getDb, knowledgeDocs } from '#main/db/index.ts';
import { ORGANIZATION_FACTS_CAP, renderOrganizationFactsBlock } from '#main/knowledge/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import { customToolRegistry } from '#main/tools/index.ts';
import { describeToday } from '#shared/describeToday.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { savedSignInGuidance } from '../guards/browserSignIns.ts';
import type { ContextBuilder, TurnContext } from '../turn/hooks.ts';
import { ContextBudget } from './ContextBudget.ts';
import { editedFileLayer } from './layers/editedFile.ts';
import { guidelinesLayer, relevantDocumentsLayer, skillsLayer, todosLayer } from './layers/textLayers.ts';
import { identityLayer } from './layers/identity.ts';
import { integrationsLayer } from './layers/integrations.ts';
import { memoryLayer } from './layers/memory.ts';
import { playbookSpecLayer } from './layers/playbookSpec.ts';
import type { PromptDraft } from './layers/PromptDraft.ts';
import { relevanceHintsLayer } from './layers/relevanceHints.ts';
import { researchLayer } from './layers/research.ts';
import { surroundingsLayer } from './layers/surroundings.ts';
import { workspaceContextLayer } from './layers/workspaceContext.ts';
import { CHARS_PER_TOKEN, LAYER_CAPS, TOTAL_CONTEXT_CHARS } from './limits.ts';
import { gatherMaterial } from './material/gatherMaterial.ts';
import { promptRequest } from './material/PromptRequest.ts';
import { privateEmails } from '#main/contracts/privateEmails.ts';
import { getTools } from './offer/getTools.ts';
import { turnConnections } from './offer/turnConnections.ts';
import { isPlannerTurn, plannerInstructions, plannerSession } from './planner/plannerLayer.ts';

/**
 * Writes the prompt of every turn. What stays the same from turn to turn comes first, because vendors charge less
 * for a beginning that they have seen before; each layer takes its characters from what the earlier ones left.
 */
export function createContextBuilder({ now = () => new Date() } = {}): ContextBuilder {
  return {
    async build(task, agent, userMessage) {
      const given = givenPrompt(task);
      if (given !== undefined) return bare(given);

      const request = promptRequest(task, agent, userMessage);
      const items: LoadedContextItem[] = [];
      const budget = new ContextBudget(TOTAL_CONTEXT_CHARS);
      const draft: PromptDraft = { request, budget, items, material: await gatherMaterial(request) };
      const { partition, catalog, canBrowse } = turnConnections(task);
      const usesTools = task.mode !== 'chat';

      const stable = join([
        identityLayer(draft),
        budget.fit(renderOrganizationFactsBlock(task.workspaceId) ?? '', ORGANIZATION_FACTS_CAP),
        isPlannerTurn(task) && plannerInstructions(task),
        guidelinesLayer(draft),
        skillsLayer(draft),
        researchLayer(draft),
        playbookSpecLayer(draft),
        usesTools && integrationsLayer(catalog),
        usesTools && canBrowse && savedSignInGuidance(task.workspaceId),
      ]);
      const changing = join([
        roomLayer(draft),
        editedFileLayer(draft),
        relevanceHintsLayer(draft),
        workspaceContextLayer(draft),
        relevantDocumentsLayer(draft),
        todosLayer(draft),
        memoryLayer(draft),
        isPlannerTurn(task) && plannerSession(task, userMessage),
        surroundingsLayer(request),
        describeToday(now()),
      ]);
      const systemPrompt = join([stable, changing]);
      return {
        systemPrompt,
        stableChars: stable.length,
        contextItems: items,
        mcpPartition: partition,
        tools: [
          ...offeredTools(task),
          ...(isPlannerTurn(task) ? [] : customToolRegistry.getToolsForWorkspace(task.workspaceId)),
        ],
        contextUsage: {
          tokenCount: Math.ceil(systemPrompt.length / CHARS_PER_TOKEN),
          budget: TOTAL_CONTEXT_CHARS / CHARS_PER_TOKEN,
        },
      };
    },
  };
}

function roomLayer({ request, budget }: PromptDraft): string {
  const { workspaceId, roomScope } = request.task;
  return roomScope
    ? budget.fit(roomPrograms.roomBriefing(workspaceId, roomScope.programId), LAYER_CAPS.room)
    : '';
}

const join = (parts: readonly (string | false | undefined)[]): string => parts.filter(Boolean).join('\n\n');

/** Some tasks bring their whole prompt: nothing of the workspace may join it. */
function givenPrompt({ proposalStage, channelContext, emailScope }: AgentTask): string | undefined {
  if (emailScope) return privateEmails.buildEmailPrompt(emailScope);
  if (channelContext) return join([channelContext.systemPrompt, channelContext.knowledge]);
  return proposalStage?.systemPrompt;
}

const bare = (systemPrompt: string): TurnContext => ({
  systemPrompt,
  stableChars: systemPrompt.length,
  contextItems: [],
  mcpPartition: null,
  tools: [],
});

/** A document or knowledge file that the owner has open brings the tools to edit it. */
function offeredTools({
  mode = 'action',
  agentId,
  authoringSessionId,
  pageContext,
  workspaceId,
}: AgentTask): LLMTool[] {
  const { entityType, entityId = '' } = pageContext ?? {};
  const document =
    entityType === 'artifact'
      ? getDb()
          .select({ type: artifacts.type })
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
    artifactEditing: document !== undefined,
    artifactType: document?.type,
    contextEditing: file !== undefined,
  });
}

export const contextBuilder = createContextBuilder();
