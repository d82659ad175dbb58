import { eq } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { waitWhileReconnecting } from '#main/tools/index.ts';

/** Why nothing can be sent through a connection now; undefined when it can. One that is on its way is waited for. */
export async function connectionRefusal(
  connectionId: string,
  signal: AbortSignal | undefined,
): Promise<string | undefined> {
  const { name: ofName, status: ofStatus } = connections;
  const read = () =>
    getDb()
      .select({ name: ofName, status: ofStatus })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
  if (!read()) return `There is no connection "${connectionId}". Use list_entities to see what there is.`;
  if (!mcpBridge.isConnected(connectionId)) await waitWhileReconnecting(connectionId, signal && { signal });
  // The wait can end with another status than it began with.
  const { name, status } = read() ?? { name: connectionId, status: 'disconnected' };
  if (status === 'needs_reauth')
    return `${name} needs re-authentication. The user has to sign in again under Connections.`;
  if (!mcpBridge.isConnected(connectionId)) {
    return `${name} does not answer. The user must check the connection in Settings.`;
  }
  if (mcpBridge.isServiceDegraded(connectionId)) return `${name} has a service issue. Try again later.`;
  return undefined;
}
