/*
 * Takes a snapshot of how well the connections work, and orders tools by it so that a healthy one
 * comes first. Status and names are read once when the snapshot is made; a connection that fails
 * later still shows its former health there.
 */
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
  /** As the owner knows it. */
  nameOf(connectionId: string): string;
  entries(): [string, Health][];
}

export function getConnectionHealthSnapshot(workspaceId: string): ConnectionHealthSnapshot {
  const { id, name, status } = connections;
  const rows = getDb().select({ id, name, status }).from(connections).all();
  const names = new Map(rows.map((row) => [row.id, row.name]));
  const healths = new Map(
    rows.map((row): [string, Health] => {
      // The stored status decides first. The bridge is asked about connected services alone, so
      // 'degraded' implies connected.
      if (row.status !== 'connected') return [row.id, 'down'];
      return [row.id, mcpBridge.isServiceDegraded(row.id) ? 'degraded' : 'ok'];
    }),
  );
  return {
    workspaceId,
    get: (connectionId) => healths.get(connectionId) ?? 'down',
    // Falls back to the id, so a message can still name a connection that has no row.
    nameOf: (connectionId) => names.get(connectionId) ?? connectionId,
    entries: () => [...healths],
  };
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
  // The position in `HEALTHS` is the rank: ok 0, degraded 1, down 2. Reordering that list would
  // reverse preferences. Without a snapshot each tool ranks 0 and the order stays.
  const rank = ({ tool }: Entry) => HEALTHS.indexOf(healthOf(tool, snapshot));
  return entries.toSorted((a, b) => rank(a) - rank(b));
}
