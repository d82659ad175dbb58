import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';
import type { CachedTool, JsonSchema, ToolAnnotations } from '../bridge/cachedTool.ts';
import { bareMcpToolName, parseConnectionId } from './names/toolNames.ts';

const log = createLogger('tool-lookups');

export interface ToolOwner {
  connectionId: string;
  qualifiedName: string;
}

/** A tool by its qualified name, or the first one with that bare name. */
export function findMcpToolEntry(state: BridgeState, toolName: string): CachedTool | undefined {
  const connectionId = parseConnectionId(toolName, state.toolCache.keys());
  if (connectionId !== undefined) return findTool(state, connectionId, toolName);
  const owner = findToolByBareName(state, toolName);
  return owner && findTool(state, owner.connectionId, toolName);
}

/** A tool of one connection, by its qualified or its bare name. */
function findTool(state: BridgeState, connectionId: string, toolName: string): CachedTool | undefined {
  const bareName = bareMcpToolName(toolName, connectionId);
  return state.toolCache
    .get(connectionId)
    ?.find(({ name }) => name === toolName || bareMcpToolName(name, connectionId) === bareName);
}

/** Every live connection with a tool of that name. More than one: it is not clear which account is meant. */
export function findToolOwners(state: BridgeState, bareName: string): ToolOwner[] {
  return [...state.toolCache].flatMap(([connectionId, tools]) => {
    if (!state.clients.has(connectionId)) return [];
    const tool = tools.find(({ name }) => bareMcpToolName(name, connectionId) === bareName);
    return tool ? { connectionId, qualifiedName: tool.name } : [];
  });
}

/** Of several owners the one that connected first answers. */
export const findToolByBareName = (state: BridgeState, bareName: string): ToolOwner | undefined =>
  findToolOwners(state, bareName)[0];

export const getMcpToolSchema = (
  state: BridgeState,
  connectionId: string,
  toolName: string,
): JsonSchema | null => findTool(state, connectionId, toolName)?.inputSchema ?? null;

export const getMcpToolAnnotations = (
  state: BridgeState,
  connectionId: string,
  toolName: string,
): ToolAnnotations | null => findTool(state, connectionId, toolName)?.annotations ?? null;

/** Names a connection in messages to the owner. */
export function connectionDisplayName(connectionId: string): string {
  try {
    const row = getDb()
      .select({ name: connections.name })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    return row?.name ?? connectionId;
  } catch (err) {
    log.debug({ err, connectionId }, 'Connection name could not be read');
    return connectionId;
  }
}

/**
 * Changes when a tool takes or gives something else or acts differently on the world, so that a compiled
 * plan notices. Stored with plans: the same tool must always give the same text.
 */
export function getToolContractHash(state: BridgeState, toolName: string): string | undefined {
  const tool = findMcpToolEntry(state, toolName);
  if (!tool) return undefined;
  const required = Array.isArray(tool.inputSchema.required) ? tool.inputSchema.required : [];
  const fingerprint = {
    name: bareMcpToolName(tool.name, parseConnectionId(tool.name, state.toolCache.keys())),
    inputs: propertiesOf(tool.inputSchema).map(([name, type]) => ({
      name,
      required: required.includes(name),
      type,
    })),
    outputs: propertiesOf(tool.outputSchema).map(([name, type]) => ({
      name,
      cardinality: type === 'array' ? 'many' : 'one',
    })),
    sideEffects: tool.contract.sideEffects,
    readOnlyHint: tool.annotations?.readOnlyHint ?? null,
    destructiveHint: tool.annotations?.destructiveHint ?? null,
  };
  return createHash('sha1').update(JSON.stringify(fingerprint)).digest('hex').slice(0, 16);
}

/** Names and declared types of a schema's properties, by name. */
function propertiesOf(schema: JsonSchema | undefined): [name: string, type: unknown][] {
  const properties = (schema?.properties ?? {}) as Record<string, { type?: unknown } | boolean | null>;
  return Object.keys(properties)
    .sort()
    .map((name) => {
      const property = properties[name];
      return [name, (typeof property === 'object' && property?.type) || null];
    });
}
