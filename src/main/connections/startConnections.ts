/*
 * Starts the connections in the background and returns at once with a function that stops their
 * upkeep. The steps run one after the other, and most failures are only logged so that the next
 * step still runs. An abort signal links the two halves: stopping sets it, and the start-up looks
 * at it after its longer waits.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import { roomReplyUpkeep } from '#main/contracts/startupWork.ts';
import { RESTORE_WAIT_MS } from './bridge/limits.ts';
import { mcpBridge } from './bridge/theBridge.ts';
import { resolveShellPath } from './bridge/transports/shellPath.ts';
import { warmManagedSources } from './sources/managedSources.ts';
import { connectionUpdateChecker } from './packages/connectionUpdateChecker.ts';
import { tellOfLostSecrets } from './vault/tellOfLostSecrets.ts';
import { sealStoredConfigs } from './setup/sealStoredConfigs.ts';

const log = createLogger('connections');

/** Brings the owner's connections back, without holding anything up, and looks after them until it is stopped. */
export function startConnections(): () => void {
  const stopped = new AbortController();
  void warmManagedSources();
  void bringBack(stopped.signal);
  return () => {
    // The abort covers a start-up that is still waiting; the two stops below cover one that has
    // already begun the checks.
    stopped.abort();
    mcpBridge.stopHealthChecks();
    connectionUpdateChecker.stop();
  };
}

async function bringBack(stopped: AbortSignal): Promise<void> {
  try {
    // Comes before the restoring, because programs started then inherit the PATH.
    await resolveShellPath();
  } catch (err) {
    log.warn({ err }, 'Shell PATH resolution failed (non-fatal — MCP will spawn with unresolved PATH)');
  }
  if (stopped.aborted) return;
  try {
    tellOfLostSecrets();
  } catch (err) {
    log.warn({ err }, 'Whether stored secrets can still be read is not known (non-fatal)');
  }
  try {
    sealStoredConfigs();
  } catch (err) {
    log.warn({ err }, 'Stored keys of connections could not be cleared away (non-fatal)');
  }
  try {
    // After the time limit the start-up moves on while slow connections keep restoring. With ref:
    // false the timer doesn't keep the process alive.
    await Promise.race([mcpBridge.restoreConnections(), delay(RESTORE_WAIT_MS, undefined, { ref: false })]);
    // Without this look, a stop during the wait would be followed by checks that nobody stops any
    // more.
    if (stopped.aborted) return;
    mcpBridge.startHealthChecks();
    connectionUpdateChecker.start();
  } catch (err) {
    log.warn({ err }, 'MCP connection restoration failed (non-fatal)');
    // A failed restoration also skips the reply check below.
    return;
  }
  try {
    const result = await roomReplyUpkeep.checkUnconfirmedRoomReplies();
    if (result.checked > 0) log.info(result, 'Unconfirmed Gmail replies checked');
  } catch (err) {
    log.warn({ err }, 'Unconfirmed reply check failed (non-fatal)');
  }
}
