import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { ContentBlock, Tool } from '@modelcontextprotocol/sdk/types.js';
import type { CachedTool } from './cachedTool.ts';

/**
 * What the bridge remembers of its connections, by connection id. Each concern is a module of its own
 * that works on this record; the class only delegates.
 */
export interface BridgeState {
  clients: Map<string, Client>;
  /** In the order in which the connections connected. */
  toolCache: Map<string, CachedTool[]>;
  connectPromises: Map<string, Promise<CachedTool[]>>;
  connectingIds: Set<string>;
  disconnectingIds: Set<string>;
  connectedAt: Map<string, number>;
  permissionCache: Map<string, ConnectionPermissions>;
  serviceFailureCounts: Map<string, number>;
  serviceDegradedSince: Map<string, number>;
  lastServiceProbe: Map<string, number>;
  argValidationFailures: Map<string, number>;
  lastSchemaRefresh: Map<string, number>;
  stderrTail: Map<string, string[]>;
  refreshTimers: Map<string, NodeJS.Timeout>;
  refreshingSet: Set<string>;
  failureCounts: Map<string, number>;
  lastReconnectAttempt: Map<string, number>;
  /** How often in a row a server stopped by itself soon after it was up. */
  shortLives: Map<string, number>;

  /** Aborted by a disconnect: it ends the attempts, waits and retries that were begun before. */
  lifetimes: Map<string, AbortController>;
  /** Aborted by the shut-down; a new one follows. */
  running: AbortController;
  /** Calls under way, by client. A client that was replaced is closed after its last one. */
  calls: Map<Client, number>;
  /** Clients that were replaced and wait for that. */
  retired: Set<Client>;
  healthTimer: NodeJS.Timeout | null;

  toolObservers: ToolObserver[];
  lifecycle: ConnectionLifecycle;
}

/** What has to happen next, by modules that connect themselves. */
export interface ConnectionLifecycle {
  connected(connectionId: string): void;
  /** The server ended by itself after this time. Its tools are still in the cache. */
  lost(connectionId: string, uptimeMs: number): void;
  /** The server announces other tools than those in the cache. */
  toolsChanged(connectionId: string): void;
}

export interface DiscoveredTools {
  /** The server's own descriptions of the tools that are left after the exclusions. */
  filteredTools: Tool[];
  cached: CachedTool[];
}

/** Keeps something in line with the tools of live connections: an index, inferred schemas, permissions. */
export interface ToolObserver {
  /** After every connect, before its callers hear of it. */
  toolsDiscovered?(state: BridgeState, connectionId: string, tools: DiscoveredTools): void;
  /** After a disconnect. */
  connectionClosed?(state: BridgeState, connectionId: string): void;
  /** A tool could not be called or answered with an error. */
  callFailed?(state: BridgeState, connectionId: string, errorText: string): void;
  /** A tool, by its bare name, answered without an error. */
  callAnswered?(
    state: BridgeState,
    connectionId: string,
    toolName: string,
    content: readonly ContentBlock[],
  ): void;
}

export interface ConnectionPermissions {
  granted: Record<string, boolean> | null;
  revoked: boolean;
  dryRun: boolean;
  /** Bare names; `*` stands for every tool. */
  autoApprovalTools: string[] | null;
}

export const createBridgeState = (toolObservers: ToolObserver[] = []): BridgeState => ({
  clients: new Map(),
  toolCache: new Map(),
  connectPromises: new Map(),
  connectingIds: new Set(),
  disconnectingIds: new Set(),
  connectedAt: new Map(),
  permissionCache: new Map(),
  serviceFailureCounts: new Map(),
  serviceDegradedSince: new Map(),
  lastServiceProbe: new Map(),
  argValidationFailures: new Map(),
  lastSchemaRefresh: new Map(),
  stderrTail: new Map(),
  refreshTimers: new Map(),
  refreshingSet: new Set(),
  failureCounts: new Map(),
  lastReconnectAttempt: new Map(),
  shortLives: new Map(),
  lifetimes: new Map(),
  running: new AbortController(),
  calls: new Map(),
  retired: new Set(),
  healthTimer: null,
  toolObservers,
  lifecycle: { connected: () => {}, lost: () => {}, toolsChanged: () => {} },
});

export function clearTokenRefresh(state: BridgeState, connectionId: string): void {
  clearTimeout(state.refreshTimers.get(connectionId));
  state.refreshTimers.delete(connectionId);
}

export function stopHealthChecks(state: BridgeState): void {
  clearInterval(state.healthTimer ?? undefined);
  state.healthTimer = null;
}
