import { z } from 'zod';

/** Who stands behind a company fact, from the weakest to the strongest. */
export const ContextAuthoritySchema = z.enum([
  'observed',
  'official_document',
  'user_confirmed',
  'system_of_record',
]);
export type ContextAuthority = z.infer<typeof ContextAuthoritySchema>;

export const AUTHORITY_RANK: Readonly<Record<ContextAuthority, number>> = {
  observed: 0,
  official_document: 1,
  user_confirmed: 2,
  system_of_record: 3,
};

export const AUTHORITY_CONFIDENCE: Readonly<Record<ContextAuthority, number>> = {
  observed: 0.6,
  official_document: 0.85,
  user_confirmed: 0.95,
  system_of_record: 1,
};

/** Each reads after "best " and after "none ". */
export const AUTHORITY_LABEL: Readonly<Record<ContextAuthority, string>> = {
  observed: 'found in a source',
  official_document: 'stated in a document',
  user_confirmed: 'confirmed by you',
  system_of_record: 'from a system of record',
};

export const satisfiesAuthority = (authority: ContextAuthority, bar: ContextAuthority): boolean =>
  AUTHORITY_RANK[authority] >= AUTHORITY_RANK[bar];

/** How well an entity of the graph is backed. Computed when it is read, never stored. */
export type SignalTier = 'draft' | 'reinforced' | 'affirmed';

export const TIER_RANK: Readonly<Record<SignalTier, number>> = { draft: 0, reinforced: 1, affirmed: 2 };

const THIRTY_DAYS_MS = 30 * 86_400_000;

export interface TierSignals {
  mentionCount: number;
  /** Raises no tier: that agents were given a thing does not make it truer. */
  retrievalsLast30d?: number;
  affirmedAt: string | null | undefined;
}

export function computeTier({ mentionCount, affirmedAt }: TierSignals): SignalTier {
  if (affirmedAt) return 'affirmed';
  return mentionCount >= 2 ? 'reinforced' : 'draft';
}

/** Only the last retrieval is on record, so this is 0 or 1. */
export const retrievalsLast30dFromTimestamp = (
  lastRetrievedAt: string | null | undefined,
  now = Date.now(),
): number => (now - Date.parse(lastRetrievedAt ?? '') <= THIRTY_DAYS_MS ? 1 : 0);

/** What an entity without a stored authority counts as. Being mentioned often is no confirmation. */
export const tierToAuthority = (tier: SignalTier): ContextAuthority =>
  tier === 'affirmed' ? 'user_confirmed' : 'observed';
