/** From a model's points and the time that is left to a score. */
import { z } from 'zod';
import { RFP_PRODUCT_GATE, type RfpAssessmentReason } from '#shared/rfp/index.ts';

/**
 * They add up to 100. The judgment schema and the model's instructions use them too.
 */
export const RFP_RELEVANCE_MAX = { product: 40, geography: 20, value: 20, runway: 20 } as const;
export const DAY_MS = 86_400_000;
/**
 * Days left that earn the full runway points, unless the policy's minimum is longer.
 */
const FULL_RUNWAY_DAYS = 14;

const evidenceRefs = z.array(z.string()).default([]);
/**
 * Requires a zone or offset, so that Date.parse does not depend on the machine's time zone.
 */
const instant = z.iso.datetime({ offset: true });
const judged = (max: number) => z.object({ points: z.number().min(0).max(max).nullable(), evidenceRefs });

const InputSchema = z.object({
  candidateKey: z.string(),
  now: instant,
  policy: z.object({
    version: z.string(),
    geographyApplicable: z.boolean(),
    valueApplicable: z.boolean(),
    minimumResponseDays: z.number().min(0),
    threshold: z.number().min(0).max(100),
  }),
  judgment: z.object({
    candidateKey: z.string(),
    product: judged(RFP_RELEVANCE_MAX.product),
    geography: judged(RFP_RELEVANCE_MAX.geography),
    value: judged(RFP_RELEVANCE_MAX.value),
  }),
  responseWindow: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('dated'), at: instant, evidenceRefs }),
    z.object({ kind: z.enum(['rolling', 'conflicting', 'unknown']), evidenceRefs }),
  ]),
});

interface Component {
  key: keyof typeof RFP_RELEVANCE_MAX;
  applicable: boolean;
  max: number;
  points: number | null;
  /**
   * Set when the points are unknown: they are then half the maximum, or null for product and
   * runway. Such parts count in the score but not in the fit.
   */
  uncertain: boolean;
  evidenceRefs: string[];
}

/**
 * Percentage of the attainable points: 30 of 40 and 10 of 20 give 100 * 40 / 60, about 66.7. Null
 * counts as 0, and the list must not be empty, or it divides by zero.
 */
function shareOf(components: readonly Component[]): number {
  const sum = (field: 'points' | 'max') => components.reduce((total, part) => total + (part[field] ?? 0), 0);
  return (100 * sum('points')) / sum('max');
}

export function scoreRfpRelevance(input: z.input<typeof InputSchema>) {
  const { candidateKey, now, policy, judgment, responseWindow: window } = InputSchema.parse(input);
  if (judgment.candidateKey !== candidateKey) throw new Error('RFP judgment candidate identity mismatch');
  const missingFacts: string[] = [];
  const rejectionReasons: RfpAssessmentReason[] = [];

  const applies = { product: true, geography: policy.geographyApplicable, value: policy.valueApplicable };
  // An unknown geography that applies gets 10 of 20 and is noted as missing. An unknown product
  // stays null, which leaves the whole score null.
  const components = (['product', 'geography', 'value'] as const).map((key): Component => {
    const part = { key, applicable: applies[key], max: RFP_RELEVANCE_MAX[key], uncertain: false };
    if (!part.applicable) return { ...part, points: null, evidenceRefs: [] };
    if (judgment[key].points !== null) return { ...part, ...judgment[key] };
    missingFacts.push(key);
    return { ...part, ...judgment[key], uncertain: true, points: key === 'product' ? null : part.max / 2 };
  });

  const max = RFP_RELEVANCE_MAX.runway;
  let runway: number | null = null;
  if (window.kind === 'dated') {
    const days = (Date.parse(window.at) - Date.parse(now)) / DAY_MS;
    if (days <= 0) rejectionReasons.push('deadline_passed');
    else if (days < policy.minimumResponseDays) rejectionReasons.push('insufficient_response_time');
    // With a minimum of 5 days, 7 days left give 20 * 7 / 14 = 10. With a minimum of 21, full
    // points need 21 days. A passed deadline gives 0, not less.
    runway = Math.min(
      max,
      Math.max(0, (max * days) / Math.max(FULL_RUNWAY_DAYS, policy.minimumResponseDays)),
    );
  } else if (window.kind === 'rolling') runway = max;
  else missingFacts.push(window.kind === 'conflicting' ? 'conflicting_deadline' : 'deadline');
  const cited = { evidenceRefs: window.evidenceRefs };
  components.push({
    key: 'runway',
    applicable: true,
    max,
    points: runway,
    uncertain: runway === null,
    ...cited,
  });

  const product = judgment.product.points;
  // Strictly above the gate: points equal to it are a weak fit.
  const productGatePassed = product !== null && product > RFP_PRODUCT_GATE;
  if (product !== null && !productGatePassed) rejectionReasons.push('weak_product_fit');

  // With product 30, geography unknown, value not applicable and runway 10, the score is 100 * 50
  // / 80 = 62.5, while the fit leaves geography out: 100 * 40 / 60, about 66.7.
  const counted = components.filter(({ applicable }) => applicable);
  const score = counted.some(({ points }) => points === null) ? null : shareOf(counted);
  if (score !== null && score < policy.threshold) rejectionReasons.push('below_threshold');

  // What is unknown counts neither for nor against a notice, so that all can be compared by this one figure.
  const fit = product === null ? null : shareOf(counted.filter(({ uncertain }) => !uncertain));

  // A missing geography or value does not by itself prevent a match. A missing or conflicting
  // deadline does, because it leaves the score null.
  return {
    candidateKey,
    policyVersion: policy.version,
    score,
    fit,
    components,
    missingFacts,
    rejectionReasons,
    productGatePassed,
    meetsRelevanceThreshold: score !== null && productGatePassed && rejectionReasons.length === 0,
  };
}
