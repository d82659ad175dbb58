/*
 * Compares what a plan demands of finalize_records with what the run's events report, and puts a
 * shortfall into words. reconcileCardEmission folds plan and events into one tally, and
 * cardEmissionShortfallReason turns that tally into a single message or undefined. Both work only
 * on their arguments and keep nothing between calls.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

/**
 * The planned flags come from the plan alone, everything else from the events; a shortfall is a
 * mismatch between the two.
 */
export interface CardEmissionTally {
  /** Some finalisation was asked to publish cards. */
  intendedToEmit: boolean;
  finalized: number;
  emitted: number;
  /** Records that failed the check of their fields. */
  skipped: number;
  plannedFinalize: boolean;
  plannedEmit: boolean;
  ranFinalize: boolean;
}

const FINALIZE = 'finalize_records';

/** What became of the records that a run has staged. */
export function reconcileCardEmission(
  events: readonly AgentEvent[],
  plan: { steps: readonly Record<string, unknown>[] } | null | undefined,
): CardEmissionTally {
  // An optional step is not owed, so a plan with only optional ones, or no plan at all, leaves
  // both planned flags false.
  const planned = plan?.steps.find(({ toolName, optional }) => toolName === FINALIZE && optional !== true);
  const tally: CardEmissionTally = {
    intendedToEmit: false,
    finalized: 0,
    emitted: 0,
    skipped: 0,
    plannedFinalize: planned !== undefined,
    plannedEmit: isRecord(planned?.staticInputs) && planned.staticInputs.emitAs !== undefined,
    ranFinalize: false,
  };
  for (const event of events) {
    if (!isFinalisation(event)) continue;
    // Set before the counts are read, so a call whose output is no record still counts as having
    // run.
    tally.ranFinalize = true;
    // A contract_enforced event carries the counts on itself, a tool result in its output.
    const counts: unknown = event.type === 'tool_result' ? event.output : event;
    if (!isRecord(counts)) continue;
    // The presence of the number matters, not its size: `emitted: 0` still shows that cards were
    // asked for.
    if (typeof counts.emitted === 'number') tally.intendedToEmit = true;
    for (const name of ['finalized', 'emitted', 'skipped'] as const) {
      const count = counts[name];
      // Several calls add up: 2 finalized and then 3 give 5.
      if (typeof count === 'number') tally[name] += count;
    }
  }
  return tally;
}

/**
 * An enforced call counts only if it was executed without error, whereas a tool result counts
 * whatever its outcome.
 */
const isFinalisation = (event: AgentEvent): boolean =>
  (event.type === 'tool_result' && event.tool === FINALIZE) ||
  (event.type === 'contract_enforced' && event.tool === FINALIZE && event.executed === true && !event.error);

/** Why records did not reach the owner as cards; undefined when they did, or were not meant to. */
export function cardEmissionShortfallReason(tally: CardEmissionTally): string | undefined {
  const { intendedToEmit, finalized, emitted, skipped, plannedFinalize, plannedEmit, ranFinalize } = tally;
  if (plannedFinalize && !ranFinalize) {
    return plannedEmit
      ? 'The plan requires finalize_records (with emitAs) and it never ran — records were staged but never finalized, so no cards were published and any digest rendered empty. Call finalize_records before rendering or delivering.'
      : 'The plan requires finalize_records and it never ran — records were staged but never finalized, so downstream steps that read finalized rows saw nothing.';
  }
  if (plannedEmit && !intendedToEmit && finalized > 0) {
    return `Finalized ${finalized} record(s) and published 0 cards — finalize_records was called WITHOUT emitAs, but the plan declares it. Nothing was published, and any promoteToSeenStream / mark_seen in this run has already marked those records as seen, so they will be filtered out of future runs and cannot resurface. Re-run finalize_records with the plan's emitAs (packId + recordType).`;
  }
  // One published card is enough: 5 finalized, 1 emitted and 4 skipped give no reason, while 5, 0
  // and 5 report the failed validation.
  if (!intendedToEmit || finalized === 0 || emitted > 0) return undefined;
  const published = `Finalized ${finalized} record(s) but published 0 cards`;
  return skipped > 0
    ? `${published} — ${skipped} failed payload validation and were skipped. Check the staged fields (e.g. a non-numeric score).`
    : `${published}. Verify finalize_records was called with a valid emitAs (packId + recordType).`;
}
