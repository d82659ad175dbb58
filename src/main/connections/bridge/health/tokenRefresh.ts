/*
 * Renews sign-ins ahead of their expiry by connecting again without asking the owner. The bridge
 * state holds one timer for a connection, and scheduling anew replaces it. When it fires, the
 * refresh either succeeds, is tried again after a growing delay, or ends with the connection
 * marked and a window told. A refusal during a live call joins that last path.
 */
import { appWindows } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { bridgeChannels } from '#bridge/index.ts';
import { type BridgeState, clearTokenRefresh } from '../bridgeState.ts';
import { connect } from '../connect.ts';
import { readConnectionConfig } from '../connectionConfig.ts';
import { markNeedsReauth } from '../connectionStatus.ts';
import { needsReauth } from '../errors/errorFacts.ts';
import { ConnectCancelledError } from '../lifetime.ts';
import {
  MAX_REFRESH_RETRIES,
  REFRESH_BACKOFF_LIMIT_MS,
  REFRESH_BACKOFF_MS,
  REFRESH_LEAD_MS,
  REFRESH_SHORTEST_DELAY_MS,
} from '../limits.ts';
import { rememberChallenge } from '../signIn/challenges.ts';
import { DesktopOAuthProvider } from '../signIn/DesktopOAuthProvider.ts';
import type { ReauthRequiredError } from '../signIn/reauthRequiredError.ts';

const log = createLogger('mcp-token-refresh');

/** The longest wait that a timer can hold; a longer one would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Renews a connection's sign-in shortly before it expires. */
export function scheduleTokenRefresh(state: BridgeState, connectionId: string): void {
  clearTokenRefresh(state, connectionId);
  const expiry = DesktopOAuthProvider.getStoredTokenExpiry(connectionId);
  if (expiry === null) return;
  // With an hour left and a lead of five minutes the timer waits 55 minutes; with two minutes left
  // the difference is negative and the shortest delay of 30 seconds applies.
  const delay = Math.max(expiry - Date.now() - REFRESH_LEAD_MS, REFRESH_SHORTEST_DELAY_MS);
  refreshAfter(state, connectionId, delay, 'Scheduled token refresh failed (non-fatal)');
  log.info({ connectionId, delay }, 'Scheduled proactive token refresh');
}

function refreshAfter(state: BridgeState, connectionId: string, delay: number, failure: string): void {
  const timer = setTimeout(
    () => {
      // The timer has fired, so its handle goes before the refresh starts and cannot be mistaken
      // for one that still waits.
      state.refreshTimers.delete(connectionId);
      refreshTokenNow(state, connectionId).catch((err: unknown) => log.warn({ err, connectionId }, failure));
    },
    Math.min(delay, LONGEST_TIMER_MS),
  );
  state.refreshTimers.set(connectionId, timer.unref());
}

export async function refreshTokenNow(state: BridgeState, connectionId: string): Promise<void> {
  // A second call during a refresh returns at once and does not wait for the first to end.
  if (state.refreshingSet.has(connectionId)) return;
  state.refreshingSet.add(connectionId);
  try {
    const config = readConnectionConfig(connectionId);
    if (!config) return;
    await connect(state, connectionId, config, { interactive: false, refreshTokens: true });
    log.info({ connectionId }, 'Proactive token refresh succeeded');
  } catch (error) {
    if (!(error instanceof ConnectCancelledError)) refreshFailed(state, connectionId, error);
  } finally {
    state.refreshingSet.delete(connectionId);
  }
}

function refreshFailed(state: BridgeState, connectionId: string, error: unknown): void {
  if (needsReauth(error)) {
    log.warn({ connectionId }, 'Proactive refresh failed — connection needs re-authorization');
    signInEnded(connectionId);
    return;
  }
  // Orphan recovery raises the same count, so its failures use up retries here.
  const failures = (state.failureCounts.get(connectionId) ?? 0) + 1;
  state.failureCounts.set(connectionId, failures);
  log.warn({ err: error, connectionId, failures }, 'Proactive token refresh failed');
  if (failures > MAX_REFRESH_RETRIES) return;
  // The first failure waits 30 seconds, the fourth 240, and the fifth is cut from 480 to 300. A
  // sixth gets no timer.
  const delay = Math.min(REFRESH_BACKOFF_MS * 2 ** (failures - 1), REFRESH_BACKOFF_LIMIT_MS);
  clearTokenRefresh(state, connectionId);
  refreshAfter(state, connectionId, delay, 'Token refresh retry failed (non-fatal)');
  log.info({ connectionId, delay }, 'Scheduled token refresh retry');
}

/** A live connection's server wants a sign-in for something. The owner's next connect makes it. */
export function callRefused(error: ReauthRequiredError): void {
  rememberChallenge(error);
  signInEnded(error.connectionId);
}

/** Only the owner can bring the connection back. They are told once. */
export function signInEnded(connectionId: string): void {
  // The message depends on what `markNeedsReauth` returns, which keeps a repeated refusal from
  // telling the owner again.
  if (markNeedsReauth(connectionId)) emitNeedsReauth([connectionId]);
}

/** Tells the window which connections the owner has to sign in to again. */
export function emitNeedsReauth(connectionIds: string[]): void {
  // One window is enough, but a destroyed one cannot receive anything. Without a window the
  // message is dropped, not kept for later.
  const window = appWindows.all().find((open) => !open.isDestroyed());
  if (!window) return;
  try {
    window.contents.send(bridgeChannels.connectionsNeedReauth, connectionIds);
    log.info({ connectionIds }, 'Sent needs_reauth notification to renderer');
  } catch (err) {
    log.debug({ err }, 'The window could not be told (non-fatal)');
  }
}
