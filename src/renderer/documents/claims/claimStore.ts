/** The sourced claims of every open document and spreadsheet. */
import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ContainerType, SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';

/**
 * Counted from the start of one reload to the start of the next.
 */
const RELOAD_PAUSE_MS = 1000;

interface ContainerEntry {
  /**
   * True once the ids are a full listing. Before that they may hold single claims that were put in
   * by upsertClaim.
   */
  loaded: boolean;
  loading: boolean;
  ids: readonly string[];
  error?: string;
}

/**
 * Both maps are replaced at a change and not altered in place, since subscribers compare by
 * reference.
 */
interface ClaimState {
  claims: ReadonlyMap<string, SourcedClaimRecord>;
  containers: ReadonlyMap<string, ContainerEntry>;
}

/**
 * The counts can overlap, so they need not add up to the total.
 */
export type ContainerSummary = Record<'total' | 'stale' | 'error' | 'assumption' | 'forecast', number>;

/**
 * One shared object, so that a selector gives the same reference for an unknown container each
 * time. A new object per call would look like a change at every check.
 */
const UNLISTED: ContainerEntry = { loaded: false, loading: false, ids: [] };

const useClaims = create<ClaimState>(() => ({ claims: new Map(), containers: new Map() }));
/**
 * Outside the state, because noting a time need not render anything.
 */
const reloadTimes = new Map<string, number>();
let client: ProcedureClient | undefined;

export function configureSourcedClaimStore(procedureClient: ProcedureClient): void {
  client = procedureClient;
}

const containerKey = (type: ContainerType, id: string) => `${type}:${id}`;

const entryOf = (key: string, state = useClaims.getState()) => state.containers.get(key) ?? UNLISTED;

/**
 * Records are merged by id, the newer one winning, while the entry is replaced as a whole: an
 * error that is not passed on is gone.
 */
function put(key: string, entry: ContainerEntry, records: readonly SourcedClaimRecord[] = []): void {
  useClaims.setState(({ claims, containers }) => ({
    claims: new Map([...claims, ...records.map((claim) => [claim.id, claim] as const)]),
    containers: new Map(containers).set(key, entry),
  }));
}

/**
 * The ids become exactly those listed. A record that has dropped out of the listing stays in the
 * claims map but is no longer counted.
 */
const putListing = (key: string, records: SourcedClaimRecord[]) =>
  put(key, { loaded: true, loading: false, ids: records.map(({ id }) => id) }, records);

/** One that is listed already is listed again: its datasets may have changed while it was closed. */
export async function loadContainer(containerType: ContainerType, containerId: string): Promise<void> {
  const key = containerKey(containerType, containerId);
  const { loaded, loading, ids } = entryOf(key);
  if (!client || loading) return;
  // The old ids and the loaded flag are kept during the request, so the banner does not vanish and
  // come back.
  put(key, { loaded, loading: true, ids });
  try {
    putListing(key, await client.sourcedClaims.listForContainer.query({ containerType, containerId }));
  } catch (error) {
    // The ids are read again here because a claim may have been added during the request. With
    // loaded false the summary stays at zero.
    put(key, {
      ...UNLISTED,
      ids: entryOf(key).ids,
      error: error instanceof Error ? error.message : String(error),
    });
  }
}

/** At most once a second, however many claims wait for it. */
export async function reloadContainer(containerType: ContainerType, containerId: string): Promise<void> {
  const key = containerKey(containerType, containerId);
  // Without an earlier time the difference is Infinity, so the first call passes. After a reload
  // at 200 ms, one at 700 is skipped and one at 1300 goes through.
  if (!client || Date.now() - (reloadTimes.get(key) ?? -Infinity) < RELOAD_PAUSE_MS) return;
  // Set before the request, so that claims asking in the same moment are held off while it runs. A
  // failed request counts too.
  reloadTimes.set(key, Date.now());
  try {
    putListing(key, await client.sourcedClaims.listForContainer.query({ containerType, containerId }));
  } catch {
    // Whoever waits shows its claim as missing in the end.
  }
}

/** One claim says nothing of the others, so it does not make its container count as loaded. */
export function upsertClaim(claim: SourcedClaimRecord): void {
  const key = containerKey(claim.containerType, claim.containerId);
  const { loaded, loading, ids } = entryOf(key);
  // A known id keeps its place and is not listed twice; just the record is replaced.
  put(key, { loaded, loading, ids: ids.includes(claim.id) ? ids : [...ids, claim.id] }, [claim]);
}

/** From the window only: the stored claim stays, so that an undo finds it again. */
export function removeClaim(id: string): void {
  const { claims, containers } = useClaims.getState();
  const claim = claims.get(id);
  if (!claim) return;
  const key = containerKey(claim.containerType, claim.containerId);
  const entry = entryOf(key);
  // One update for both maps, so no render sees an id whose record is gone.
  useClaims.setState({
    claims: new Map([...claims].filter(([other]) => other !== id)),
    containers: new Map(containers).set(key, { ...entry, ids: entry.ids.filter((other) => other !== id) }),
  });
}

export async function refreshClaim(id: string): Promise<void> {
  // A failed request rejects to the caller and leaves the old record in place.
  if (client) upsertClaim(await client.sourcedClaims.refresh.mutate({ id }));
}

export async function refreshContainer(containerType: ContainerType, containerId: string): Promise<void> {
  if (!client) return;
  const refreshed = await client.sourcedClaims.refreshContainer.mutate({ containerType, containerId });
  // The answer is taken as the full listing of the container, not as the changed claims alone.
  putListing(containerKey(containerType, containerId), refreshed);
}

export const useSourcedClaim = (claimId: string | undefined): SourcedClaimRecord | undefined =>
  useClaims(({ claims }) => claims.get(claimId ?? ''));

/**
 * Gives the whole map, so the caller renders again after every write to the store.
 */
export const useSourcedClaims = (): ClaimState['claims'] => useClaims(({ claims }) => claims);

export const useContainerEntry = (type: ContainerType, id: string): ContainerEntry =>
  useClaims((state) => entryOf(containerKey(type, id), state));

/** With the container's text, only the claims that still stand in it are counted. */
export function useSourcedClaimContainerSummary(
  type: ContainerType,
  id: string,
  content?: string,
): ContainerSummary {
  // The selector builds a new object each time; the shallow comparison of its five numbers
  // prevents a render when none has changed.
  return useClaims(
    useShallow((state) => {
      const summary = { total: 0, stale: 0, error: 0, assumption: 0, forecast: 0 };
      const { loaded, ids } = entryOf(containerKey(type, id), state);
      for (const claimId of loaded ? ids : []) {
        // Without content the test gives undefined, not false, and the claim is counted.
        if (content?.includes(claimId) === false) continue;
        const { status, claimType } = state.claims.get(claimId) ?? {};
        summary.total++;
        if (status === 'stale' || status === 'error') summary[status]++;
        // A stale claim of type "assumption" adds one each to total, stale and assumption. An
        // assumption by status is not counted as a forecast as well, whatever its type.
        if (claimType === 'assumption' || status === 'assumption') summary.assumption++;
        else if (claimType === 'forecast') summary.forecast++;
      }
      return summary;
    }),
  );
}
