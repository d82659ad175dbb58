/*
 * Works out how well the owner's company is known, category by category, each time it is asked;
 * nothing is stored here. `entitiesOfCategory` reads the rows, and those that are established
 * count as facts. `coverageOf` picks the fact with the highest authority and has `judge` hold it
 * against the category's bar and age limit; without a fact the category is missing.
 * `listStateByCategory` shows the same rows for one category, candidates included.
 */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeEntities } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  AUTHORITY_LABEL,
  AUTHORITY_RANK,
  authorityBarFor,
  computeTier,
  type ContextAuthority,
  type ContextContract,
  type ContextCoverage,
  type ContextRequirement,
  type CoverageItem,
  retrievalsLast30dFromTimestamp,
  RFP_CONTEXT_CONTRACT,
  satisfiesAuthority,
  type SignalTier,
  substrateTypesFor,
  TIER_RANK,
  tierBarFor,
  tierToAuthority,
} from '#shared/knowledge/index.ts';
import { isEstablished, type KnowledgeEntity } from '../graph/entities.ts';
import { ownOrganizationEntityId } from './organizationFacts.ts';
import { listOrganicSuggestions } from './suggestions.ts';

const DAY_MS = 86_400_000;
const MAX_SUGGESTIONS_COUNTED = 100;

/**
 * Looks in `RFP_CONTEXT_CONTRACT` alone. A key that occurs only in another contract given to
 * `computeContextCoverage` is refused here.
 */
export function requireCategory(key: string): ContextRequirement {
  const category = RFP_CONTEXT_CONTRACT.requirements.find((requirement) => requirement.key === key);
  if (!category) throw new ServiceError('BAD_REQUEST', `unknown context category: ${key}`);
  return category;
}

/** In the order in which they were stored. The owner's own organization is nobody's customer. */
export function entitiesOfCategory(
  workspaceId: string,
  category: ContextRequirement,
  statuses: readonly KnowledgeEntity['status'][] = ['active'],
): KnowledgeEntity[] {
  // Null as long as no fact about the organization has been saved; the filter below then drops
  // nothing.
  const ownId = ownOrganizationEntityId(workspaceId);
  return getDb()
    .select()
    .from(knowledgeEntities)
    .where(
      and(
        eq(knowledgeEntities.workspaceId, workspaceId),
        inArray(knowledgeEntities.type, substrateTypesFor(category)),
        inArray(knowledgeEntities.status, statuses),
      ),
    )
    .orderBy(sql`rowid`)
    .all()
    .filter(({ id }) => id !== ownId);
}

/**
 * Takes the time from the caller, because a retrieval counts only for 30 days: the same row can
 * have a lower tier later.
 */
const tierOf = ({ mentionCount, lastRetrievedAt, affirmedAt }: KnowledgeEntity, now: number): SignalTier =>
  computeTier({
    mentionCount,
    retrievalsLast30d: retrievalsLast30dFromTimestamp(lastRetrievedAt, now),
    affirmedAt,
  });

/** How much of what a program needs to know about the company has been established. */
export function computeContextCoverage(
  workspaceId: string,
  contract: ContextContract = RFP_CONTEXT_CONTRACT,
  now = Date.now(),
): ContextCoverage {
  const items = contract.requirements.map((category) => coverageOf(workspaceId, category, now));
  return {
    programId: contract.programId,
    knownCount: items.filter(({ status }) => status === 'known').length,
    total: items.length,
    items,
    criticalGaps: items
      .filter(({ importance, status }) => importance === 'critical' && status !== 'known')
      .map(({ label }) => label),
  };
}

/**
 * An established entity reduced to what the verdict needs.
 */
interface RatedFact {
  tier: SignalTier;
  authority: ContextAuthority;
  /** When it was last verified. */
  anchor: string;
}

/**
 * Suggestions only add a count and the wording of the note. However many there are, a category
 * without facts stays missing.
 */
function coverageOf(workspaceId: string, category: ContextRequirement, now: number): CoverageItem {
  const { key, label, importance, requiredFor } = category;
  const entities = entitiesOfCategory(workspaceId, category);
  const facts = entities.filter(isEstablished).map((entity): RatedFact => {
    const tier = tierOf(entity, now);
    // The nearest thing to a verification wins: when the authority was given, else when the owner
    // affirmed it, else when it was last seen.
    const anchor = entity.authorityAt ?? entity.affirmedAt ?? entity.lastSeenAt;
    return { tier, authority: entity.authority ?? tierToAuthority(tier), anchor };
  });
  // As many facts as entities means that nothing active is left to suggest, which saves the
  // search.
  const suggestedCount =
    facts.length < entities.length
      ? listOrganicSuggestions(workspaceId, substrateTypesFor(category), MAX_SUGGESTIONS_COUNTED).length
      : 0;
  // Of equals the earliest: one fresh certification does not vouch for an old one.
  const [best] = facts.toSorted((a, b) => AUTHORITY_RANK[b.authority] - AUTHORITY_RANK[a.authority]);
  // Chosen apart from `best`, so the highest tier and the highest authority may come from
  // different facts. Null without facts.
  const [bestTier = null] = facts.map(({ tier }) => tier).toSorted((a, b) => TIER_RANK[b] - TIER_RANK[a]);
  return {
    key,
    label,
    importance,
    requiredFor,
    supported: true,
    entityCount: facts.length,
    suggestedCount,
    bestTier,
    tierBar: tierBarFor(importance),
    bestAuthority: best?.authority ?? null,
    authorityBar: authorityBarFor(importance),
    ...(best ? judge(category, best, facts.length, now) : missing(suggestedCount)),
  };
}

type Verdict = Pick<CoverageItem, 'status' | 'note'>;

const missing = (suggested: number): Verdict => ({
  status: 'missing',
  note:
    suggested > 0
      ? `Nothing confirmed yet — ${suggested} ${suggested === 1 ? 'suggestion' : 'suggestions'} from your knowledge to review.`
      : 'Nothing confirmed yet — add it under Settings → Memory ▸ Facts.',
});

/**
 * Authority is checked before age, so a fact that fails both is reported for its authority. A
 * category without a limit gets Infinity and never goes stale.
 */
function judge(category: ContextRequirement, best: RatedFact, count: number, now: number): Verdict {
  const { importance, maxStalenessDays = Infinity } = category;
  const bar = authorityBarFor(importance);
  const facts = count === 1 ? 'fact' : 'facts';
  const bestLabel = AUTHORITY_LABEL[best.authority];
  if (!satisfiesAuthority(best.authority, bar)) {
    // Only where the bar is the owner's word does confirming help as the note says.
    const remedy = bar === 'user_confirmed' ? ' (confirm one to satisfy this)' : '';
    const note = `${count} ${facts}, but none ${AUTHORITY_LABEL[bar]}${remedy} — best: ${bestLabel}.`;
    return { status: 'weak', note };
  }
  // With a limit of 365 days a fact verified 400 days ago is weak; one of exactly 365 days still
  // passes.
  if (now - Date.parse(best.anchor) > maxStalenessDays * DAY_MS) {
    const note = `${count} ${facts}, but the best is older than ${maxStalenessDays} days — re-verify.`;
    return { status: 'weak', note };
  }
  return { status: 'known', note: `${count} confirmed ${facts}, best ${bestLabel}.` };
}

/** A category's facts and candidates, newest first, and what else in the graph might belong in it. */
export function listStateByCategory(workspaceId: string, categoryKey: string) {
  const category = requireCategory(categoryKey);
  // An active entity that is not established is no fact and is left out here; it can only turn up
  // among the suggestions. Deprecated ones are not even read.
  const state = entitiesOfCategory(workspaceId, category, ['active', 'candidate'])
    .filter((entity) => isEstablished(entity) || entity.status === 'candidate')
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .map((entity) => {
      const { id, canonicalName: name, type, summary, status, authority, authorityAt, updatedAt } = entity;
      const tier = tierOf(entity, Date.now());
      return { id, name, type, summary, status, authority, authorityAt, tier, updatedAt };
    });
  return { state, suggestions: listOrganicSuggestions(workspaceId, substrateTypesFor(category)) };
}
