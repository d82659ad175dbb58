/*
 * Looks up the exact tools that a plan's steps name and sorts each request into found or
 * unresolved with a reason. It reads the live clients and the tool cache, not the usable
 * connections, which is why a degraded service doesn't matter here.
 */
import type { BridgeState } from '../../bridge/bridgeState.ts';
import type { CachedTool } from '../../bridge/cachedTool.ts';
import { bareMcpToolName } from '../names/toolNames.ts';
import { readToolConnections } from '../toolConnections.ts';

export interface RequiredTool {
  connectionId: string;
  /** Qualified. */
  toolName: string;
  stepId: string;
}

/**
 * Keeps the whole request, so the caller can tell by `stepId` which step lacks its tool.
 */
export interface UnresolvedTool extends RequiredTool {
  reason: 'connection_disconnected' | 'tool_not_cached' | 'tool_disabled';
}

/** The tools that a compiled plan needs, also those of a degraded service, and why others can't be had. */
export function resolveRequiredTools(
  state: BridgeState,
  entries: readonly RequiredTool[],
): { tools: CachedTool[]; unresolved: UnresolvedTool[] } {
  if (entries.length === 0) return { tools: [], unresolved: [] };
  const disabled = new Map(readToolConnections().map(({ id, disabledTools }) => [id, disabledTools]));
  const resolved = new Map<string, CachedTool>();
  const unresolved: UnresolvedTool[] = [];
  // Groups come in the order in which connections first appear, so `unresolved` may differ from
  // the order of `entries`.
  for (const [connectionId, group] of Map.groupBy(entries, (entry) => entry.connectionId)) {
    const isLive = state.clients.has(connectionId);
    for (const entry of group) {
      const { toolName } = entry;
      // Only found tools are skipped as repeats. A missing one is reported again for each step
      // that needs it.
      if (isLive && resolved.has(toolName)) continue;
      const tool = state.toolCache.get(connectionId)?.find(({ name }) => name === toolName);
      const isDisabled = disabled.get(connectionId)?.has(bareMcpToolName(toolName, connectionId));
      if (!isLive) unresolved.push({ ...entry, reason: 'connection_disconnected' });
      else if (!tool) unresolved.push({ ...entry, reason: 'tool_not_cached' });
      else if (isDisabled) unresolved.push({ ...entry, reason: 'tool_disabled' });
      else resolved.set(toolName, tool);
    }
  }
  return { tools: [...resolved.values()], unresolved };
}
