import { service } from './service.ts';

/** The search for bids, as the set-up of its room needs it. */
export interface RfpSearch {
  /** `error` is the last one of the runs that could not start. */
  startRfpScan(workspaceId: string, products: string): Promise<{ runIds: string[]; error: string | null }>;
}

export const rfpSearch = service<RfpSearch>('the search for bids');

export interface RfpSources {
  /** As last seen: it asks nobody. */
  rfpSourceHealth(workspaceId: string): { searchable: boolean; blockedReason: string | null };
}

export const rfpSources = service<RfpSources>('the sources of bids');
