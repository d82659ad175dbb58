/*
 * Brings connections up and tracks the attempts in the shared `BridgeState`. An attempt fills the
 * secrets into the configuration, opens a client, discovers its tools, writes the status to the
 * database and only then enters the client in the state, so a plain reconnect leaves the old
 * client serving until the new one is ready. Callers that arrive during an attempt share its
 * promise, unless they ask to start anew, which ends the old lifetime and client first. The signal
 * of the lifetime runs through the whole attempt and stops it between steps. Retries and waiting
 * build on the same promises.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { createLogger } from '#main/log/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { discoverAndBuildTools } from '../tools/discoverAndBuildTools.ts';
import { CLIENT_INFO_KEY, deleteConnectionCredential, TOKENS_KEY } from '../vault/connectionCredentials.ts';
import type { BridgeState, DiscoveredTools } from './bridgeState.ts';
import type { CachedTool } from './cachedTool.ts';
import { closeClient, retireClient } from './clientCalls.ts';
import { fillConnectionConfig } from './connectionConfig.ts';
import { markConnectionConnected } from './connectionStatus.ts';
import { forgetConnection } from './disconnect.ts';
import { classifyRestoreError, failureLevel } from './errors/classifyConnectionError.ts';
import { errorText, NeedsOwnerError } from './errors/errorFacts.ts';
import { clearServiceDegradation } from './health/serviceDegradation.ts';
import { ConnectCancelledError, endLifetime, lifetimeOf } from './lifetime.ts';
import { ConnectionSecrets } from './secrets/ConnectionSecrets.ts';
import { loadProtocol } from './loadProtocol.ts';
import { asRemoteConfig } from './transports/remoteConfig.ts';
import type { Attempt } from './transports/shakeHands.ts';

const log = createLogger('mcp-connect');

export interface ConnectOptions {
  /** False for background work: it never opens a browser. */
  interactive?: boolean;
  /** Register as a new client, once, when the server no longer knows the old registration. */
  allowClientInfoResetRetry?: boolean;
  /** Renew the sign-in of a remote connection, although it may still be good. */
  refreshTokens?: boolean;
  /** The settings or the sign-in have changed: nothing goes on that began with the old ones. */
  anew?: boolean;
}

/** Connects, or joins the attempt that is under way. A live client is replaced once the new one is ready. */
export function connect(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  options: ConnectOptions = {},
): Promise<CachedTool[]> {
  const running = state.connectPromises.get(connectionId);
  // Whoever joins gets the running attempt as it was started; their own `interactive` or
  // `refreshTokens` has no effect on it.
  if (running && !options.anew) return running;
  // Runs up to its first await at once, so the old lifetime is ended before the next line asks for
  // a signal. The other way round, the new attempt would hold the signal that is being ended.
  const cleared = options.anew ? startOver(state, connectionId) : undefined;
  const signal = lifetimeOf(state, connectionId);
  state.connectingIds.add(connectionId);
  const begin = async () => {
    await cleared;
    return connectInternal(state, connectionId, config, options, signal);
  };
  const attempt = begin().finally(() => {
    // Another attempt may have taken its place.
    if (state.connectPromises.get(connectionId) !== attempt) return;
    state.connectPromises.delete(connectionId);
    state.connectingIds.delete(connectionId);
  });
  // Nothing is awaited between the lookup at the top and this line, so two callers can't both
  // start an attempt. The `finally` callback above runs later than this, and finds the promise
  // already entered.
  state.connectPromises.set(connectionId, attempt);
  return attempt;
}

/** Resolves when the old server has ended, so that two of them never want the same port or file. */
async function startOver(state: BridgeState, connectionId: string): Promise<void> {
  endLifetime(state, connectionId);
  const client = state.clients.get(connectionId);
  if (!client) return;
  // Forgotten before it is closed, so that the `onclose` handler from `goLive` no longer finds
  // this client in the state and doesn't report it as lost.
  forgetConnection(state, connectionId);
  await retireClient(state, client);
}

async function connectInternal(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  options: ConnectOptions,
  signal: AbortSignal,
): Promise<CachedTool[]> {
  // Waiting for the old server to end takes time, in which this attempt may have been cancelled
  // too.
  signal.throwIfAborted();
  const filled = fillConnectionConfig(connectionId, config);
  const remote = asRemoteConfig(filled);
  const secrets = new ConnectionSecrets(connectionId);
  // The filled values have to be known here before the first step runs, since errors that leave
  // `tryOnce` are masked with them.
  secrets.addConfig(filled);
  const { interactive = true } = options;
  const toolsChanged = () => state.lifecycle.toolsChanged(connectionId);
  const steps = () =>
    connectOnce(state, connectionId, remote ?? filled, options, { signal, secrets, toolsChanged });
  const tryOnce = async () => {
    try {
      // The `await` matters: a promise returned without it would reject outside this `try`, and
      // its error would go out unmasked.
      if (!remote) return await steps();
      const { withSignIn } = await import('./signIn/withSignIn.ts');
      return await withSignIn(connectionId, remote, { interactive, signal }, steps);
    } catch (error) {
      throw secrets.mask().error(error);
    }
  };
  try {
    return await tryOnce();
  } catch (error) {
    // A cancelled attempt reports the reason of the cancellation, whatever error it caused on the
    // way, and never registers again.
    signal.throwIfAborted();
    if (!options.allowClientInfoResetRetry || !isForeignRegistration(error)) throw error;
    log.info({ connectionId }, 'Client registration no longer fits — registering again');
    deleteConnectionCredential(connectionId, CLIENT_INFO_KEY);
    // Tokens belong to the client registration they were issued to, so they go together with it.
    deleteConnectionCredential(connectionId, TOKENS_KEY);
    // Stands outside the `try`, so a second failure reaches the caller and there is no third
    // round.
    return tryOnce();
  }
}

/**
 * The dots match any one character: both `invalid_client` and `invalid client` count, in upper or
 * lower case.
 */
const isForeignRegistration = (error: unknown): boolean =>
  /client.?id mismatch|invalid.client|unauthorized.client|client information is bound to/i.test(
    errorText(error),
  );

async function connectOnce(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  { interactive = true, refreshTokens = false }: ConnectOptions,
  attempt: Attempt,
): Promise<CachedTool[]> {
  const { signal } = attempt;
  // One after the other, since each of them keeps the process busy for a moment.
  await loadProtocol();
  const { openClient } = await import('./transports/openClient.ts');
  // Last check before a client is opened; the loading above may have outlasted the lifetime.
  signal.throwIfAborted();
  const client = await openClient(state, connectionId, config, { interactive, refreshTokens }, attempt);
  let tools: DiscoveredTools;
  try {
    tools = await discoverAndBuildTools(connectionId, client, config);
    signal.throwIfAborted();
    // The server may have ended between its last answer and now.
    if (!client.transport) throw new Error('The server stopped right after it was started.');
    // From the last check of the signal to `goLive` nothing is awaited, so no cancellation can
    // slip in between. False means that the row is gone; the attempt then ends as cancelled.
    const isStored = markConnectionConnected(connectionId, tools.cached.length);
    if (!isStored) throw new ConnectCancelledError();
  } catch (error) {
    // The state doesn't know this client yet, so nobody else would close it.
    await closeClient(client);
    throw error;
  }

  goLive(state, connectionId, client, tools);
  if (interactive) clearServiceDegradation(state, connectionId);
  return tools.cached;
}

/**
 * The new client takes its place in the map before the old one is retired, so the old one's
 * `onclose` sees a stranger there and stays silent.
 */
function goLive(state: BridgeState, connectionId: string, client: Client, tools: DiscoveredTools): void {
  const replaced = state.clients.get(connectionId);
  state.clients.set(connectionId, client);
  state.connectedAt.set(connectionId, Date.now());
  state.failureCounts.delete(connectionId);
  state.toolCache.set(connectionId, tools.cached);
  if (replaced) void retireClient(state, replaced);
  const since = Date.now();
  client.onclose = () => {
    // Only an unexpected end of the current client goes further, not that of a replaced one or one
    // that `disconnect` is closing. The tool cache is kept, by which `disconnect` still knows that
    // the connection was up.
    if (state.clients.get(connectionId) !== client || state.disconnectingIds.has(connectionId)) return;
    state.clients.delete(connectionId);
    state.connectedAt.delete(connectionId);
    state.lifecycle.lost(connectionId, Date.now() - since);
  };
  for (const observer of state.toolObservers) observer.toolsDiscovered?.(state, connectionId, tools);
  state.lifecycle.connected(connectionId);
}

/** Those of the given connections that are still connecting after the wait. None is started. */
export async function waitForConnections(
  state: BridgeState,
  connectionIds: readonly string[],
  timeoutMs = 2000,
): Promise<{ pending: string[] }> {
  const waited = [...new Set(connectionIds)].filter((id) => state.connectingIds.has(id));
  if (waited.length === 0) return { pending: [] };
  const over = new AbortController();
  // A failed attempt counts as finished too. With the default, an attempt that takes 500 ms ends
  // the wait then, and one that takes 5 seconds is reported as pending after 2.
  await Promise.race([
    Promise.allSettled(waited.map(async (id) => state.connectPromises.get(id))),
    delay(Math.max(0, timeoutMs), undefined, { signal: over.signal }).catch(() => {}),
  ]);
  // Stops the timer when the attempts were quicker; its rejection is caught above.
  over.abort();
  return { pending: waited.filter((id) => state.connectingIds.has(id)) };
}

export interface RetryOptions {
  /**
   * Counts the first try as well: 1 means no repetition.
   */
  maxAttempts: number;
  interactive: boolean;
  /**
   * Multiplied by the number of the failed attempt: with 1000 and three attempts, the waits are
   * 1000 and 2000 ms, and none follows the last.
   */
  backoffMs: number;
}

export interface RetryResult {
  restored: boolean;
  lastError: unknown;
}

/** Connects, trying again after failures that may pass. Ends with a disconnect. Never fails. */
export async function retryConnect(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  { maxAttempts, interactive, backoffMs }: RetryOptions,
): Promise<RetryResult> {
  const signal = lifetimeOf(state, connectionId);
  let lastError: unknown;
  for (let attempt = 1; attempt <= maxAttempts && !signal.aborted; attempt++) {
    try {
      await connect(state, connectionId, config, { interactive });
      return { restored: true, lastError: undefined };
    } catch (error) {
      lastError = error;
      log[failureLevel(error)]({ err: error, connectionId, attempt }, 'Restore attempt failed');
      // Errors that only the owner can resolve, and those not classed as transient, would fail the
      // same way again.
      if (error instanceof NeedsOwnerError || classifyRestoreError(error) !== 'transient') break;
      if (attempt < maxAttempts) {
        // A disconnect cuts the wait short, and the loop condition then ends the loop. `ref:
        // false` keeps the timer from holding the process open.
        await delay(attempt * backoffMs, undefined, { signal, ref: false }).catch(() => {});
      }
    }
  }
  return { restored: false, lastError: signal.aborted ? signal.reason : lastError };
}
