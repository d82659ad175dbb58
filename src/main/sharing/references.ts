/** Items name each other by ids in a workspace and by slugs in a package. These rules serve both directions. */
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { isRecord } from '#shared/isRecord.ts';
import { slugify } from '#shared/slugify.ts';
import type { AgentFile, HookFile, PackageItems, PlaybookFile, TodoFile } from './format/items.ts';

export type KeyMap = ReadonlyMap<string, string>;

/**
 * Each map leads from the key on the side being left to the key on the other side. Without conn,
 * mcp names stay as they are.
 */
export interface ToolMaps {
  custom: KeyMap;
  conn?: KeyMap;
  dropUnmappedCustom?: boolean;
}

export interface ReferenceMaps extends ToolMaps {
  agents: KeyMap;
  docs: KeyMap;
  skills: KeyMap;
  playbooks: KeyMap;
  todos: KeyMap;
}

/** From each id to a slug that no other of these rows has. */
export function slugsOf<Row extends { id: string }>(
  rows: readonly Row[],
  nameOf: (row: Row) => string,
): Map<string, string> {
  const taken = new Set<string>();
  const lastNumber = new Map<string, number>();
  return new Map(
    rows.map((row) => {
      const base = slugify(nameOf(row));
      // Counting starts at 1 and is raised before use, so three rows with the base 'report' get
      // report, report-2 and report-3. A slug that another base has already taken, say report-2,
      // is skipped. The order of the rows therefore decides which one gets the plain slug.
      let [slug, number] = [base, lastNumber.get(base) ?? 1];
      while (taken.has(slug)) slug = `${base}-${++number}`;
      taken.add(slug);
      lastNumber.set(base, number);
      return [row.id, slug];
    }),
  );
}

export function splitMcpToolName(name: string): { key: string; tool: string } | null {
  // The key ends at the first underscore after the prefix and cannot hold one itself; the tool
  // may: mcp_abc_list_items gives 'abc' and 'list_items'.
  const [, key, tool] = /^mcp_([^_\s]+)_(.+)$/s.exec(name) ?? [];
  return key && tool ? { key, tool } : null;
}

/** Null: the name is dropped. */
export function remapToolName(name: string, { custom, conn, dropUnmappedCustom }: ToolMaps): string | null {
  if (name.startsWith('custom_')) {
    const key = custom.get(name.slice('custom_'.length));
    if (key) return `custom_${key}`;
    return dropUnmappedCustom ? null : name;
  }
  const parts = splitMcpToolName(name);
  const key = parts && conn?.get(parts.key);
  return key ? `mcp_${key}_${parts.tool}` : name;
}

export function remapStepRefs<Steps>(
  steps: Steps,
  mapAgent: (key: string) => string | undefined,
  maps: ToolMaps,
): Steps {
  // Names in steps can stand in the middle of a sentence, where a dropped one would leave a gap,
  // so unmapped custom names stay here.
  const keeping = { ...maps, dropUnmappedCustom: false };
  // Builds a new value and leaves the given steps untouched. The property name is handed down one
  // level only, so strings in a list count as text, even under agentId.
  function copy(value: unknown, property?: string): unknown {
    if (Array.isArray(value)) return value.map((item) => copy(item));
    if (isRecord(value))
      return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, copy(inner, key)]));
    if (typeof value !== 'string') return value;
    if (property === 'agentId') return mapAgent(value) ?? value;
    if (property === 'connectionId') return maps.conn?.get(value) ?? value;
    // Also inside a sentence: "Call custom_… with the total".
    return value.replace(/\b(?:custom|mcp)_[\w-]+/g, (name) => remapToolName(name, keeping) ?? name);
  }
  return copy(steps) as Steps;
}

/** What the map lacks is dropped. */
export const remapKeys = (keys: readonly string[], map: KeyMap): string[] =>
  keys.flatMap((key) => map.get(key) ?? []);

const remapTools = (names: readonly string[], maps: ToolMaps) =>
  names.flatMap((name) => remapToolName(name, maps) ?? []);

/** The work of an agent that does not come along goes to the assistant, which every workspace has. */
const agentOf = (key: string, { agents }: ReferenceMaps) => agents.get(key) ?? DEFAULT_ASSISTANT_AGENT_ID;

/** An empty list stands for every tool, so an agent that would lose all of its names keeps them. */
function remapAgentTools({ tools }: AgentFile, maps: ToolMaps): string[] {
  const remapped = remapTools(tools, maps);
  return remapped.length > 0 ? remapped : tools;
}

export const remapAgent = (agent: AgentFile, maps: ReferenceMaps): AgentFile => ({
  ...agent,
  tools: remapAgentTools(agent, maps),
  linkedGuidelines: remapKeys(agent.linkedGuidelines, maps.docs),
  linkedContextFiles: remapKeys(agent.linkedContextFiles, maps.docs),
  linkedKnowledgeDocIds: remapKeys(agent.linkedKnowledgeDocIds, maps.docs),
  linkedSkills: remapKeys(agent.linkedSkills, maps.skills),
});

/** A skill's resources are documents and other skills. */
export const remapResources = <Resource extends { id: string }>(
  resources: readonly Resource[] | null | undefined,
  maps: ReferenceMaps,
): Resource[] =>
  (resources ?? []).flatMap((resource) => {
    // An id that is in both maps is taken for a skill; a resource in neither is dropped.
    const id = maps.skills.get(resource.id) ?? maps.docs.get(resource.id);
    return id ? [{ ...resource, id }] : [];
  });

/**
 * An agent that is not mapped is replaced by the assistant as default agent and in the steps, but
 * just left out of the collaborators. Optional fields without a value pass through unchanged.
 */
export function remapPlaybook(playbook: PlaybookFile, maps: ReferenceMaps): PlaybookFile {
  const { instructions, steps, defaultAgentId, collaboratorAgentIds, forbiddenTools, taskConfig } = playbook;
  return {
    ...playbook,
    ...remapStepRefs({ instructions, steps }, (key) => agentOf(key, maps), maps),
    defaultAgentId: defaultAgentId && agentOf(defaultAgentId, maps),
    collaboratorAgentIds: collaboratorAgentIds && remapKeys(collaboratorAgentIds, maps.agents),
    requiredTools: remapTools(playbook.requiredTools, maps),
    forbiddenTools: forbiddenTools && remapTools(forbiddenTools, maps),
    taskConfig: taskConfig?.skillIds
      ? { ...taskConfig, skillIds: remapKeys(taskConfig.skillIds, maps.skills) }
      : taskConfig,
  };
}

export const remapTodo = (todo: TodoFile, maps: ReferenceMaps): TodoFile => ({
  ...todo,
  parentTaskId: maps.todos.get(todo.parentTaskId ?? '') ?? null,
  playbookId: maps.playbooks.get(todo.playbookId ?? '') ?? null,
  assignedAgentId: todo.assignedAgentId ? agentOf(todo.assignedAgentId, maps) : null,
  quickTaskSkillIds: todo.quickTaskSkillIds?.length ? remapKeys(todo.quickTaskSkillIds, maps.skills) : null,
});

/** Null when the work that the hook starts does not come along. */
export function remapHook(hook: HookFile, maps: ReferenceMaps): HookFile | null {
  const { action } = hook;
  if (!action) return hook;
  if (action.type === 'run_task') {
    const todoId = maps.todos.get(action.todoId);
    return todoId ? { ...hook, action: { ...action, todoId } } : null;
  }
  // Only run_playbook depends on finding this. For the action types handled below it, the hook is
  // kept and an unmapped playbook becomes undefined.
  const playbookId = maps.playbooks.get(action.playbookId ?? '');
  if (action.type === 'run_playbook')
    return playbookId ? { ...hook, action: { ...action, playbookId } } : null;
  const assignedAgentId = action.assignedAgentId && agentOf(action.assignedAgentId, maps);
  return { ...hook, action: { ...action, playbookId, assignedAgentId } };
}

/** The connections that tool names refer to. */
export function collectMcpKeys({
  agents,
  playbooks,
}: Pick<PackageItems, 'agents' | 'playbooks'>): Set<string> {
  // Steps may name tools inside sentences, so everything is turned into one JSON text and
  // searched. The pattern excludes the quote, which keeps a match from running into the next
  // string.
  const names = [
    agents.map(({ tools }) => tools),
    playbooks.map(({ requiredTools, forbiddenTools, steps }) => [requiredTools, forbiddenTools, steps]),
  ];
  return new Set(
    JSON.stringify(names)
      .matchAll(/mcp_([^_"\s]+)_/g)
      .map(([, key = '']) => key),
  );
}

/**
 * Adds to the caller's set. In a tool list whatever follows the prefix is the id; in the text of
 * steps it must be at least eight hex digits or hyphens, so custom_report there is not taken for
 * one.
 */
export function collectCustomToolIds(tools: readonly string[], steps: unknown, ids: Set<string>): void {
  for (const name of tools) if (name.startsWith('custom_')) ids.add(name.slice('custom_'.length));
  for (const [, id = ''] of JSON.stringify(steps ?? []).matchAll(/custom_([\da-f-]{8,})/gi)) ids.add(id);
}

/**
 * Object.entries also walks arrays, with indexes as keys, so nested steps are reached too. Strings
 * and null end the descent.
 */
export function agentIdsFromSteps(steps: unknown, ids: Set<string>): void {
  if (typeof steps !== 'object' || steps === null) return;
  for (const [key, value] of Object.entries(steps)) {
    if (key === 'agentId' && typeof value === 'string') ids.add(value);
    else agentIdsFromSteps(value, ids);
  }
}
