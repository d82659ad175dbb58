import { bareMcpToolName, mcpBridge, type CachedTool, type CurationTags } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry, type ToolDefinition } from '#main/tools/index.ts';
import type { ToolContract } from '#shared/schemas/toolContract.ts';

const log = createLogger('tool-catalog');

/** What the compiler knows of a tool, built in or of a connection. It never calls one. */
export interface CatalogTool extends Omit<ToolDefinition, 'execute'> {
  /** Only on a connection's tool, like `contract`. */
  connectionId?: string;
  contract?: ToolContract;
  /** The name of the record schema that its output follows. */
  outputSchemaRef?: string;
}

/** By every name that a step may use: a connection's tool can stand here twice, see `listCatalogTools`. */
export type ToolCatalog = ReadonlyMap<string, CatalogTool>;

export interface AvailableTools {
  availableTools: ToolCatalog;
  /** The servers' own names of all connection tools, also those that several connections offer. */
  availableMcpToolNames: ReadonlySet<string>;
}

/**
 * Every tool that a plan can bind. A connection's tool stands under its qualified name, and under its own
 * as well while that means nothing else: a server must not be able to pass its tool off as a built-in one.
 */
export function buildAvailableToolCatalog(): AvailableTools {
  const availableTools = new Map<string, CatalogTool>(toolRegistry.getAll().map((tool) => [tool.name, tool]));
  const tags = readOr(new Map<string, CurationTags>(), () => mcpBridge.getConnectionCurationTags());
  const byBareName = new Map<string, CatalogTool | 'several'>();
  for (const { tool, connectionId } of readOr([], () => mcpBridge.getCachedToolsWithConnectionId())) {
    const entry = connectionToolEntry(tool, connectionId, tags.get(connectionId));
    const bareName = bareMcpToolName(tool.name, connectionId);
    if (!availableTools.has(tool.name)) availableTools.set(tool.name, entry);
    byBareName.set(bareName, byBareName.has(bareName) ? 'several' : entry);
  }
  for (const [bareName, entry] of byBareName) {
    if (entry !== 'several' && !availableTools.has(bareName)) availableTools.set(bareName, entry);
  }
  return { availableTools, availableMcpToolNames: new Set(byBareName.keys()) };
}

/** Each tool once, in the catalog's order: built-in ones first. */
export const listCatalogTools = (catalog: ToolCatalog): CatalogTool[] => [...new Set(catalog.values())];

/** The form in which a connection's tool is compiled against, and hashed. */
export function connectionToolEntry(
  { name, description, inputSchema, outputSchema, contract }: CachedTool,
  connectionId: string,
  tags?: CurationTags,
): CatalogTool {
  const { sideEffects, riskLevel, producesExternalRecords } = contract;
  return {
    name,
    description,
    inputSchema,
    connectionId,
    contract,
    sideEffects,
    riskLevel,
    ...(outputSchema && { outputSchema }),
    ...(producesExternalRecords !== undefined && { producesExternalRecords }),
    ...tags,
  };
}

/** The catalog's entry of a step's tool. */
export const toolOf = (
  step: { toolName?: string | undefined } | undefined,
  catalog: ToolCatalog,
): CatalogTool | undefined => (step?.toolName ? catalog.get(step.toolName) : undefined);

function readOr<T>(fallback: T, read: () => T): T {
  try {
    return read();
  } catch (err) {
    log.warn({ err }, 'Could not read what the connections offer; the catalog is smaller');
    return fallback;
  }
}
