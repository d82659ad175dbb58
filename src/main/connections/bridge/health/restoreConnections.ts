import { and, eq, inArray } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../bridgeState.ts';
import { retryConnect } from '../connect.ts';
import { markNeedsReauth, setConnectionError } from '../connectionStatus.ts';
import { needsReauth } from '../errors/errorFacts.ts';
import { ConnectCancelledError } from '../lifetime.ts';
import { RESTORE_AT_ONCE, RESTORE_ATTEMPTS, RESTORE_BACKOFF_MS } from '../limits.ts';

const log = createLogger('mcp-restore');

/** Brings back what was connected when the application ended, a few at a time. */
export async function restoreConnections(state: BridgeState): Promise<void> {
  const { signal } = state.running;
  const waiting = findInterrupted().map(({ id }) => id);
  const count = waiting.length;
  let restored = 0;
  const work = async () => {
    for (let id = waiting.shift(); id !== undefined && !signal.aborted; id = waiting.shift()) {
      try {
        // The owner may have removed or changed it while it waited for its turn.
        const [row] = findInterrupted(id);
        if (row && (await restore(state, id, row.config))) restored++;
      } catch (err) {
        log.warn({ err, connectionId: id }, 'Connection could not be restored');
      }
    }
  };
  await Promise.all(Array.from({ length: RESTORE_AT_ONCE }, work));
  log.info({ restored, count }, 'Connections restored');
}

function findInterrupted(connectionId?: string) {
  const { id, status, config, revoked, approvedCommandHash } = connections;
  const isChosen = connectionId === undefined ? undefined : eq(id, connectionId);
  return getDb()
    .select({ id, status, config, revoked, approvedCommandHash })
    .from(connections)
    .where(and(inArray(status, ['connected', 'connecting', 'error']), isChosen))
    .all()
    .filter((row) => !row.revoked && (row.status !== 'error' || mayStartByItself(row)));
}

/** A local program that failed goes on only where the owner has let it run: no question comes up out of nowhere. */
export const mayStartByItself = ({
  config,
  approvedCommandHash,
}: Pick<typeof connections.$inferSelect, 'config' | 'approvedCommandHash'>): boolean =>
  config.transport !== 'stdio' || Boolean(approvedCommandHash);

async function restore(
  state: BridgeState,
  connectionId: string,
  config: typeof connections.$inferSelect.config,
): Promise<boolean> {
  if (state.clients.has(connectionId)) return true;
  const { restored, lastError } = await retryConnect(state, connectionId, config, {
    maxAttempts: RESTORE_ATTEMPTS,
    interactive: false,
    backoffMs: RESTORE_BACKOFF_MS,
  });
  if (restored) return true;
  if (lastError instanceof ConnectCancelledError) return false;
  if (needsReauth(lastError)) markNeedsReauth(connectionId);
  else setConnectionError(connectionId, lastError);
  return false;
}
