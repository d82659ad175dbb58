import { inArray } from 'drizzle-orm';
import { bareMcpToolName, mcpBridge, parseConnectionId, qualifiedToolName } from '#main/connections/index.ts';
import { connections, getDb, mcpToolInferredSchema } from '#main/db/index.ts';
import { customToolRegistry, toolRegistry, type ToolDefinition } from '#main/tools/index.ts';

export type SurveyedConnection = ReturnType<typeof mcpBridge.preflightCheck>['connections'][number];
export type ConnectionHealth = SurveyedConnection['status'];

export interface ToolOwner {
  connectionId: string;
  qualifiedName: string;
  /** The entry of the catalog that the connection was made from. */
  integrationId?: string | undefined;
}

/** The tools that there are and how their connections do, looked at once for everything that asks. */
export interface ToolSurvey {
  connections: readonly SurveyedConnection[];
  healthOf(connectionId: string): ConnectionHealth | undefined;
  builtInTool(toolName: string): ToolDefinition | undefined;
  isCustomTool(toolName: string): boolean;
  /** The connection that a qualified name belongs to, also when it is gone. */
  connectionOf(toolName: string): string | undefined;
  /** The live connections that offer the tool; none for a built-in one. Their order means nothing. */
  resolveToolOwners(toolName: string): readonly ToolOwner[];
  /** Connections that are not live now but offered these tools when they were, by the tool's own name. */
  formerOwners(bareNames: readonly string[]): ReadonlyMap<string, readonly string[]>;
}

export function surveyTools(workspaceId: string): ToolSurvey {
  const snapshot = mcpBridge.preflightCheck().connections;
  const health = new Map(snapshot.map(({ id, status }) => [id, status]));
  const builtIn = new Map(
    toolRegistry.getAll().flatMap((tool) => (tool.name.startsWith('__') ? [] : [[tool.name, tool] as const])),
  );
  const offered = readOfferedTools();

  const builtInTool = (name: string) =>
    builtIn.get(name) ?? builtIn.get(toolRegistry.resolveSynonym(name) ?? '');
  const connectionOf = (name: string) => parseConnectionId(name, health.keys());

  return {
    connections: snapshot,
    healthOf: (connectionId) => health.get(connectionId),
    builtInTool,
    isCustomTool: (toolName) =>
      toolName.startsWith('custom_') &&
      customToolRegistry.getToolsForWorkspace(workspaceId).some(({ name }) => name === toolName),
    connectionOf,
    resolveToolOwners(toolName) {
      if (builtInTool(toolName)) return [];
      const named = connectionOf(toolName);
      const bareName = bareMcpToolName(toolName, named);
      const owners = offered.get(bareName) ?? offered.get(toolRegistry.resolveSynonym(bareName) ?? '') ?? [];
      return named === undefined ? owners : owners.filter(({ connectionId }) => connectionId === named);
    },
    formerOwners,
  };
}

/** What was noted of a connection's tools outlives its being connected. */
function formerOwners(bareNames: readonly string[]): ReadonlyMap<string, readonly string[]> {
  if (bareNames.length === 0) return new Map();
  const { toolName, connectionId } = mcpToolInferredSchema;
  const rows = getDb()
    .select({ toolName, connectionId })
    .from(mcpToolInferredSchema)
    .where(inArray(toolName, [...bareNames]))
    .all();
  return new Map(
    [...Map.groupBy(rows, (row) => row.toolName)].map(([name, found]) => [
      name,
      found.map((row) => row.connectionId),
    ]),
  );
}

/** Of all live connections, by the tools' own names. */
function readOfferedTools(): ReadonlyMap<string, readonly ToolOwner[]> {
  const rows = getDb().select({ id: connections.id, config: connections.config }).from(connections).all();
  const offered = new Map<string, ToolOwner[]>();
  for (const { id: connectionId, config } of rows) {
    const integrationId = mcpBridge.getIntegrationId(config) ?? undefined;
    for (const { name } of mcpBridge.getToolsForConnection(connectionId)) {
      const owner = { connectionId, qualifiedName: qualifiedToolName(connectionId, name), integrationId };
      const known = offered.get(name);
      if (known) known.push(owner);
      else offered.set(name, [owner]);
    }
  }
  return offered;
}

/** The qualified name of a tool on one connection, however the playbook names it. */
export const nameOnConnection = (survey: ToolSurvey, connectionId: string, toolName: string): string =>
  survey.resolveToolOwners(toolName).find((owner) => owner.connectionId === connectionId)?.qualifiedName ??
  qualifiedToolName(connectionId, bareMcpToolName(toolName, connectionId));
