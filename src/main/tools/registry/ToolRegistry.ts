import { mcpBridge } from '#main/connections/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { toolFacts, toolsWhere } from '#shared/tools/index.ts';
import { sideEffectToClass, SIDE_EFFECT_CLASS_OVERRIDES } from './sideEffectClasses.ts';
import type { AuthoringMode, SideEffectClass, ToolDefinition, ToolReliability } from './toolDefinition.ts';

const log = createLogger('tool-registry');

/** Names that models and planners write, and the tool they mean: a built-in one or a connection's bare name. */
const TOOL_NAME_SYNONYMS: ReadonlyMap<string, string> = new Map([
  ...toolsWhere(({ synonyms }) => synonyms).flatMap((name) =>
    (toolFacts(name)?.synonyms ?? []).map((synonym) => [synonym, name] as const),
  ),
  ['read_email', 'gmail_read'],
  ['search_email', 'gmail_search'],
  ['search_emails', 'gmail_search'],
  ['send_email', 'gmail_send'],
  ['list_calendar_events', 'calendar_list_events'],
]);

/** What the registry asks about the tools of the owner's connections, which are never registered one by one. */
type ConnectionToolLookup = Pick<
  typeof mcpBridge,
  'findToolByBareName' | 'getMcpToolSideEffects' | 'getMcpToolReadOnlyHint'
>;

/** What decides which tools a turn is offered. */
export interface ToolOfferOptions {
  disabledTools?: readonly string[] | undefined;
  agentId?: string | undefined;
  authoringMode?: AuthoringMode | undefined;
  artifactEditing?: boolean | undefined;
  artifactType?: string | undefined;
  contextEditing?: boolean | undefined;
}

const isInternal = (name: string) => name.startsWith('__');

/** The built-in tools by name, and what calling any tool means. */
export class ToolRegistry {
  private readonly connections: ConnectionToolLookup;
  private readonly definitions = new Map<string, ToolDefinition>();
  private readonly warnedUnclassified = new Set<string>();

  constructor(connections: ConnectionToolLookup) {
    this.connections = connections;
  }

  /** A definition of the same name is replaced and keeps its place. */
  register(definition: ToolDefinition): void {
    this.definitions.set(definition.name, definition);
  }

  unregister(name: string): boolean {
    return this.definitions.delete(name);
  }

  /** For the tools of connections and for custom tools it is the entry that dispatches them. */
  get(name: string): ToolDefinition | undefined {
    const exact = this.definitions.get(name);
    if (exact) return exact;
    if (name.startsWith('mcp_')) return this.definitions.get('__mcp_dispatch');
    if (name.startsWith('custom_')) return this.definitions.get('__custom_dispatch');
    return undefined;
  }

  /** The name that is meant, whether or not there is such a tool. */
  resolveSynonym(name: string): string | null {
    return TOOL_NAME_SYNONYMS.get(name) ?? null;
  }

  /** For names that a planner or a model wrote. Without a match `resolved` is the name asked for. */
  resolveToolForDispatch(name: string): { resolved: string; def: ToolDefinition | undefined } {
    const synonym = this.resolveSynonym(name);
    for (const candidate of synonym === null ? [name] : [name, synonym]) {
      const exact = this.get(candidate);
      if (exact) return { resolved: candidate, def: exact };
      const owned = this.connections.findToolByBareName(candidate);
      const def = owned && this.get(owned.qualifiedName);
      if (def) return { resolved: owned.qualifiedName, def };
    }
    return { resolved: name, def: undefined };
  }

  /** Registered names close to one that is not, nearest first. */
  suggestSimilar(name: string, limit = 3): string[] {
    const furthest = Math.max(3, Math.ceil(name.length / 2));
    return [...this.definitions.keys()]
      .filter((candidate) => !isInternal(candidate))
      .map((candidate) => ({ candidate, distance: editDistance(name, candidate) }))
      .filter(({ distance }) => distance <= furthest)
      .toSorted((a, b) => a.distance - b.distance)
      .slice(0, limit)
      .map(({ candidate }) => candidate);
  }

  /** In the order of registration, with the internal entries. */
  getAll(): ToolDefinition[] {
    return [...this.definitions.values()];
  }

  getReliability(name: string): ToolReliability {
    return this.get(name)?.reliability ?? 'non_idempotent';
  }

  /** Whether a call may be repeated after a crash without asking the owner. */
  isSafeToReplay(name: string): boolean {
    return this.getReliability(name) !== 'non_idempotent';
  }

  getSideEffectClass(name: string): SideEffectClass {
    const definition = this.get(name);
    const known =
      definition?.sideEffectClass ??
      SIDE_EFFECT_CLASS_OVERRIDES.get(name) ??
      sideEffectToClass(definition?.sideEffects) ??
      sideEffectToClass(this.connections.getMcpToolSideEffects(name));
    if (known) return known;
    if (this.connections.getMcpToolReadOnlyHint(name)) return 'read';
    this.warnUnclassified(name);
    return 'write';
  }

  /** Nothing when nobody declares them; assume the worst then. */
  getSideEffects(name: string): SideEffectType | undefined {
    return this.get(name)?.sideEffects ?? this.connections.getMcpToolSideEffects(name);
  }

  /** Whether the class was set by hand rather than derived or assumed. */
  isExplicitlyClassified(name: string): boolean {
    return this.get(name)?.sideEffectClass !== undefined || SIDE_EFFECT_CLASS_OVERRIDES.has(name);
  }

  /** The built-in tools to offer in a turn. The mode narrows nothing: what a turn may do is checked at the call. */
  getToolsForMode(_mode: string, options: ToolOfferOptions = {}): LLMTool[] {
    return this.getAll()
      .filter((definition) => isOffered(definition, options))
      .map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
  }

  private warnUnclassified(name: string): void {
    if (/^(__|mcp_|custom_)/.test(name) || this.warnedUnclassified.has(name)) return;
    this.warnedUnclassified.add(name);
    log.warn({ tool: name }, 'Tool has no explicit side-effect class — treating it as "write"');
  }
}

/** How many letters to insert, delete or replace to get from one name to the other, whatever their case. */
export function editDistance(left: string, right: string): number {
  const from = left.toLowerCase();
  const to = right.toLowerCase();
  if (from === to) return 0;
  let previous = Array.from({ length: to.length + 1 }, (_, column) => column);
  for (let row = 1; row <= from.length; row++) {
    const current = [row];
    for (let column = 1; column <= to.length; column++) {
      const replaced = (previous[column - 1] ?? 0) + (from[row - 1] === to[column - 1] ? 0 : 1);
      const deleted = (previous[column] ?? 0) + 1;
      const inserted = (current[column - 1] ?? 0) + 1;
      current.push(Math.min(replaced, deleted, inserted));
    }
    previous = current;
  }
  return previous[to.length] ?? 0;
}

function isOffered(tool: ToolDefinition, options: ToolOfferOptions): boolean {
  const { agentId, authoringMode } = options;
  const startsAgentId = (prefix: string) => agentId?.startsWith(prefix) === true;
  if (isInternal(tool.name) || options.disabledTools?.includes(tool.name)) return false;
  if (tool.requiresArtifactEditing && !isForEditedDocument(tool, options)) return false;
  if (tool.requiresContextEditing && !options.contextEditing) return false;
  if (tool.allowedAgentPrefixes?.length && !tool.allowedAgentPrefixes.some(startsAgentId)) return false;
  if (tool.deniedAgentPrefixes?.some(startsAgentId)) return false;
  const only = tool.restrictedToAuthoringModes;
  if (only?.length && !(authoringMode && only.includes(authoringMode))) return false;
  return !(authoringMode && tool.excludedInAuthoringModes?.includes(authoringMode));
}

function isForEditedDocument(tool: ToolDefinition, options: ToolOfferOptions): boolean {
  const { artifactEditing, artifactType } = options;
  if (!artifactEditing) return false;
  if (tool.artifactType && tool.artifactType !== artifactType) return false;
  return !(artifactType && tool.excludedArtifactTypes?.includes(artifactType));
}

export const toolRegistry = new ToolRegistry(mcpBridge);
