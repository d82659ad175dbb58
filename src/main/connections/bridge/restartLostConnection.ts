/*
 * Handles an MCP server that stopped without being asked to. It counts short runs in a row in the
 * bridge state, which lasts between calls, and either reconnects without interaction or gives up.
 * Failures other than a cancellation share one ending: observers are told, the connection is
 * forgotten, and the reason is recorded.
 */
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from './bridgeState.ts';
import { retryConnect } from './connect.ts';
import { readConnectionConfig } from './connectionConfig.ts';
import { setConnectionError } from './connectionStatus.ts';
import { forgetConnection } from './disconnect.ts';
import { needsReauth } from './errors/errorFacts.ts';
import { signInEnded } from './health/tokenRefresh.ts';
import { ConnectCancelledError } from './lifetime.ts';
import { MAX_SHORT_LIVES, RESTORE_ATTEMPTS, RESTORE_BACKOFF_MS, SHORT_LIFE_MS } from './limits.ts';

const log = createLogger('mcp-restart');

/** Brings a server back that stopped by itself, unless it keeps stopping. Never fails. */
export async function restartLostConnection(
  state: BridgeState,
  connectionId: string,
  uptimeMs: number,
): Promise<void> {
  const lastLine = state.stderrTail.get(connectionId)?.at(-1);
  log.warn({ connectionId, lastLine, uptimeMs }, 'MCP server stopped by itself');
  // With 1 stored, another run under SHORT_LIFE_MS makes 2; a run of SHORT_LIFE_MS or longer
  // resets it to 0.
  const shortLives = uptimeMs < SHORT_LIFE_MS ? (state.shortLives.get(connectionId) ?? 0) + 1 : 0;
  state.shortLives.set(connectionId, shortLives);
  try {
    if (shortLives >= MAX_SHORT_LIVES) {
      // Cleared so that a later connect starts counting afresh. The throw goes to the catch below.
      state.shortLives.delete(connectionId);
      throw new Error(
        'The server of this connection keeps stopping. Check its settings, then connect again.',
      );
    }
    await restart(state, connectionId);
  } catch (error) {
    if (error instanceof ConnectCancelledError) return;
    log.warn({ err: error, connectionId }, 'MCP server could not be restarted');
    for (const observer of state.toolObservers) observer.connectionClosed?.(state, connectionId);
    forgetConnection(state, connectionId);
    if (needsReauth(error)) signInEnded(connectionId);
    else setConnectionError(connectionId, error);
  }
}

async function restart(state: BridgeState, connectionId: string): Promise<void> {
  const config = readConnectionConfig(connectionId);
  // Without a configuration there is nothing to restart, so this counts as a cancellation and sets
  // no error.
  if (!config) throw new ConnectCancelledError();
  const { restored, lastError } = await retryConnect(state, connectionId, config, {
    maxAttempts: RESTORE_ATTEMPTS,
    interactive: false,
    backoffMs: RESTORE_BACKOFF_MS,
  });
  // Rethrown because the caller's catch picks between an ended sign-in and a plain error.
  if (!restored) throw lastError;
  log.info({ connectionId }, 'MCP server restarted');
}
