import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { CatalogTool } from './toolCatalog.ts';

/** Best first. */
const HEALTHS = ['ok', 'degraded', 'down'] as const;
export type Health = (typeof HEALTHS)[number];

export interface ConnectionHealthSnapshot {
  workspaceId: string;
  /** A connection that is not known is down. */
  get(connectionId: string): Health;
  entries(): [string, Health][];
}

export function getConnectionHealthSnapshot(workspaceId: string): ConnectionHealthSnapshot {
  const rows = getDb().select({ id: connections.id, status: connections.status }).from(connections).all();
  const healths = new Map(
    rows.map(({ id, status }): [string, Health] => {
      if (status !== 'connected') return [id, 'down'];
      return [id, mcpBridge.isServiceDegraded(id) ? 'degraded' : 'ok'];
    }),
  );
  return { workspaceId, get: (id) => healths.get(id) ?? 'down', entries: () => [...healths] };
}

/** A built-in tool has no connection that could fail. */
export const healthOf = (
  { connectionId }: CatalogTool,
  snapshot: ConnectionHealthSnapshot | undefined,
): Health => (connectionId && snapshot ? snapshot.get(connectionId) : 'ok');

/** Equal health keeps the order. */
export function rankByHealth<Entry extends { tool: CatalogTool }>(
  entries: readonly Entry[],
  snapshot: ConnectionHealthSnapshot | undefined,
): Entry[] {
  const rank = ({ tool }: Entry) => HEALTHS.indexOf(healthOf(tool, snapshot));
  return entries.toSorted((a, b) => rank(a) - rank(b));
}
