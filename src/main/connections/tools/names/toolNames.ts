import { connections, getDb } from '#main/db/index.ts';

export const qualifiedToolName = (connectionId: string, bareName: string): string =>
  `mcp_${connectionId}_${bareName}`;

/**
 * The server's own name of a tool. Pass the connection wherever it is known: without it, an id that
 * contains underscores is cut off in the wrong place.
 */
export function bareMcpToolName(name: string, connectionId?: string): string {
  if (!name.startsWith('mcp_')) return name;
  const prefix = connectionId === undefined ? undefined : qualifiedToolName(connectionId, '');
  if (prefix !== undefined && name.startsWith(prefix)) return name.slice(prefix.length);
  const end = name.indexOf('_', 'mcp_'.length);
  return end === -1 ? name : name.slice(end + 1);
}

const UUID = /^mcp_([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})_/i;

/** The connection of a qualified tool name; undefined for any other name. */
export function parseConnectionId(name: string, knownIds?: Iterable<string>): string | undefined {
  if (!name.startsWith('mcp_')) return undefined;
  const uuid = UUID.exec(name)?.[1];
  if (uuid !== undefined) return uuid;
  let longest: string | undefined;
  for (const id of knownIds ?? storedIds()) {
    const isLonger = longest === undefined || id.length > longest.length;
    if (isLonger && name.startsWith(qualifiedToolName(id, ''))) longest = id;
  }
  if (longest !== undefined) return longest;
  const end = name.indexOf('_', 'mcp_'.length);
  return end > 'mcp_'.length ? name.slice('mcp_'.length, end) : undefined;
}

const storedIds = (): string[] =>
  getDb()
    .select({ id: connections.id })
    .from(connections)
    .all()
    .map(({ id }) => id);
