import { and, desc, eq, inArray, or } from 'drizzle-orm';
import { getDb, guidelines, memoryItems, skills, todos } from '#main/db/index.ts';
import { type Found, isMemoryOn, type RelevantKnowledge, retrieveKnowledge } from '#main/knowledge/index.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import { chooseDocuments, type TurnDocument } from './documents.ts';
import { chooseKnowledgeFiles, type KnowledgeFiles } from './knowledgeFiles.ts';
import { matchNames, nameMatcher } from './nameMatcher.ts';
import { pinnedKnowledgeMemories, type PinnedKnowledge } from './pinnedKnowledge.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';

const MOST_PREFERENCES = 20;
const NEWEST = 200;
const MOST = 8;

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
  const rerankOptions = { abstainOnNoRelevant: true, isPrivate: task.private };
  const relevant = await retrieveKnowledge({ workspaceId, query, agentId, pinnedIds, rerankOptions });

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

type TurnTodo = Chosen<typeof todos.$inferSelect>;

/** The open to-dos that the message is about. */
function chooseTodos({ task, query, mayUse }: PromptRequest): TurnTodo[] {
  const open = getDb()
    .select()
    .from(todos)
    .where(
      and(
        eq(todos.workspaceId, task.workspaceId),
        inArray(todos.status, ['pending', 'in_progress', 'awaiting_review']),
      ),
    )
    .orderBy(desc(todos.createdAt))
    .limit(NEWEST)
    .all();
  const relevant = matchNames(
    query,
    open.map(({ id, title }) => ({ id, name: title })),
  );
  return choose(open, { relevant })
    .filter((row) => mayUse('todo', row))
    .slice(0, MOST);
}

type TurnMemory = Chosen<typeof memoryItems.$inferSelect>;

/** What is remembered for this turn: the owner's preferences, what the agent links, what matches. */
function chooseMemories(
  { agent, task, mayUse }: PromptRequest,
  { memories }: RelevantKnowledge,
): TurnMemory[] {
  const linked = agent?.linkedMemoryItems ?? [];
  const relevant = scoresOf(memories);
  const rows = getDb()
    .select()
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, task.workspaceId),
        isMemoryOn(task.private),
        or(eq(memoryItems.type, 'preference'), inArray(memoryItems.id, [...linked, ...relevant.keys()])),
      ),
    )
    .orderBy(desc(memoryItems.createdAt))
    .all();
  const preferences = new Set(
    rows
      .filter(({ type }) => type === 'preference')
      .slice(0, MOST_PREFERENCES)
      .map(({ id }) => id),
  );
  return choose(rows, {
    isAlways: ({ id }) => preferences.has(id) && !linked.includes(id),
    linked,
    relevant,
  }).filter((row) => mayUse('memory', row));
}

interface StandingRule {
  name: string;
  rule: string;
}

/** The rules that hold for this turn: always, for this agent or playbook, or because its message is about them. */
function chooseStandingRules({ task, query }: PromptRequest): StandingRule[] {
  const { agentId, playbookId, workspaceId } = task;
  const score = nameMatcher(query);
  return getDb()
    .select()
    .from(guidelines)
    .where(and(eq(guidelines.workspaceId, workspaceId), eq(guidelines.active, true)))
    .orderBy(guidelines.createdAt)
    .all()
    .filter(({ appliesTo, activationMode, name }) => {
      if (appliesTo.length > 0) {
        return appliesTo.includes(agentId) || (!!playbookId && appliesTo.includes(playbookId));
      }
      return activationMode === 'always' || score(name) !== undefined;
    });
}

type TurnSkill = Chosen<{
  id: string;
  name: string;
  description: string;
  linkedResources: { type: 'context_file' | 'artifact'; id: string }[] | null;
}>;

function chooseSkills(request: PromptRequest, relevant: readonly Found[]): TurnSkill[] {
  const { agent, task, mayUse } = request;
  const { id, name, description, linkedResources, activationMode, workspaceId, active, status } = skills;
  const rows = getDb()
    .select({ id, name, description, linkedResources, activationMode })
    .from(skills)
    .where(and(eq(workspaceId, task.workspaceId), eq(active, true), eq(status, 'active')))
    .orderBy(name)
    .all();
  return choose(rows, {
    isAlways: (skill) => skill.activationMode === 'always',
    linked: agent?.linkedSkills ?? [],
    mentioned: idsOfType(request, 'skill'),
    relevant: scoresOf(relevant),
  }).filter((skill) => mayUse('skill', skill));
}
