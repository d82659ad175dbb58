/*
 * Builds the strings that identify Home's cards, prefixed by kind so that equal ids of different
 * kinds don't collide. A feed item's own `homeKey` serves unless the item carries a projection.
 */
import type { DecisionCard } from '../feed/index.ts';
import type { HomeFeedItem } from './feedItem.ts';
import type { ProgramWorkProjection } from './programWork.ts';

/** Where the owner acted, in the record of a decision. */
export const HOME_ORIGIN = 'home_stack';

export const homeDecisionCardKey = ({ id }: Pick<DecisionCard, 'id'>): string => `decision:${id}`;

export const opportunityCardKey = (opportunityId: string): string => `rfp_opportunity:${opportunityId}`;

/**
 * Parts of one review share the session's id, so the card's id must follow: `s` and `a` give
 * `feed:s:a`.
 */
export const programWorkCardKey = ({
  workSessionId,
  canonicalCardId,
}: Pick<ProgramWorkProjection, 'workSessionId' | 'canonicalCardId'>): string =>
  `feed:${workSessionId}:${canonicalCardId}`;

export const homeFeedCardKey = ({
  homeKey,
  programWorkProjection,
}: Pick<HomeFeedItem, 'homeKey' | 'programWorkProjection'>): string =>
  programWorkProjection ? programWorkCardKey(programWorkProjection) : homeKey;
