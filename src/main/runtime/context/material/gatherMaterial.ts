/*
 * Gathers what a turn's prompt may draw on from the workspace, by a knowledge search and by
 * database reads that give rows a reason to be there. The order matters: facts are chosen first,
 * so that the search can pass over them, and skills come before files and documents, because the
 * resources of the chosen skills are linked into both. The files and graph units that remain then
 * decide which later papers are looked up.
 */
import { and, desc, eq, inArray } from 'drizzle-orm';
import { getDb, guidelines, knowledgeDocs, skills, todos } from '#main/db/index.ts';
import {
  type Found,
  type IsWanted,
  type LaterPapers,
  papersAfterFound,
  type RelevantKnowledge,
  retrieveKnowledge,
} from '#main/knowledge/index.ts';
import { choose, scoresOf, type Chosen, type Reason } from './choose.ts';
import { chooseDocuments, type TurnDocument } from './documents.ts';
import { chooseKnowledgeFiles, type KnowledgeFiles } from './knowledgeFiles.ts';
import { chooseFacts, chooseMemories, type TurnMemories, type TurnMemory } from './memories.ts';
import { matchNames, nameMatcher } from './nameMatcher.ts';
import { pinnedKnowledgeMemories, type PinnedKnowledge } from './pinnedKnowledge.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';

const NEWEST = 200;
const MOST = 8;

/** Everything of the workspace that a turn is given or pointed to. */
export interface TurnMaterial extends KnowledgeFiles, TurnMemories {
  rules: TurnRule[];
  skills: TurnSkill[];
  documents: TurnDocument[];
  todos: TurnTodo[];
  pinned: PinnedKnowledge[];
  graph: RelevantKnowledge['graph'];
  /** Written after what was found, which they may have changed. */
  laterPapers: LaterPapers;
}

export async function gatherMaterial(request: PromptRequest): Promise<TurnMaterial> {
  const { task, agent, query } = request;
  const { workspaceId, agentId } = task;
  const pinnedIds = agent?.linkedKnowledgeIds ?? [];
  const rerankOptions = { abstainOnNoRelevant: true, isPrivate: task.private };
  const facts = chooseFacts(request);
  const relevant = await retrieveKnowledge({
    workspaceId,
    query,
    agentId,
    pinnedIds,
    rerankOptions,
    isWanted: wantedBeside(request, facts),
  });

  // With lazy loading, a skill that merely matched brings no resources along. With full loading it
  // does, since an agent that cannot read on demand would have no other way to them.
  const skills = chooseSkills(request, relevant.skills);
  // What a skill works with comes with it.
  const resources = skills
    .filter(({ why }) => why !== 'relevant' || request.loading === 'full')
    .flatMap(({ linkedResources }) => linkedResources ?? []);
  const resourceIds = (type: string) => resources.filter((one) => one.type === type).map(({ id }) => id);
  // Pinned ids carry their kind in front, so "claim:42" is asked about as "42". The reason
  // 'linked' lets a unit into a room unless its id is foreign there and the room cannot read it.
  const pinned = pinnedKnowledgeMemories(workspaceId, agent).filter(({ id }) =>
    request.mayUse('knowledge', { id: id.slice(id.indexOf(':') + 1), why: 'linked' }),
  );
  const files = chooseKnowledgeFiles(request, relevant, resourceIds('context_file'));
  // A unit that is pinned already would otherwise stand in the material twice.
  const graph = relevant.graph.filter(
    ({ id }) =>
      !pinned.some((unit) => unit.id === id) && request.mayUse('knowledge', { id, why: 'relevant' }),
  );
  // Later papers are looked up for the graph units and for files that the search found; files that
  // are always given, linked or mentioned do not count as found.
  return {
    ...files,
    rules: chooseRules(request),
    skills,
    documents: chooseDocuments(request, relevant.artifacts, resourceIds('artifact')),
    todos: chooseTodos(request),
    facts,
    memories: chooseMemories(request, relevant.memories, facts),
    pinned,
    graph,
    laterPapers: papersAfterFound(
      workspaceId,
      { contextFiles: files.contextFiles.filter(({ why }) => why === 'relevant'), graph },
      ({ id }) => request.mayUse('context_file', { id, why: 'relevant' }),
    ),
  };
}

/**
 * The entity types under which mayUse is asked about each kind the search can find. A knowledge
 * document may be a file or a guideline, so it is enough that one of the two is allowed. A kind
 * without an entry is never wanted, because some() on an empty list is false.
 */
const ENTITY_TYPES: Partial<Record<Parameters<IsWanted>[0], string[]>> = {
  knowledge_doc: ['context_file', 'guideline'],
  memory: ['memory'],
  skill: ['skill'],
  artifact: ['artifact'],
};

/** What stands in the prompt whatever is found, or may not come in at all, would only take the place of something else. */
function wantedBeside({ task, agent, mayUse }: PromptRequest, facts: readonly TurnMemory[]): IsWanted {
  const { id, workspaceId, activationMode } = knowledgeDocs;
  const always = getDb()
    .select({ id })
    .from(knowledgeDocs)
    .where(and(eq(workspaceId, task.workspaceId), eq(activationMode, 'always')))
    .all();
  // Documents in 'always' mode, the chosen facts and the memories that the agent links have their
  // own way into the material, so the search passes over their ids.
  const told = new Set([...always, ...facts].map((one) => one.id).concat(agent?.linkedMemoryItems ?? []));
  return (kind, foundId) =>
    !told.has(foundId) &&
    (ENTITY_TYPES[kind] ?? []).some((type) => mayUse(type, { id: foundId, why: 'relevant' }));
}

type TurnTodo = Chosen<typeof todos.$inferSelect>;

/** The open to-dos that the message is about. */
function chooseTodos({ task, query, mayUse }: PromptRequest): TurnTodo[] {
  // The titles of the newest 200 open to-dos are compared with the query; an older one is not
  // found, however well its title fits.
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
  // The best match comes first, and equal scores stay newest first because the sort is stable.
  // Filtering before the cut keeps a barred to-do from taking a place: of eleven matches with two
  // barred, eight of the remaining nine are given.
  return choose(open, { relevant })
    .filter((row) => mayUse('todo', row))
    .slice(0, MOST);
}

interface TurnRule {
  id: string;
  name: string;
  rule: string;
  why: Reason;
}

/** The rules that hold for this turn: always, for this agent or playbook, or because its message is about them. */
function chooseRules({ task, query }: PromptRequest): TurnRule[] {
  const { agentId, playbookId, workspaceId } = task;
  const score = nameMatcher(query);
  const whyFor = ({
    appliesTo,
    activationMode,
    name,
  }: typeof guidelines.$inferSelect): Reason | undefined => {
    // A rule that lists agents or playbooks is bound to them, and neither its mode nor its name
    // counts any more: one in 'always' mode that lists only agent a1 stays out of a turn of agent
    // a2.
    if (appliesTo.length > 0) {
      return appliesTo.includes(agentId) || (playbookId && appliesTo.includes(playbookId))
        ? 'linked'
        : undefined;
    }
    if (activationMode === 'always') return 'always';
    return score(name) === undefined ? undefined : 'relevant';
  };
  return getDb()
    .select()
    .from(guidelines)
    .where(and(eq(guidelines.workspaceId, workspaceId), eq(guidelines.active, true)))
    .orderBy(guidelines.createdAt)
    .all()
    .flatMap((row) => {
      const why = whyFor(row);
      return why ? [{ id: row.id, name: row.name, rule: row.rule, why }] : [];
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
  // The first reason that fits wins. A skill in 'always' mode that also matches the search keeps
  // the reason 'always', and so brings its resources even with lazy loading.
  return choose(rows, {
    isAlways: (skill) => skill.activationMode === 'always',
    linked: agent?.linkedSkills ?? [],
    mentioned: idsOfType(request, 'skill'),
    relevant: scoresOf(relevant),
  }).filter((skill) => mayUse('skill', skill));
}
