import { feedItemBand, RANK_TIER_ANCHOR } from '../feed/index.ts';
import type { HomeCandidate } from './selection.ts';
import type { HomeEntry } from './surface.ts';

type Candidate = HomeCandidate<HomeEntry>;

const itemOf = ({ value }: Candidate) => (value.type === 'feed' ? value.item : undefined);

function isScheduledReport(candidate: Candidate): boolean {
  const item = itemOf(candidate);
  return item?.isScheduled === true && !item.recordType && !item.programWorkProjection;
}

/**
 * A schedule brings the same report again and again. The newest stands where the highest of them would, and what came
 * before it sinks; only what needed the owner then stays in sight, below it.
 */
export function newestReportsFirst(candidates: readonly Candidate[]): Candidate[] {
  const scores = new Map<Candidate, number>();
  for (const reports of Map.groupBy(
    candidates.filter(isScheduledReport),
    ({ groupKey }) => groupKey,
  ).values()) {
    const [newest] = reports.toSorted((one, other) =>
      (other.occurredAt ?? '').localeCompare(one.occurredAt ?? ''),
    );
    const runId = newest && itemOf(newest)?.runId;
    const isNew = (report: Candidate) => report === newest || (runId && itemOf(report)?.runId === runId);
    const top = Math.max(...reports.map(({ score }) => score));
    const [first] = reports.filter(isNew).toSorted((one, other) => other.score - one.score);
    if (first) scores.set(first, top);
    for (const report of reports.filter((one) => !isNew(one))) {
      const { score } = report;
      const sinksTo = feedItemBand(score) === 'needs_you' ? top - 1 : RANK_TIER_ANCHOR.context;
      scores.set(report, Math.min(score, sinksTo));
    }
  }
  return candidates.map((candidate) => ({ ...candidate, score: scores.get(candidate) ?? candidate.score }));
}
