import { setTimeout as sleep } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';

export type RoomConnectionState = 'live' | 'reconnecting' | 'broken';

/**
 * Whether a connection can be used now. One that should be up and is not is on its way: the bridge connects
 * it again by itself. Everything else waits for the owner.
 */
export function connectionState(
  connectionId: string,
  status: string | null | undefined,
): RoomConnectionState {
  if (status !== 'connected' && status !== 'connecting') return 'broken';
  return mcpBridge.isConnected(connectionId) ? 'live' : 'reconnecting';
}

/** Gives a connection time to come back; answers how it stands then. */
export async function waitWhileReconnecting(
  connectionId: string,
  {
    timeoutMs = 90_000,
    pollMs = 500,
    signal,
  }: { timeoutMs?: number; pollMs?: number; signal?: AbortSignal } = {},
): Promise<RoomConnectionState> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const state = connectionState(connectionId, readConnectionStatus(connectionId));
    if (state !== 'reconnecting' || Date.now() >= deadline || signal?.aborted) return state;
    await sleep(pollMs, undefined, signal && { signal }).catch(() => undefined);
  }
}

function readConnectionStatus(connectionId: string): string | undefined {
  const { id, status, revoked } = connections;
  const row = getDb().select({ status, revoked }).from(connections).where(eq(id, connectionId)).get();
  return row?.revoked ? 'revoked' : row?.status;
}
