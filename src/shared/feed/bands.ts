/** The bands in which Home shows cards, and the score that the ranker stores for each. */
export const RANK_TIER_ANCHOR = { needs_you: 90, worth_knowing: 65, context: 40, low: 15 } as const;
export type FeedBand = keyof typeof RANK_TIER_ANCHOR;

export function feedItemBand(score: number): FeedBand {
  if (score >= 75) return 'needs_you';
  if (score >= 50) return 'worth_knowing';
  return score >= 25 ? 'context' : 'low';
}

export const tierToAnchor = (tier: FeedBand): number => RANK_TIER_ANCHOR[tier];
export const anchorToTier = (score: number): FeedBand => feedItemBand(score);
