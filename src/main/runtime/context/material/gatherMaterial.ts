import { type RelevantKnowledge, retrieveKnowledge } from '#main/knowledge/index.ts';
import { chooseDocuments, type TurnDocument } from './documents.ts';
import { chooseKnowledgeFiles, type KnowledgeFiles } from './knowledgeFiles.ts';
import { chooseMemories, type TurnMemory } from './memories.ts';
import { pinnedKnowledgeMemories, type PinnedKnowledge } from './pinnedKnowledge.ts';
import type { PromptRequest } from './PromptRequest.ts';
import { chooseSkills, type TurnSkill } from './skills.ts';
import { chooseStandingRules, type StandingRule } from './standingRules.ts';
import { chooseTodos, type TurnTodo } from './todos.ts';

/** Everything of the workspace that a turn is given or pointed to. */
export interface TurnMaterial extends KnowledgeFiles {
  rules: StandingRule[];
  skills: TurnSkill[];
  documents: TurnDocument[];
  todos: TurnTodo[];
  memories: TurnMemory[];
  pinned: PinnedKnowledge[];
  graph: RelevantKnowledge['graph'];
}

export async function gatherMaterial(request: PromptRequest): Promise<TurnMaterial> {
  const { task, agent, query } = request;
  const { workspaceId, agentId } = task;
  const pinnedIds = agent?.linkedKnowledgeIds ?? [];
  const relevant = await retrieveKnowledge({ workspaceId, query, agentId, pinnedIds });

  const skills = chooseSkills(request, relevant.skills);
  // What a skill works with comes with it.
  const resources = skills
    .filter(({ why }) => why !== 'relevant' || request.loading === 'full')
    .flatMap(({ linkedResources }) => linkedResources ?? []);
  const resourceIds = (type: string) => resources.filter((one) => one.type === type).map(({ id }) => id);
  const pinned = pinnedKnowledgeMemories(workspaceId, agent).filter(({ id }) =>
    request.mayUse('knowledge', { id: id.slice(id.indexOf(':') + 1), why: 'linked' }),
  );
  return {
    ...chooseKnowledgeFiles(request, relevant, resourceIds('context_file')),
    rules: chooseStandingRules(request),
    skills,
    documents: chooseDocuments(request, relevant.artifacts, resourceIds('artifact')),
    todos: chooseTodos(request),
    memories: chooseMemories(request, relevant),
    pinned,
    graph: relevant.graph.filter(
      ({ id }) =>
        !pinned.some((unit) => unit.id === id) && request.mayUse('knowledge', { id, why: 'relevant' }),
    ),
  };
}
