/*
 * Takes connections down, one or all of them. Both ways go through `close`, which cancels a
 * running attempt, closes the client and its browser host, and then clears the connection's
 * entries in the shared state. Only a single disconnect goes on to tell the observers and prune
 * learned patterns, and only if the connection had tools.
 */
import { eq } from 'drizzle-orm';
import { browserHost } from '#main/contracts/browserHost.ts';
import { connections, getDb, isDbAvailable } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type BridgeState, clearTokenRefresh, stopHealthChecks } from './bridgeState.ts';
import { closeClient } from './clientCalls.ts';
import { ConnectCancelledError, endLifetime } from './lifetime.ts';
import { patternMemory } from '#main/contracts/patternMemory.ts';

const log = createLogger('mcp-disconnect');

/** Closes a connection and forgets it, or ends the attempt to connect. The stored status stays. */
export async function disconnect(state: BridgeState, connectionId: string): Promise<void> {
  const wasLive = await close(state, connectionId);
  if (!wasLive) return;
  for (const observer of state.toolObservers) observer.connectionClosed?.(state, connectionId);
  pruneLearnedPatterns(connectionId);
}

/** Ends everything at once for the end of the application. What was learned from the connections stays. */
export async function disconnectAll(state: BridgeState): Promise<void> {
  stopHealthChecks(state);
  state.running.abort(new ConnectCancelledError());
  for (const connectionId of state.refreshTimers.keys()) clearTokenRefresh(state, connectionId);
  // An id may be live, connecting and have a lifetime at once; the set closes it once.
  const ids = new Set([...state.clients.keys(), ...state.connectPromises.keys(), ...state.lifetimes.keys()]);
  const live = state.clients.size;
  const retired = [...state.retired];
  // Emptied before closing, so that a call ending meanwhile in `whileCalling` doesn't close the
  // same client again.
  state.retired.clear();
  await Promise.allSettled([...[...ids].map((id) => close(state, id)), ...retired.map(closeClient)]);
  // An aborted controller can't be reset, so later connects need a new one.
  state.running = new AbortController();
  log.info({ count: live }, 'All MCP connections closed');
}

async function close(state: BridgeState, connectionId: string): Promise<boolean> {
  clearTokenRefresh(state, connectionId);
  const attempt = state.connectPromises.get(connectionId);
  // Removed before anything is awaited, so a connect that comes meanwhile starts its own attempt
  // instead of joining the cancelled one.
  state.connectPromises.delete(connectionId);
  state.connectingIds.delete(connectionId);
  endLifetime(state, connectionId);

  const client = state.clients.get(connectionId);
  // A server that stopped by itself and was about to come back has left its tools behind.
  const wasLive = state.toolCache.has(connectionId);
  // Tells the `onclose` handler that this end is intended, so it isn't reported as lost.
  if (client) state.disconnectingIds.add(connectionId);
  try {
    // The attempt is expected to reject once its lifetime has ended; `allSettled` waits for that
    // without throwing.
    await Promise.allSettled([attempt, client && closeClient(client)]);
    await closeBrowser(connectionId);
    // A new connect may have gone live during the waits above. Its client differs from the one
    // closed here, and its entries must stay.
    if (state.clients.get(connectionId) === client) forgetConnection(state, connectionId);
  } finally {
    state.disconnectingIds.delete(connectionId);
  }
  return wasLive;
}

async function closeBrowser(connectionId: string): Promise<void> {
  try {
    await browserHost.closeHost(connectionId);
  } catch (err) {
    log.warn({ err, connectionId }, 'browser host close failed (non-fatal)');
  }
}

/**
 * Only clears memory; closing the client is up to the caller.
 */
export function forgetConnection(state: BridgeState, connectionId: string): void {
  for (const memory of [
    state.clients,
    state.toolCache,
    state.connectedAt,
    state.permissionCache,
    state.serviceFailureCounts,
    state.serviceDegradedSince,
    state.lastServiceProbe,
    state.argValidationFailures,
    state.lastSchemaRefresh,
    state.stderrTail,
  ]) {
    memory.delete(connectionId);
  }
}

/**
 * Needs the row for its workspace, so nothing is pruned once the row is deleted. Errors of the
 * query and of the pruning itself both end in `fail`, and the disconnect still succeeds.
 */
function pruneLearnedPatterns(connectionId: string): void {
  if (!isDbAvailable()) return;
  const fail = (err: unknown) => log.warn({ err, connectionId }, 'Pattern pruning failed (non-fatal)');
  try {
    const row = getDb()
      .select({ workspaceId: connections.workspaceId })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    if (row) patternMemory.pruneStalePatterns(connectionId, row.workspaceId).catch(fail);
  } catch (err) {
    fail(err);
  }
}
