import { useEffect } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';

const WHILE_CONNECTING_MS = 1500;
const OTHERWISE_MS = 15_000;

export const useCatalog = () => api.connections.catalog.useQuery(undefined, { staleTime: Infinity });

/** The connections, kept current: servers come up and go down by themselves. */
export function useConnections() {
  const list = api.connections.list.useQuery(undefined, {
    staleTime: 0,
    refetchInterval: ({ state }) =>
      state.data?.some(({ status }) => status === 'connecting') ? WHILE_CONNECTING_MS : OTHERWISE_MS,
  });
  const { refetch } = list;
  useEffect(() => window.desktopApi?.onConnectionsNeedsReauth(() => void refetch()), [refetch]);
  return list;
}

/** Whether a connection was made from this entry. One that borrows its name and leads elsewhere was not. */
export const isOfEntry = (config: ConnectionConfig, entry: CatalogEntry): boolean =>
  'integrationId' in config &&
  config.integrationId === entry.id &&
  (config.transport === 'builtin' || config.url === entry.remoteUrl);

/** The entries that can be added and that hold every word of the search. */
export function searchCatalog(entries: readonly CatalogEntry[], query: string): CatalogEntry[] {
  const words = query.toLowerCase().split(/\s+/);
  return entries.filter(({ name, description, categories = [], deprecated }) => {
    const text = [name, description, ...categories].join(' ').toLowerCase();
    return !deprecated && words.every((word) => text.includes(word));
  });
}

export const counted = (count: number, noun: string): string =>
  `${count.toLocaleString('en-US')} ${noun}${count === 1 ? '' : 's'}`;
