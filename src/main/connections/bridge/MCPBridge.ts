import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { ContentBlock, ReadResourceResult } from '@modelcontextprotocol/sdk/types.js';
import type { FtsMatch } from '#main/lib/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { SideEffectType, ToolContract } from '#shared/schemas/toolContract.ts';
import { getIntegrationId } from '../catalog/integrationCatalog.ts';
import { discoverAndBuildTools } from '../tools/discoverAndBuildTools.ts';
import { preflightCheck, type PreflightReport } from '../tools/preflightCheck.ts';
import { maybeRefreshSchemaOnArgErrors, refreshToolCache } from '../tools/refreshToolCache.ts';
import { getCachedToolsByRelevance, type ScoredTool } from '../tools/selection/getCachedToolsByRelevance.ts';
import {
  resolveRequiredTools,
  type RequiredTool,
  type UnresolvedTool,
} from '../tools/selection/resolveRequiredTools.ts';
import {
  agentHiddenFor,
  getCachedTools,
  getCachedToolsByConnectionIds,
  getCachedToolsWithConnectionId,
  getConnectionIdsByActivationMode,
  resolveToolsByName,
  visibleToAgent,
  type ActivationPartition,
} from '../tools/selection/toolSelections.ts';
import { trimByRelevance } from '../tools/selection/trimByRelevance.ts';
import {
  getConnectionCurationTags,
  getFullCatalog,
  getToolCatalog,
  searchToolsCatalog,
  type CurationTags,
  type FullCatalogEntry,
  type ToolCatalogEntry,
  type ToolSearchRow,
} from '../tools/toolCatalog.ts';
import { toolKnowledge } from '../tools/toolKnowledge.ts';
import {
  connectionDisplayName,
  findMcpToolEntry,
  findToolByBareName,
  findToolOwners,
  getMcpToolAnnotations,
  getMcpToolSchema,
  getToolContractHash,
  type ToolOwner,
} from '../tools/toolLookups.ts';
import {
  clearPermissionCache,
  isToolAutoApproved,
  isToolExcluded,
  isToolForceConfirm,
} from '../tools/toolPermissions.ts';
import {
  createBridgeState,
  type BridgeState,
  type DiscoveredTools,
  clearTokenRefresh,
  stopHealthChecks,
} from './bridgeState.ts';
import type { CachedTool, JsonSchema, ToolAnnotations } from './cachedTool.ts';
import { logConnectionEvent } from './callLog.ts';
import { callTool, callToolDetailed, type ToolCallResult } from './callTool.ts';
import {
  connect,
  retryConnect,
  waitForConnections,
  type ConnectOptions,
  type RetryOptions,
  type RetryResult,
} from './connect.ts';
import { clearConnectionErrorMetadata, setConnectionError } from './connectionStatus.ts';
import { disconnect, disconnectAll } from './disconnect.ts';
import type { ConnectionErrorCode } from './errors/classifyConnectionError.ts';
import { probeServiceAvailability } from './health/probeServiceAvailability.ts';
import { restoreConnections } from './health/restoreConnections.ts';
import { runOrphanRecovery } from './health/runOrphanRecovery.ts';
import { clearServiceDegradation, isServiceDegraded } from './health/serviceDegradation.ts';
import { startHealthChecks } from './health/startHealthChecks.ts';
import { emitNeedsReauth, refreshTokenNow, scheduleTokenRefresh } from './health/tokenRefresh.ts';
import { listResources, readResource, type ConnectionResource } from './resources.ts';
import { restartLostConnection } from './restartLostConnection.ts';
import { LocalServerTransport } from './transports/LocalServerTransport.ts';

/**
 * The one way to the servers of the owner's connections. It holds the state and hands every member on to
 * the module that does it.
 */
export class MCPBridge {
  private readonly state: BridgeState;

  constructor(state: BridgeState = createBridgeState([toolKnowledge])) {
    this.state = state;
    state.lifecycle = {
      connected: (connectionId) => scheduleTokenRefresh(state, connectionId),
      lost: (connectionId, uptimeMs) => void restartLostConnection(state, connectionId, uptimeMs),
    };
  }

  setConnectionError(id: string, error: unknown, message?: string, code?: ConnectionErrorCode): void {
    setConnectionError(id, error, message, code);
  }

  clearConnectionErrorMetadata(connectionId: string): void {
    clearConnectionErrorMetadata(connectionId);
  }

  connect(connectionId: string, config: ConnectionConfig, options?: ConnectOptions): Promise<CachedTool[]> {
    return connect(this.state, connectionId, config, options);
  }

  retryConnect(connectionId: string, config: ConnectionConfig, options: RetryOptions): Promise<RetryResult> {
    return retryConnect(this.state, connectionId, config, options);
  }

  waitForConnections(connectionIds: readonly string[], timeoutMs?: number): Promise<{ pending: string[] }> {
    return waitForConnections(this.state, connectionIds, timeoutMs);
  }

  disconnect(connectionId: string): Promise<void> {
    return disconnect(this.state, connectionId);
  }

  disconnectAll(): Promise<void> {
    return disconnectAll(this.state);
  }

  isConnected(connectionId: string): boolean {
    return this.state.clients.has(connectionId);
  }

  getIntegrationId(config: ConnectionConfig | null | undefined): string | null {
    return getIntegrationId(config);
  }

  /** The process of a local server and how long it has been up. */
  getServerProcess(connectionId: string): { pid: number | null; uptimeMs: number } | null {
    const since = this.state.connectedAt.get(connectionId);
    const transport = this.state.clients.get(connectionId)?.transport;
    if (since === undefined || !transport) return null;
    const pid = transport instanceof LocalServerTransport ? transport.pid : null;
    return { pid, uptimeMs: Date.now() - since };
  }

  callTool(connectionId: string, toolName: string, input: Record<string, unknown>): Promise<ContentBlock[]> {
    return callTool(this.state, connectionId, toolName, input);
  }

  callToolDetailed(
    connectionId: string,
    toolName: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<ToolCallResult> {
    return callToolDetailed(this.state, connectionId, toolName, input, signal);
  }

  /** The tools that the connection offers now, under the server's own names. */
  getToolsForConnection(connectionId: string): CachedTool[] {
    if (!this.isConnected(connectionId)) return [];
    const { length } = `mcp_${connectionId}_`;
    const underOwnName = (tool: CachedTool): CachedTool => ({ ...tool, name: tool.name.slice(length) });
    return (this.state.toolCache.get(connectionId) ?? []).map(underOwnName);
  }

  listResources(connectionId: string): Promise<ConnectionResource[]> {
    return listResources(this.state, connectionId);
  }

  readResource(connectionId: string, uri: string): Promise<ReadResourceResult['contents']> {
    return readResource(this.state, connectionId, uri);
  }

  logConnectionEvent(connectionId: string, method: string, latencyMs: number, error?: string): void {
    logConnectionEvent(connectionId, method, latencyMs, error);
  }

  restoreConnections(): Promise<void> {
    return restoreConnections(this.state);
  }

  startHealthChecks(): void {
    startHealthChecks(this.state);
  }

  stopHealthChecks(): void {
    stopHealthChecks(this.state);
  }

  runOrphanRecovery(): Promise<void> {
    return runOrphanRecovery(this.state);
  }

  probeServiceAvailability(): Promise<void> {
    return probeServiceAvailability(this.state);
  }

  isServiceDegraded(connectionId: string): boolean {
    return isServiceDegraded(this.state, connectionId);
  }

  clearServiceDegradation(connectionId: string): void {
    clearServiceDegradation(this.state, connectionId);
  }

  scheduleTokenRefresh(connectionId: string): void {
    scheduleTokenRefresh(this.state, connectionId);
  }

  clearTokenRefresh(connectionId: string): void {
    clearTokenRefresh(this.state, connectionId);
  }

  refreshTokenNow(connectionId: string): Promise<void> {
    return refreshTokenNow(this.state, connectionId);
  }

  emitNeedsReauth(connectionIds: string[]): void {
    emitNeedsReauth(connectionIds);
  }

  discoverAndBuildTools(
    connectionId: string,
    client: Client,
    config?: ConnectionConfig | null,
  ): Promise<DiscoveredTools> {
    return discoverAndBuildTools(connectionId, client, config);
  }

  refreshToolCache(connectionId: string): Promise<boolean> {
    return refreshToolCache(this.state, connectionId);
  }

  maybeRefreshSchemaOnArgErrors(connectionId: string): void {
    maybeRefreshSchemaOnArgErrors(this.state, connectionId);
  }

  clearPermissionCache(connectionId: string): void {
    clearPermissionCache(this.state, connectionId);
  }

  isToolAutoApproved(connectionId: string, bareName: string): boolean {
    return isToolAutoApproved(this.state, connectionId, bareName);
  }

  isToolForceConfirm(connectionId: string, bareName: string): boolean {
    return isToolForceConfirm(connectionId, bareName);
  }

  isToolExcluded(connectionId: string, bareName: string): boolean {
    return isToolExcluded(connectionId, bareName);
  }

  agentHiddenFor(config: ConnectionConfig | null | undefined): ReadonlySet<string> {
    return agentHiddenFor(config);
  }

  visibleToAgent(
    connectionId: string,
    tools: CachedTool[],
    disabledTools: ReadonlySet<string>,
    config: ConnectionConfig | null | undefined,
  ): CachedTool[] {
    return visibleToAgent(connectionId, tools, disabledTools, config);
  }

  getCachedTools(allowedSkills?: readonly string[]): CachedTool[] {
    return getCachedTools(this.state, allowedSkills);
  }

  getCachedToolsWithConnectionId(
    allowedSkills?: readonly string[],
  ): { tool: CachedTool; connectionId: string }[] {
    return getCachedToolsWithConnectionId(this.state, allowedSkills);
  }

  getConnectionIdsByActivationMode(allowedSkills?: readonly string[]): ActivationPartition {
    return getConnectionIdsByActivationMode(this.state, allowedSkills);
  }

  preflightCheck(enabledSkills?: readonly string[]): PreflightReport {
    return preflightCheck(this.state, enabledSkills);
  }

  resolveRequiredTools(entries: readonly RequiredTool[]): {
    tools: CachedTool[];
    unresolved: UnresolvedTool[];
  } {
    return resolveRequiredTools(this.state, entries);
  }

  getCachedToolsByConnectionIds(connectionIds: readonly string[]): CachedTool[] {
    return getCachedToolsByConnectionIds(this.state, connectionIds);
  }

  trimByRelevance(matches: FtsMatch[], workspaceId?: string): FtsMatch[] {
    return trimByRelevance(matches, workspaceId);
  }

  getCachedToolsByRelevance(connectionIds: readonly string[], userMessage: string): Promise<ScoredTool[]> {
    return getCachedToolsByRelevance(this.state, connectionIds, userMessage);
  }

  connectionDisplayName(connectionId: string): string {
    return connectionDisplayName(connectionId);
  }

  findToolOwners(bareName: string): ToolOwner[] {
    return findToolOwners(this.state, bareName);
  }

  findToolByBareName(bareName: string): ToolOwner | undefined {
    return findToolByBareName(this.state, bareName);
  }

  getToolContractHash(toolName: string): string | undefined {
    return getToolContractHash(this.state, toolName);
  }

  findMcpToolEntry(toolName: string): CachedTool | undefined {
    return findMcpToolEntry(this.state, toolName);
  }

  getMcpToolSideEffects(toolName: string): SideEffectType | undefined {
    return findMcpToolEntry(this.state, toolName)?.contract.sideEffects;
  }

  getMcpToolReadOnlyHint(toolName: string): boolean | undefined {
    return findMcpToolEntry(this.state, toolName)?.annotations?.readOnlyHint;
  }

  getMcpToolContract(toolName: string): ToolContract | undefined {
    return findMcpToolEntry(this.state, toolName)?.contract;
  }

  getMcpToolSchema(connectionId: string, toolName: string): JsonSchema | null {
    return getMcpToolSchema(this.state, connectionId, toolName);
  }

  getMcpToolAnnotations(connectionId: string, toolName: string): ToolAnnotations | null {
    return getMcpToolAnnotations(this.state, connectionId, toolName);
  }

  searchToolsCatalog(query: string, connectionIds?: readonly string[], limit?: number): ToolSearchRow[] {
    return searchToolsCatalog(this.state, query, connectionIds, limit);
  }

  getToolCatalog(connectionIds: readonly string[]): ToolCatalogEntry[] {
    return getToolCatalog(this.state, connectionIds);
  }

  getFullCatalog(connectionIds: readonly string[]): FullCatalogEntry[] {
    return getFullCatalog(this.state, connectionIds);
  }

  getConnectionCurationTags(): Map<string, CurationTags> {
    return getConnectionCurationTags(this.state);
  }

  resolveToolsByName(
    bareNames: readonly string[],
    mode: string,
  ): { tools: CachedTool[]; notFound: string[] } {
    return resolveToolsByName(this.state, bareNames, mode);
  }
}
