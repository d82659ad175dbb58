/** What a scan's numbers come to, in words for the owner. */
import { countOf } from '#shared/countOf.ts';
import {
  PUBLIC_WEB_SOURCE,
  type RfpScanCounts,
  type RfpScanSummary,
  type RfpScanTaskStatus,
  type RfpSourceReceipt,
} from '#shared/rfp/index.ts';
import { RFP_SOURCE_META, rfpSourceMeta } from '#shared/rfpSources.ts';

/**
 * A null sourceRole leaves the label to be worked out from the channel and the expected sources.
 */
export interface SummarizedTask {
  status: RfpScanTaskStatus;
  runId: string | null;
  channel: string;
  sourceRole: string | null;
  expectedSources: readonly string[];
  sourceReceipts: readonly RfpSourceReceipt[];
}

/** For each source and unit of work the highest attempt; of equal ones, the later. */
export function latestReceipts(receipts: readonly RfpSourceReceipt[]): RfpSourceReceipt[] {
  const latest = new Map<string, RfpSourceReceipt>();
  for (const receipt of receipts) {
    const key = `${receipt.sourceId} ${receipt.workUnitId}`;
    // Equal attempts replace the earlier entry because of the >= sign. If attempt 2 is listed
    // before attempt 1, the test 1 >= 2 fails and attempt 2 stays.
    if (receipt.attempt >= (latest.get(key)?.attempt ?? 0)) latest.set(key, receipt);
  }
  return [...latest.values()];
}

/** The deadline's own receipt says that a source was cut off, not that it has answered. */
export const isReached = ({ status, reasonCode }: RfpSourceReceipt): boolean =>
  status === 'succeeded' || (status === 'limited' && reasonCode !== 'discovery_deadline_exceeded');

/**
 * Not the opposite of isReached: a receipt limited by the discovery deadline is neither skipped
 * nor reached, and so appears in neither count of the notes.
 */
const isSkipped = ({ status }: RfpSourceReceipt) => status !== 'succeeded' && status !== 'limited';
const wasStopped = ({ status }: SummarizedTask) => ['failed', 'cancelled', 'interrupted'].includes(status);

function labelOf({ sourceRole, channel, expectedSources }: SummarizedTask): string {
  // A role that is set decides alone; the expected sources are asked only when there is none.
  if (sourceRole ? sourceRole === 'public_web' : expectedSources.includes(PUBLIC_WEB_SOURCE))
    return 'Public web';
  return sourceRole === 'federal' || channel === 'federal' ? 'Federal' : 'State/local';
}

function notesOf(task: SummarizedTask): string[] {
  const label = labelOf(task);
  const receipts = latestReceipts(task.sourceReceipts);
  const skipped = receipts.filter(isSkipped);
  const ran = receipts.filter(isReached);
  const [first] = skipped;
  // The length test matters because every is true for an empty list, which would otherwise name a
  // reason where nothing was skipped.
  const isAll = (reason: string) =>
    skipped.length > 0 && skipped.every(({ reasonCode }) => reasonCode === reason);
  const isQuota = isAll('source_quota_exhausted');
  // Nothing was reached, and either a search was skipped or the task was stopped. This one note
  // replaces all others for the task. An interrupted task whose sole receipt is the deadline's
  // gets the plain sentence without a reason.
  if (ran.length === 0 && (first || wasStopped(task))) {
    const lacksKey = first && isAll('missing_key');
    const key = lacksKey ? `: it needs a ${rfpSourceMeta(first.sourceId).label} API key` : '';
    return [`${label} search did not run${isQuota ? ': the daily source allowance was used up' : key}.`];
  }
  const notes: string[] = [];
  if (first) {
    const source = RFP_SOURCE_META.get(first.sourceId)?.label ?? 'source';
    // There is at least one skipped receipt here, so every cannot be true for want of entries.
    // Mixed reasons fall through to the wording that the source did not answer.
    const isOverBudget = skipped.every(({ reasonCode }) => reasonCode === 'budget_exhausted');
    const otherwise = isOverBudget ? 'the search reached its spending limit' : 'the source did not answer';
    const why = isQuota ? `the daily ${source} allowance was used up` : otherwise;
    // The total is skipped plus reached: 1 blocked and 1 succeeded work unit read as 1 of 2
    // searches.
    const searches = countOf(skipped.length + ran.length, 'search', 'searches');
    notes.push(`${label}: ${skipped.length} of ${searches} skipped because ${why}.`);
  }
  // Any receipt, even a failed one, takes a source off this list; failures are told by the note
  // above.
  const unsearched = task.expectedSources.filter((id) => !receipts.some(({ sourceId }) => sourceId === id));
  // A completed task without any receipts gets no note here, because the summary reports it as
  // uninstrumented.
  if (task.status === 'completed' && receipts.length > 0 && unsearched.length > 0) {
    notes.push(
      `${label}: ${unsearched.map((id) => rfpSourceMeta(id).label).join(' and ')} was not searched.`,
    );
  }
  return notes;
}

/**
 * An empty string becomes undefined, so that the summary leaves the field out.
 */
const rfpCoverageNote = (tasks: readonly SummarizedTask[]): string | undefined =>
  tasks.flatMap(notesOf).join(' ') || undefined;

/**
 * Outcome and headline are both drawn from this one set of facts. The gap is a phrase that
 * headlineOf may append.
 */
interface Findings {
  counts: RfpScanCounts;
  matches: number;
  unresolved: number;
  isTerminal: boolean;
  hasLostResults: boolean;
  isUninstrumented: boolean;
  wasReached: boolean;
  gap: string | undefined;
}

/**
 * By default the unresolved number comes from the counts, but a caller may pass its own. With an
 * unfinished scan the outcome is pending whatever the counts say.
 */
export function summarizeRfpResults(
  counts: RfpScanCounts,
  tasks: readonly SummarizedTask[],
  isTerminal: boolean,
  unresolved = counts.unprocessed + counts.publication_failed,
): RfpScanSummary {
  // Reduced task by task, so two tasks that share a source and work unit each keep their receipt.
  const receipts = tasks.flatMap(({ sourceReceipts }) => latestReceipts(sourceReceipts));
  const reached = receipts.filter(isReached);
  // Compares by identity, which works because latestReceipts hands on the same objects. A
  // superseded success therefore does not cover its source. Copying receipts there would make each
  // expected source look missing.
  const lacksSource = ({ expectedSources, sourceReceipts }: SummarizedTask) =>
    expectedSources.some((id) => !sourceReceipts.some((one) => one.sourceId === id && reached.includes(one)));
  // A succeeded receipt that still has a next cursor also limits coverage, as more pages were left
  // unread.
  const isLimited =
    tasks.some((task) => lacksSource(task) || wasStopped(task)) ||
    receipts.some(({ status, nextCursor }) => status !== 'succeeded' || nextCursor);
  const limitedBy = (reason: string) =>
    reached.filter(({ status, reasonCode }) => status === 'limited' && reasonCode === reason).length;
  // Figures that a receipt does not carry add 0, and receipts that were not reached add nothing.
  const sum = (of: (receipt: RfpSourceReceipt) => number | undefined) =>
    reached.reduce((total, receipt) => total + (of(receipt) ?? 0), 0);

  const coverageNote = rfpCoverageNote(tasks);
  const found: Findings = {
    counts,
    matches: counts.published_new + counts.published_updated,
    unresolved,
    isTerminal,
    hasLostResults: limitedBy('incomplete_source_accounting') > 0,
    isUninstrumented: tasks.some(
      ({ runId, status, sourceReceipts }) => runId && status === 'completed' && sourceReceipts.length === 0,
    ),
    wasReached: reached.length > 0,
    gap: coverageNote ? 'some searches did not run' : isLimited ? 'more results may exist' : undefined,
  };
  // Matters when nothing was reached. Receipts without an answer mean none; no receipts at all
  // mean unknown, unless every task failed, which is also true of an empty task list.
  const isNone = receipts.length > 0 || tasks.every(({ status }) => status === 'failed');
  const outcome = outcomeOf(found);
  return {
    coverage: found.wasReached ? (isLimited ? 'partial' : 'unknown') : isNone ? 'none' : 'unknown',
    ...(coverageNote && { coverageNote }),
    outcome,
    headline: headlineOf(found),
    accountingComplete: outcome !== 'pending' && outcome !== 'incomplete',
    searchDepth: {
      completedQueries: reached.length,
      sourceRecordsReviewed: sum(({ returnedCount }) => returnedCount),
      deepCandidatesSelected: sum(({ screening }) => screening?.selectedCount),
      deferredCandidates: sum(({ screening }) => screening?.deferredCount),
      auditCandidatesSelected: sum(({ screening }) => screening?.auditSelectedCount),
      cappedQueries: limitedBy('result_limit_reached'),
    },
  };
}

/**
 * The order is the rule. Anything unresolved comes before matches, so 2 new publications with 1
 * that failed to save are incomplete, and accountingComplete is false.
 */
function outcomeOf({ counts, ...found }: Findings): RfpScanSummary['outcome'] {
  if (!found.isTerminal) return 'pending';
  if (found.unresolved > 0 || found.hasLostResults || found.isUninstrumented) return 'incomplete';
  if (found.matches > 0) return 'matches';
  if (counts.existing > 0) return 'existing_only';
  if (counts.needs_review > 0) return 'review_needed';
  // Stands below the existing and review cases, so candidates on record count for more than
  // sources that could not be reached.
  if (!found.wasReached) return 'unavailable';
  return counts.uniqueCandidates > 0 ? 'no_matches' : 'no_candidates';
}

/**
 * Unlike the outcome, matches come first here, even while the scan is running: 2 matches and 1
 * unresolved candidate are announced as found, with the 1 in the second half.
 */
function headlineOf({ counts, matches, unresolved, gap, ...found }: Findings): string {
  const withGap = (text: string, joint: string) => (gap ? `${text}${joint}${gap}` : text);
  if (matches > 0) {
    const text = `Found ${countOf(matches, 'relevant RFP')}`;
    // An unresolved number takes the place of the gap phrase, so the headline carries one
    // reservation, not two.
    return unresolved > 0
      ? `${text} — ${countOf(unresolved, 'candidate')} could not be assessed`
      : withGap(text, ' — ');
  }
  if (!found.isTerminal) return 'Searching Federal, state/local, and public-web opportunities…';
  if (found.hasLostResults) return 'Some source results could not be processed — review the run details';
  if (found.isUninstrumented) return 'Search activity could not be confirmed — inspect the run details';
  if (counts.publication_failed > 0)
    return `${countOf(counts.publication_failed, 'qualified result')} could not be saved — retry needed`;
  if (counts.unprocessed > 0)
    return `Search finished with incomplete assessment — ${countOf(counts.unprocessed, 'candidate')} could not be assessed`;
  if (counts.existing > 0)
    return `Found ${countOf(counts.existing, 'existing match', 'existing matches')} — no new strong matches`;
  if (counts.needs_review > 0)
    return `${countOf(counts.needs_review, 'potential match needs', 'potential matches need')} verification`;
  if (!found.wasReached) return 'RFP sources were unavailable — results are incomplete';
  // The first text already has a dash, hence the semicolon: none met your criteria; more results
  // may exist.
  return counts.uniqueCandidates > 0
    ? withGap(`Reviewed ${countOf(counts.uniqueCandidates, 'candidate')} — none met your criteria`, '; ')
    : withGap('No candidates returned by the searches completed', ' — ');
}
