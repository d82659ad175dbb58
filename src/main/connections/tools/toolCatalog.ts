/*
 * Builds the lists of tools that are searched, shown by category or put into the prompt, and the
 * curation tags of connections. The tool lists start from the cached tools of connections with a
 * live client, under bare names, and join them with the stored settings, read anew on each call.
 * They differ in what they leave out: the search drops tools hidden from agents, the category view
 * drops disabled ones, and the full catalog drops both.
 */
import { keywordScorer } from '#main/lib/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import type { CachedTool } from '../bridge/cachedTool.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { bareMcpToolName } from './names/toolNames.ts';
import { agentHiddenFor } from './selection/toolSelections.ts';
import { readToolConnections, type ToolConnection } from './toolConnections.ts';

export type CurationTags = Pick<IntegrationTemplate, 'domain' | 'curationTier' | 'outputSchemaRef'>;

export interface ToolSearchRow {
  /** Bare. */
  name: string;
  description: string;
  connectionId: string;
  score: number;
}

export interface ToolCatalogEntry {
  connectionId: string;
  connectionName: string;
  /**
   * Counts what is left without the disabled tools, so it equals the sum over the categories.
   */
  toolCount: number;
  /** The largest first; tools by their bare names. */
  categories: { category: string; tools: string[] }[];
}

/**
 * A connection with no tool left to offer gets no entry.
 */
export interface FullCatalogEntry {
  connectionId: string;
  connectionName: string;
  /** What it is for; empty where nobody has said. */
  purpose: string;
  /** Bare names. */
  tools: string[];
}

/**
 * `name` is the bare name; `tool.name` keeps the form it has in the cache.
 */
interface OfferedTool {
  name: string;
  tool: CachedTool;
}

/** The tools of live connections, by bare name, in the order in which the connections connected. */
const liveTools = (
  state: BridgeState,
  connectionIds?: readonly string[],
): { connectionId: string; tools: OfferedTool[] }[] =>
  [...state.toolCache]
    .filter(([id]) => state.clients.has(id) && (!connectionIds || connectionIds.includes(id)))
    .map(([connectionId, tools]) => ({
      connectionId,
      tools: tools.map((tool) => ({ name: bareMcpToolName(tool.name, connectionId), tool })),
    }));

/**
 * A live connection may have no row here, so callers must handle a miss: the category view falls
 * back to the id as name, the full catalog leaves the connection out.
 */
const storedConnections = (): Map<string, ToolConnection> =>
  new Map(readToolConnections().map((connection) => [connection.id, connection]));

/** The tools whose names and descriptions hold most words of the query; also those that the owner has switched off. */
export function searchToolsCatalog(
  state: BridgeState,
  query: string,
  connectionIds?: readonly string[],
  limit = 20,
): ToolSearchRow[] {
  const scoreOf = keywordScorer(query);
  const stored = storedConnections();
  // Scores are ranked across all connections before the limit cuts, so one connection can fill the
  // whole result. The sort is stable: equal scores keep the order of connections and of their
  // tools.
  return liveTools(state, connectionIds)
    .flatMap(({ connectionId, tools }) => {
      const hidden = agentHiddenFor(stored.get(connectionId)?.config);
      return tools
        .filter(({ name }) => !hidden.has(name))
        .map(({ name, tool: { description } }) => {
          const score = scoreOf([name, description]);
          return { name, description, connectionId, score };
        });
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit);
}

/** The tools of each connection by what they are for, as their names tell. */
export function getToolCatalog(state: BridgeState, connectionIds: readonly string[]): ToolCatalogEntry[] {
  const stored = storedConnections();
  return liveTools(state, connectionIds).map(({ connectionId, tools }) => {
    const connection = stored.get(connectionId);
    // Without a stored row the optional chain gives undefined, and every name stays.
    const names = tools.map(({ name }) => name).filter((name) => !connection?.disabledTools.has(name));
    // Groups arise in the order their first tool appears, and the stable sort keeps that order
    // among equal sizes. `list_issues`, `get_issue`, `list_repos` give `list` with two tools, then
    // `get` with one.
    const categories = [...Map.groupBy(names, categoryOf)]
      .map(([category, inCategory]) => ({ category, tools: inCategory }))
      .sort((a, b) => b.tools.length - a.tools.length);
    const connectionName = connection?.name ?? connectionId;
    // If all its tools are disabled, the connection still appears, with a count of 0 and no
    // categories.
    return { connectionId, connectionName, toolCount: names.length, categories };
  });
}

function categoryOf(bareName: string): string {
  // The first part counts only if another follows and it has at least three characters:
  // `issues_list` gives `issues`, while `search` and `my_list` both give `general`.
  const [first = '', ...rest] = bareName.split('_');
  return rest.length > 0 && first.length > 2 ? first : 'general';
}

/** Every connection with the tools that agents may use, by name, for the system prompt. */
export function getFullCatalog(state: BridgeState, connectionIds: readonly string[]): FullCatalogEntry[] {
  const stored = storedConnections();
  // Sorted by connection name at the end, so the order doesn't depend on which connection came up
  // first.
  return liveTools(state, connectionIds)
    .flatMap(({ connectionId, tools }) => {
      const connection = stored.get(connectionId);
      const hidden = agentHiddenFor(connection?.config);
      const names = tools
        .map(({ name }) => name)
        .filter((name) => !connection?.disabledTools.has(name) && !hidden.has(name));
      if (!connection || names.length === 0) return [];
      // `||` lets an empty description fall through to the template's; `??` covers a connection
      // that has no template.
      return {
        connectionId,
        connectionName: connection.name,
        purpose: connection.description || (templateOf(connection)?.description ?? ''),
        tools: names,
      };
    })
    .sort((a, b) => a.connectionName.localeCompare(b.connectionName));
}

/** The tags of live connections that have any. */
export const getConnectionCurationTags = (state: BridgeState): Map<string, CurationTags> =>
  new Map(
    readToolConnections()
      .filter(({ id }) => state.clients.has(id))
      .map((connection) => [connection.id, curationTagsOf(connection)] as const)
      .filter(([, tags]) => Object.keys(tags).length > 0),
  );

function templateOf({ config }: ToolConnection): IntegrationTemplate | null {
  const integrationId = getIntegrationId(config);
  return integrationId ? findTemplate(integrationId) : null;
}

function curationTagsOf(connection: ToolConnection): CurationTags {
  const template = templateOf(connection);
  // A missing tag must leave no key at all, since `getConnectionCurationTags` drops connections by
  // counting keys, and `domain: undefined` would count as one.
  return {
    ...(template?.domain && { domain: template.domain }),
    ...(template?.curationTier && { curationTier: template.curationTier }),
    ...(template?.outputSchemaRef && { outputSchemaRef: template.outputSchemaRef }),
  };
}
