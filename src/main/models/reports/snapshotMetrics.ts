/*
 * Keeps running totals of cost and activity for reports, and turns recorded usage into the units
 * and classes those totals use. A SnapshotMetric takes costs and counts in any order and is read
 * through totals and costByClass. Costs are whole micro-dollars, which keeps sums free of the
 * drift that fractions of a dollar would bring.
 */
import type { OrgArmCounts, OrgArmUsageClass } from '#shared/schemas/orgArmPayload.ts';

const NO_COUNTS: OrgArmCounts = {
  jobsStarted: 0,
  jobsFinished: 0,
  jobsClean: 0,
  jobsFailed: 0,
  questionsRecorded: 0,
  questionsAnswered: 0,
};

/** Adds up what a group, or an agent within it, cost and did. */
export class SnapshotMetric {
  /**
   * A copy, because addCounts changes its target in place and NO_COUNTS is the starting point for
   * every other total.
   */
  private readonly counts = { ...NO_COUNTS };
  private readonly daily = new Map<string, number>();
  private readonly paidFor = new Map<OrgArmUsageClass, number>();

  /**
   * Each cost goes into both maps, so the sum over days equals the sum over classes.
   */
  addCost(day: string, usageClass: OrgArmUsageClass, micros: number): void {
    this.daily.set(day, (this.daily.get(day) ?? 0) + micros);
    this.paidFor.set(usageClass, (this.paidFor.get(usageClass) ?? 0) + micros);
  }

  addCounts(counts: Partial<OrgArmCounts>): void {
    addCounts(this.counts, counts);
  }

  totals() {
    // Days are map keys and so never equal, which is why the comparison needs no case for a tie.
    const costs = [...this.daily].toSorted(([one], [other]) => (one < other ? -1 : 1));
    return {
      counts: this.counts,
      costUsdMicros: costs.reduce((total, [, micros]) => total + micros, 0),
      daily: costs.map(([day, costUsdMicros]) => ({ day, costUsdMicros })),
    };
  }

  costByClass() {
    return [...this.paidFor].map(([usageClass, costUsdMicros]) => ({ usageClass, costUsdMicros }));
  }
}

export function sumCounts(all: readonly OrgArmCounts[]): OrgArmCounts {
  const total = { ...NO_COUNTS };
  for (const counts of all) addCounts(total, counts);
  return total;
}

function addCounts(total: OrgArmCounts, counts: Partial<OrgArmCounts>): void {
  // The names come from the total, so it must start with all of them. A name missing from counts
  // adds 0.
  for (const name of Object.keys(total) as (keyof OrgArmCounts)[]) total[name] += counts[name] ?? 0;
}

/** What a type of usage is paid for; work unless it is listed. */
const CLASS_OF_TYPE: Readonly<Record<string, OrgArmUsageClass>> = {
  fallback_advisor: 'checks',
  finalization_critic: 'checks',
  judge: 'checks',
  inbox_draft: 'mail',
  inbox_triage: 'mail',
  receipt_photo: 'mail',
  context_light: 'knowledge',
  context_retrieval: 'knowledge',
  knowledge_extraction: 'knowledge',
  knowledge_gap: 'knowledge',
  knowledge_query: 'knowledge',
  memory_extraction: 'knowledge',
  artifact_generate: 'writing',
};

export const usageClassOf = (usageType: string | null): OrgArmUsageClass =>
  CLASS_OF_TYPE[usageType ?? ''] ?? 'work';

/** Dollars to micro-dollars. Refuses what a damaged record could have brought into a sum. */
export function toMicros(cost: number, minimumCost: number): number {
  // Written as a negation so that NaN is refused too; a test for less than 0 would let it pass.
  if (!(minimumCost >= 0)) throw new Error('Invalid recorded reporting cost');
  // A cost of 0.0123456 becomes 12,346 micro-dollars.
  const micros = Math.round(cost * 1_000_000);
  // Also catches NaN and infinity, and numbers too large to be held exactly as integers.
  if (!Number.isSafeInteger(micros))
    throw new Error('Recorded reporting cost exceeds what a report can hold');
  return micros;
}
