/*
 * Assembles one object out of many functions that live in their own modules. Functions that need
 * the bridge's record are bound to one `BridgeState`, so callers leave that argument out; the
 * others are copied on as they are. The constructor also fills in the state's `lifecycle`, through
 * which connecting code triggers token refreshes, restarts and new tool lists. Since every bound
 * function works on the same state object, a change made through one of them is seen by the rest.
 */
import { bindAll, type BoundTo } from '#main/lib/index.ts';
import type { SideEffectType, ToolContract } from '#shared/schemas/toolContract.ts';
import { getIntegrationId } from '../catalog/integrationCatalog.ts';
import { discoverAndBuildTools } from '../tools/discoverAndBuildTools.ts';
import { preflightCheck } from '../tools/preflightCheck.ts';
import { maybeRefreshSchemaOnArgErrors, refreshToolCache } from '../tools/refreshToolCache.ts';
import { getCachedToolsByRelevance } from '../tools/selection/getCachedToolsByRelevance.ts';
import { resolveRequiredTools } from '../tools/selection/resolveRequiredTools.ts';
import {
  agentHiddenFor,
  getCachedTools,
  getCachedToolsByConnectionIds,
  getCachedToolsWithConnectionId,
  getConnectionIdsByActivationMode,
  resolveToolsByName,
  visibleToAgent,
} from '../tools/selection/toolSelections.ts';
import { trimByRelevance } from '../tools/selection/trimByRelevance.ts';
import {
  getConnectionCurationTags,
  getFullCatalog,
  getToolCatalog,
  searchToolsCatalog,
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
} from '../tools/toolLookups.ts';
import {
  clearPermissionCache,
  isToolAutoApproved,
  isToolExcluded,
  isToolForceConfirm,
} from '../tools/toolPermissions.ts';
import { createBridgeState, type BridgeState, clearTokenRefresh, stopHealthChecks } from './bridgeState.ts';
import type { CachedTool } from './cachedTool.ts';
import { logConnectionEvent } from './callLog.ts';
import { callTool, callToolDetailed } from './callTool.ts';
import { connect, retryConnect, waitForConnections } from './connect.ts';
import { clearConnectionErrorMetadata, setConnectionError } from './connectionStatus.ts';
import { disconnect, disconnectAll } from './disconnect.ts';
import { probeServiceAvailability } from './health/probeServiceAvailability.ts';
import { restoreConnections } from './health/restoreConnections.ts';
import { runOrphanRecovery } from './health/runOrphanRecovery.ts';
import { clearServiceDegradation, isServiceAway, isServiceDegraded } from './health/serviceDegradation.ts';
import { startHealthChecks } from './health/startHealthChecks.ts';
import { emitNeedsReauth, refreshTokenNow, scheduleTokenRefresh } from './health/tokenRefresh.ts';
import { listResources, readResource } from './resources.ts';
import { restartLostConnection } from './restartLostConnection.ts';
import { LocalServerTransport } from './transports/LocalServerTransport.ts';

/**
 * Having a client in the map is what counts as connected; an attempt that is still under way does
 * not count by itself.
 */
const isConnected = (state: BridgeState, connectionId: string): boolean => state.clients.has(connectionId);

/** The process of a local server and how long it has been up. */
function getServerProcess(
  state: BridgeState,
  connectionId: string,
): { pid: number | null; uptimeMs: number } | null {
  // Both the start time and a client with a transport are needed. If either is missing the result
  // is null, which differs from a result whose `pid` is null.
  const since = state.connectedAt.get(connectionId);
  const transport = state.clients.get(connectionId)?.transport;
  if (since === undefined || !transport) return null;
  // Other transports have no local process to name, so they report their uptime with a null `pid`.
  const pid = transport instanceof LocalServerTransport ? transport.pid : null;
  return { pid, uptimeMs: Date.now() - since };
}

/** The tools that the connection offers now, under the server's own names. */
function getToolsForConnection(state: BridgeState, connectionId: string): CachedTool[] {
  // Checked apart from the cache, which can still hold tools after the client has gone, as when a
  // server ends by itself.
  if (!isConnected(state, connectionId)) return [];
  // The prefix is cut by length, not by searching for underscores, which ids and tool names may
  // contain. For the id `ab1` the prefix `mcp_ab1_` has 8 characters, so `mcp_ab1_read_file`
  // becomes `read_file`.
  const { length } = `mcp_${connectionId}_`;
  // Makes a shallow copy, so the cached entry keeps its qualified name for lookups.
  const underOwnName = (tool: CachedTool): CachedTool => ({ ...tool, name: tool.name.slice(length) });
  return (state.toolCache.get(connectionId) ?? []).map(underOwnName);
}

const getMcpToolContract = (state: BridgeState, toolName: string): ToolContract | undefined =>
  findMcpToolEntry(state, toolName)?.contract;

/**
 * Undefined when no entry is found for the tool, which is not the same as a tool without side
 * effects.
 */
const getMcpToolSideEffects = (state: BridgeState, toolName: string): SideEffectType | undefined =>
  getMcpToolContract(state, toolName)?.sideEffects;

/**
 * Undefined stands both for a tool that is not found and for one whose server gives no hint, so
 * callers must not read it as false.
 */
const getMcpToolReadOnlyHint = (state: BridgeState, toolName: string): boolean | undefined =>
  findMcpToolEntry(state, toolName)?.annotations?.readOnlyHint;

/** Each takes the bridge's state first. */
const ofState = {
  isConnected,
  getServerProcess,
  getToolsForConnection,
  getMcpToolContract,
  getMcpToolSideEffects,
  getMcpToolReadOnlyHint,
  connect,
  retryConnect,
  waitForConnections,
  disconnect,
  disconnectAll,
  callTool,
  callToolDetailed,
  listResources,
  readResource,
  restoreConnections,
  startHealthChecks,
  stopHealthChecks,
  runOrphanRecovery,
  probeServiceAvailability,
  isServiceAway,
  isServiceDegraded,
  clearServiceDegradation,
  scheduleTokenRefresh,
  clearTokenRefresh,
  refreshTokenNow,
  refreshToolCache,
  maybeRefreshSchemaOnArgErrors,
  clearPermissionCache,
  isToolAutoApproved,
  getCachedTools,
  getCachedToolsWithConnectionId,
  getConnectionIdsByActivationMode,
  preflightCheck,
  resolveRequiredTools,
  getCachedToolsByConnectionIds,
  getCachedToolsByRelevance,
  findToolOwners,
  findToolByBareName,
  getToolContractHash,
  findMcpToolEntry,
  getMcpToolSchema,
  getMcpToolAnnotations,
  searchToolsCatalog,
  getToolCatalog,
  getFullCatalog,
  getConnectionCurationTags,
  resolveToolsByName,
};

/**
 * These are copied without binding, so their parameters stay as declared. A function that takes
 * the state first belongs in `ofState`; here its callers would have to pass the state themselves.
 */
const ofAnyBridge = {
  setConnectionError,
  clearConnectionErrorMetadata,
  getIntegrationId,
  logConnectionEvent,
  emitNeedsReauth,
  discoverAndBuildTools,
  isToolForceConfirm,
  isToolExcluded,
  agentHiddenFor,
  visibleToAgent,
  trimByRelevance,
  connectionDisplayName,
};

/**
 * Derived from the two records, so adding a function to either one changes the type and the object
 * together.
 */
type Members = BoundTo<BridgeState, typeof ofState> & typeof ofAnyBridge;

/**
 * The cast is needed because TypeScript cannot see members that `Object.assign` adds at run time.
 */
const BoundMembers = class {
  constructor(state: BridgeState) {
    // The functions become properties of the instance, not of the prototype. A subclass method of
    // the same name would therefore be hidden by them, and `super.connect` would find nothing. On
    // a name that is in both records, the one from `ofAnyBridge` wins.
    Object.assign(this, bindAll(state, ofState), ofAnyBridge);
  }
} as new (state: BridgeState) => Members;

/** The one way to the servers of the owner's connections. */
export class MCPBridge extends BoundMembers {
  protected readonly state: BridgeState;

  /**
   * Only the default state gets `toolKnowledge` as an observer. A state that is passed in keeps
   * the observers it was created with, so a plain `createBridgeState()` gives a bridge without
   * any.
   */
  constructor(state: BridgeState = createBridgeState([toolKnowledge])) {
    super(state);
    this.state = state;
    // Replaces the callbacks that do nothing, with which a state starts. They belong to the state,
    // so a second bridge built on the same one would take them over.
    state.lifecycle = {
      connected: (connectionId) => scheduleTokenRefresh(state, connectionId),
      // The restart is begun but not awaited: `lost` returns nothing, so whoever reports the loss
      // goes on at once.
      lost: (connectionId, uptimeMs) => void restartLostConnection(state, connectionId, uptimeMs),
      toolsChanged: (connectionId) => void refreshToolCache(state, connectionId),
    };
  }
}
