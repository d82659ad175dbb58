/*
 * Starting from one shared item, follows the references in its row and gathers the ids of the rows
 * that must travel with it. The walk is synchronous and recursive: a playbook leads to agents,
 * skills, custom tools and sources, an agent to skills, docs, custom tools and connections, and a
 * skill to further skills or docs. The add functions fill one shared set of ids per kind, which
 * also stops agents and skills from being walked twice. Names come back up the same path, so that
 * the starting item's name tells whether it was found at all.
 */
import { and, eq } from 'drizzle-orm';
import {
  agents,
  connections,
  customTools,
  getDb,
  knowledgeDocs,
  playbooks,
  playbookSources,
  skills,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { agentIdsFromSteps, collectCustomToolIds, splitMcpToolName } from '../references.ts';

export const SEED_TYPES = ['playbook', 'agent', 'skill', 'knowledgeDoc'] as const;

/** The one item that the owner shares. */
export interface Seed {
  workspaceId: string;
  type: (typeof SEED_TYPES)[number];
  id: string;
}

/**
 * Row ids by kind. Sets, because the same skill or doc is often reached by several paths.
 */
export type Closure = Record<
  | 'agentIds'
  | 'knowledgeDocIds'
  | 'skillIds'
  | 'customToolIds'
  | 'playbookIds'
  | 'playbookSourceIds'
  | 'connectionIds',
  Set<string>
>;

/** Reaches the window as it is: a missing item as NOT_FOUND, one of Tavrin's own agents as FORBIDDEN. */
export class ClosureError extends ServiceError {}

/**
 * Tables that have both an id and a workspaceId, which is what the owned condition compares.
 */
type OwnedTable =
  | typeof agents
  | typeof skills
  | typeof playbooks
  | typeof knowledgeDocs
  | typeof customTools;

/** Everything that an item needs to work elsewhere. Reads the rows that it reaches, and no document's text. */
export function computeEntityClosure({
  workspaceId,
  type,
  id: seedId,
}: Seed): Closure & { seedName: string } {
  const db = getDb();
  const closure: Closure = {
    agentIds: new Set(),
    knowledgeDocIds: new Set(),
    skillIds: new Set(),
    customToolIds: new Set(),
    playbookIds: new Set(),
    playbookSourceIds: new Set(),
    connectionIds: new Set(),
  };
  // An id that exists in another workspace counts as missing, so a stray reference cannot pull in
  // its row.
  const owned = (table: OwnedTable, id: string) => and(eq(table.id, id), eq(table.workspaceId, workspaceId));

  // Each of these answers the item's name, and nothing when there is no such item.
  function addDoc(id: string): string | undefined {
    const doc = db
      .select({ title: knowledgeDocs.title })
      .from(knowledgeDocs)
      .where(owned(knowledgeDocs, id))
      .get();
    if (doc) closure.knowledgeDocIds.add(id);
    return doc?.title;
  }

  // The id goes into the set before the links are followed. With A linking to B and B back to A,
  // the second visit to A returns its name at once and the recursion ends.
  function addSkill(id: string): string | undefined {
    const skill = db.select().from(skills).where(owned(skills, id)).get();
    if (!skill || closure.skillIds.has(id)) return skill?.name;
    closure.skillIds.add(id);
    for (const resource of skill.linkedResources ?? []) {
      // A linked resource's id does not say here whether it is a skill or a doc, so it is tried as
      // a skill first. The test is for undefined, since a skill whose name is empty was still
      // found.
      if (addSkill(resource.id) === undefined) addDoc(resource.id);
    }
    return skill.name;
  }

  function addAgent(id: string): string | undefined {
    const agent = db.select().from(agents).where(owned(agents, id)).get();
    // A system agent answers its name but is not added, nor is anything that it links to. The name
    // lets the code below tell a forbidden seed from a missing one.
    if (!agent || isSystemAgentId(id) || closure.agentIds.has(id)) return agent?.name;
    closure.agentIds.add(id);
    addCustomTools(agent.tools, null);
    // Tool names that do not split as MCP names yield an empty array, which flatMap drops. The set
    // makes ten tools of one connection cost a single lookup.
    for (const key of new Set(agent.tools.flatMap((name) => splitMcpToolName(name)?.key ?? []))) {
      const connection = db
        .select({ id: connections.id })
        .from(connections)
        .where(eq(connections.id, key))
        .get();
      if (connection) closure.connectionIds.add(key);
    }
    agent.linkedSkills.forEach(addSkill);
    [...agent.linkedKnowledgeDocIds, ...agent.linkedGuidelines, ...agent.linkedContextFiles].forEach(addDoc);
    return agent.name;
  }

  function addCustomTools(tools: readonly string[], steps: unknown): void {
    const named = new Set<string>();
    collectCustomToolIds(tools, steps, named);
    // Only ids with a row in this workspace are kept; the others are passed over without an error.
    for (const id of named) {
      const tool = db.select({ id: customTools.id }).from(customTools).where(owned(customTools, id)).get();
      if (tool) closure.customToolIds.add(id);
    }
  }

  function addPlaybook(id: string): string | undefined {
    const playbook = db.select().from(playbooks).where(owned(playbooks, id)).get();
    if (!playbook) return undefined;
    closure.playbookIds.add(id);
    // The agents named in the steps join this same set, so one that is both the default and a
    // step's agent is walked once.
    const agentIds = new Set([playbook.defaultAgentId ?? '', ...(playbook.collaboratorAgentIds ?? [])]);
    agentIdsFromSteps(playbook.steps, agentIds);
    agentIds.forEach(addAgent);
    playbook.taskConfig?.skillIds?.forEach(addSkill);
    // Forbidden tools count too: a custom tool that is merely forbidden is still a reference by
    // id.
    addCustomTools([...playbook.requiredTools, ...(playbook.forbiddenTools ?? [])], playbook.steps);
    const sources = db
      .select({ id: playbookSources.id })
      .from(playbookSources)
      .where(eq(playbookSources.playbookId, id))
      .all();
    for (const source of sources) closure.playbookSourceIds.add(source.id);
    return playbook.name;
  }

  const { add, noun } = {
    playbook: { add: addPlaybook, noun: 'Playbook' },
    agent: { add: addAgent, noun: 'Agent' },
    skill: { add: addSkill, noun: 'Skill' },
    knowledgeDoc: { add: addDoc, noun: 'Knowledge doc' },
  }[type];
  // This call does the whole walk; the name is only its answer.
  const seedName = add(seedId);
  // Compares with undefined because an empty title is valid: an untitled doc is found, and is then
  // called "knowledge doc" below.
  if (seedName === undefined) throw new ClosureError('NOT_FOUND', `${noun} ${seedId} not found`);
  if (type === 'agent' && isSystemAgentId(seedId))
    throw new ClosureError('FORBIDDEN', `Cannot share system agent ${seedId}`);
  return { ...closure, seedName: seedName || noun.toLowerCase() };
}
