import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { BridgeState } from '../../bridge/bridgeState.ts';
import type { CachedTool } from '../../bridge/cachedTool.ts';
import { findTemplate, getIntegrationId } from '../../catalog/integrationCatalog.ts';
import { bareMcpToolName } from '../names/toolNames.ts';
import { readToolConnections, usableConnections, type ToolConnection } from '../toolConnections.ts';

export interface ActivationPartition {
  /** Always offered to a model. */
  alwaysIds: string[];
  /** Offered where they fit the message. */
  whenRelevantIds: string[];
  /** Offered once an agent asks for them by name. */
  manualIds: string[];
}

export function getConnectionIdsByActivationMode(
  state: BridgeState,
  allowedSkills?: readonly string[],
): ActivationPartition {
  const usable = usableConnections(state, allowedSkills);
  const idsWith = (isWanted: (mode: string) => boolean) =>
    usable.filter(({ activationMode }) => isWanted(activationMode)).map(({ id }) => id);
  return {
    alwaysIds: idsWith((mode) => mode === 'auto_connect'),
    whenRelevantIds: idsWith((mode) => mode === 'when_relevant'),
    manualIds: idsWith((mode) => mode !== 'auto_connect' && mode !== 'when_relevant'),
  };
}

/** The tools that a model may be offered. */
export const getCachedTools = (state: BridgeState, allowedSkills?: readonly string[]): CachedTool[] =>
  usableConnections(state, allowedSkills).flatMap((connection) => visibleTools(state, connection));

/** Does what `getCachedTools` does for the given connections, in the store's order. */
export function getCachedToolsByConnectionIds(
  state: BridgeState,
  connectionIds: readonly string[],
): CachedTool[] {
  if (connectionIds.length === 0) return [];
  const wanted = new Set(connectionIds);
  return usableConnections(state)
    .filter(({ id }) => wanted.has(id))
    .flatMap((connection) => visibleTools(state, connection));
}

/** For plans, which may also use the tools that a model is not offered. */
export const getCachedToolsWithConnectionId = (
  state: BridgeState,
  allowedSkills?: readonly string[],
): { tool: CachedTool; connectionId: string }[] =>
  usableConnections(state, allowedSkills).flatMap(({ id, disabledTools }) =>
    withoutTools(id, state.toolCache.get(id) ?? [], disabledTools).map((tool) => ({
      tool,
      connectionId: id,
    })),
  );

/** The catalog entry of a connection. */
const templateOf = (config: ConnectionConfig | null | undefined) => {
  const integrationId = getIntegrationId(config);
  return integrationId ? findTemplate(integrationId) : undefined;
};

/** Bare names of the integration's tools that stay callable but are not offered to a model. */
export const agentHiddenFor = (config: ConnectionConfig | null | undefined): ReadonlySet<string> =>
  new Set(templateOf(config)?.agentHiddenTools);

export const visibleToAgent = (
  connectionId: string,
  tools: CachedTool[],
  disabledTools: ReadonlySet<string>,
  config: ConnectionConfig | null | undefined,
): CachedTool[] => {
  const { toolDescriptions } = templateOf(config) ?? {};
  const visible = withoutTools(connectionId, tools, disabledTools.union(agentHiddenFor(config)));
  if (!toolDescriptions) return visible;
  return visible.map((tool) => {
    const description = toolDescriptions[bareMcpToolName(tool.name, connectionId)] ?? tool.description;
    return { ...tool, description };
  });
};

export const visibleTools = (
  state: BridgeState,
  { id, disabledTools, config }: ToolConnection,
): CachedTool[] => visibleToAgent(id, state.toolCache.get(id) ?? [], disabledTools, config);

const withoutTools = (connectionId: string, tools: CachedTool[], left: ReadonlySet<string>): CachedTool[] =>
  left.size === 0 ? tools : tools.filter(({ name }) => !left.has(bareMcpToolName(name, connectionId)));

/** The tools that an agent asks for by name, each from the connection that connected first. */
export function resolveToolsByName(
  state: BridgeState,
  bareNames: readonly string[],
  mode: string,
): { tools: CachedTool[]; notFound: string[] } {
  const disabled = new Map(readToolConnections().map(({ id, disabledTools }) => [id, disabledTools]));
  const tools: CachedTool[] = [];
  const notFound: string[] = [];
  for (const bareName of bareNames) {
    const tool = [...state.toolCache]
      .filter(([connectionId]) => !disabled.get(connectionId)?.has(bareName))
      .flatMap(([connectionId, cached]) =>
        cached.filter(({ name }) => bareMcpToolName(name, connectionId) === bareName),
      )[0];
    if (!tool) notFound.push(bareName);
    else if (mode === 'chat' && tool.annotations?.readOnlyHint !== true) {
      notFound.push(`${bareName} (requires Action mode)`);
    } else tools.push(tool);
  }
  return { tools, notFound };
}
