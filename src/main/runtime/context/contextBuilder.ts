import type { AgentTask } from '#main/contracts/agents.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { describeNow } from '#shared/describeToday.ts';
import { EMPTY_DESK, layDesk, takeUpNamedTools } from '../desk/layDesk.ts';
import { savedSignInGuidance } from '../guards/browserSignIns.ts';
import type { ContextBuilder, TurnContext } from '../turn/hooks.ts';
import { ContextBudget } from './ContextBudget.ts';
import { conductLayer } from './layers/conduct.ts';
import { editedFileLayer } from './layers/editedFile.ts';
import {
  guidelinesLayer,
  isOf,
  relevantDocumentsLayer,
  skillsLayer,
  todosLayer,
} from './layers/textLayers.ts';
import { heldMessagesLayer } from './layers/heldMessages.ts';
import { heldQuestionsLayer } from './layers/heldQuestions.ts';
import { identityLayer } from './layers/identity.ts';
import { integrationsLayer } from './layers/integrations.ts';
import { foundMemoryLayer, pinnedMemoryLayer, toldFactsLayer } from './layers/memory.ts';
import { laterPapersLayer } from './layers/laterPapers.ts';
import { libraryLayer, openFoldersOn, toldLibrary } from './layers/library.ts';
import { ownerLayer } from './layers/owner.ts';
import { playbookSpecLayer } from './layers/playbookSpec.ts';
import type { PromptDraft } from './layers/PromptDraft.ts';
import { relevanceHintsLayer } from './layers/relevanceHints.ts';
import { researchLayer } from './layers/research.ts';
import { surroundingsLayer } from './layers/surroundings.ts';
import { workspaceContextLayer } from './layers/workspaceContext.ts';
import { CHARS_PER_TOKEN, LAYER_CAPS, TOTAL_CONTEXT_CHARS } from './limits.ts';
import { gatherMaterial, type TurnMaterial } from './material/gatherMaterial.ts';
import { promptRequest } from './material/PromptRequest.ts';
import { asMaterial, untoldIn } from './notes.ts';
import { privateEmails } from '#main/contracts/privateEmails.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { isPlannerTurn, plannerInstructions, plannerSession } from './planner/plannerLayer.ts';

/**
 * Writes the prompt of every turn. Vendors charge a tenth for a beginning that they have seen before, so the system
 * prompt holds only what stays the same through a chat, a room's day and the runs of a workflow, and begins with what
 * all of them share. What is chosen for one message goes into its notes.
 */
export function createContextBuilder({ now = () => new Date() } = {}): ContextBuilder {
  return {
    async build(task, agent, userMessage) {
      const given = givenPrompt(task);
      if (given !== undefined) return bare(given);

      const request = promptRequest(task, agent, userMessage);
      const [material, desk] = await Promise.all([gatherMaterial(request), layDesk(task)]);
      const draft: PromptDraft = {
        request,
        material,
        desk,
        openFolders: toldLibrary(request) ? await openFoldersOn(desk) : [],
        budget: new ContextBudget(TOTAL_CONTEXT_CHARS),
        items: [],
        isNew: untoldIn((task.conversationHistory ?? []) as LlmMessage[]),
      };
      const systemPrompt = standingPrompt(draft);
      const held = heldMessagesLayer(draft);
      const asked = heldQuestionsLayer(draft);
      const notes = notesFor(draft, describeNow(now()), join([asked.text, held]));
      return {
        systemPrompt,
        notes,
        contextItems: draft.items,
        // A run writes from what it has read.
        hasOutsideText: held !== '' || asked.hasOutsideText || holdOutsideText(idsIn(material)),
        desk: takeUpNamedTools(desk, systemPrompt),
        contextUsage: {
          tokenCount: Math.ceil((systemPrompt.length + notes.length) / CHARS_PER_TOKEN),
          budget: TOTAL_CONTEXT_CHARS / CHARS_PER_TOKEN,
        },
      };
    },
  };
}

/** Also of what is only named: a name can speak as well. Knowledge has its kind before the id. */
const idsIn = ({ laterPapers, ...material }: TurnMaterial): string[] =>
  [...Object.values(material).flat(), ...laterPapers.papers].map(({ id }: { id: string }) =>
    id.replace(/^(?:claim|entity|projection):/, ''),
  );

/** From what holds for everybody to what holds for this agent and its work. */
function standingPrompt(draft: PromptDraft): string {
  const { task } = draft.request;
  return join([
    conductLayer(draft),
    ownerLayer(draft),
    guidelinesLayer(draft, 'standing'),
    skillsLayer(draft, 'standing'),
    workspaceContextLayer(draft, 'standing'),
    identityLayer(draft),
    pinnedMemoryLayer(draft),
    roomLayer(draft),
    isPlannerTurn(task) && plannerInstructions(task),
    researchLayer(draft),
    integrationsLayer(draft),
    draft.desk.connections.canBrowse && savedSignInGuidance(task.workspaceId),
    playbookSpecLayer(draft),
  ]);
}

/** What was chosen for one message. First what Tavrin and the owner say, then texts to work with. */
function notesFor(draft: PromptDraft, today: string, held: string): string {
  const { task, message } = draft.request;
  const edited = editedFileLayer(draft);
  const words = join([
    today,
    surroundingsLayer(draft),
    edited?.rules,
    isPlannerTurn(task) && plannerSession(task, message, draft.isNew),
    guidelinesLayer(draft, 'chosen'),
    skillsLayer(draft, 'chosen'),
    toldFactsLayer(draft),
  ]);
  const material = join([
    libraryLayer(draft),
    edited?.outline,
    relevanceHintsLayer(draft),
    workspaceContextLayer(draft, 'chosen'),
    laterPapersLayer(draft),
    relevantDocumentsLayer(draft),
    todosLayer(draft),
    held,
    foundMemoryLayer(draft),
  ]);
  return join([words, material && asMaterial(material)]);
}

function roomLayer({ request, material, budget }: PromptDraft): string {
  const { workspaceId, roomScope } = request.task;
  if (!roomScope) return '';
  const told = [...material.guidelines, ...material.contextFiles].filter(isOf('standing'));
  const toldIds = told.map(({ id }) => id);
  return budget.fit(roomPrograms.roomBriefing(workspaceId, roomScope.programId, toldIds), LAYER_CAPS.room);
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
  notes: '',
  contextItems: [],
  desk: EMPTY_DESK,
});

export const contextBuilder = createContextBuilder();
