/** A collector is measured by what it has on record, not by what its agent says. */
import { and, eq } from 'drizzle-orm';
import {
  getDb,
  rfpScanCandidates as candidates,
  rfpScanObservations as observations,
} from '#main/db/index.ts';
import { countOf } from '#shared/countOf.ts';
import { receiptsOf, taskOfRun } from '../scanRows.ts';
import { sourceCallsOf } from '../sourceCalls.ts';
import { isPublished, projectRfpScanResults, type RfpResultRow } from './projection.ts';
import { isReached, latestReceipts } from './summary.ts';

/**
 * The candidates field counts the distinct keys that the task's observations point to, whereas
 * results holds the rows themselves.
 */
interface Settlement {
  complete: boolean;
  partial: boolean;
  unresolved: number;
  candidates: number;
  results: RfpResultRow[];
}

/**
 * Null means that the run belongs to no scan task. The artifact is the same settlement as JSON,
 * with fewer fields for each result.
 */
export function rfpRunSettlement(
  workspaceId: string,
  runId: string,
): (Settlement & { artifact: string }) | null {
  const task = taskOfRun(workspaceId, runId);
  if (!task) return null;
  // A candidate belongs to the task through its observations. One that two tasks both observed is
  // therefore counted in the settlement of each.
  const own = getDb()
    .selectDistinct({ key: candidates.canonicalKey })
    .from(candidates)
    .innerJoin(observations, eq(observations.candidateId, candidates.id))
    .where(and(eq(observations.scanId, task.scanId), eq(observations.taskId, task.id)))
    .all();
  const keys = new Set(own.map(({ key }) => key));
  // The projection covers the whole scan, so it is narrowed to this task's keys, and skipped
  // altogether when there are none.
  const results =
    keys.size > 0 ? projectRfpScanResults(task.scanId).rows.filter(({ key }) => keys.has(key)) : [];
  const unresolved = results.filter(isUnresolved).length;
  const receipts = latestReceipts(receiptsOf(task));
  const succeeded = receipts.filter(({ status }) => status === 'succeeded');
  const isPending = sourceCallsOf(task.id).some(({ status }) => status === 'planned');
  // At least one receipt must have reached its source, so a task with no receipts is never
  // complete, whatever its agent reports.
  const complete = receipts.some(isReached) && unresolved === 0 && !isPending;
  // Separate from complete: a lone succeeded receipt with a further cursor can leave both true. An
  // expected source is covered once one of its work units has succeeded.
  const partial =
    task.expectedSources.some((id) => !succeeded.some(({ sourceId }) => sourceId === id)) ||
    receipts.some(({ status, nextCursor }) => status !== 'succeeded' || nextCursor);
  const artifact = JSON.stringify({
    channel: task.channel,
    complete,
    coverage: partial ? 'partial' : 'bounded_unknown',
    unresolved,
    results: results.map(({ title, score, disposition, rationale, sources }) => {
      return { title, score, disposition, rationale, sources };
    }),
  });
  return { complete, partial, unresolved, candidates: keys.size, results, artifact };
}

/**
 * Both still call for work: the first has not been assessed, the second has not been saved.
 */
const isUnresolved = ({ disposition }: RfpResultRow): boolean =>
  disposition === 'unprocessed' || disposition === 'publication_failed';

/**
 * The first case that applies wins, so 2 published and 3 doubtful results read as 2 relevant RFPs
 * with no word of the other 3.
 */
function headingOf({ complete, unresolved, candidates: total, results }: Settlement): string {
  if (!complete) {
    return `Search needs follow-up: ${countOf(unresolved, 'candidate still needs', 'candidates still need')} processing.`;
  }
  const published = results.filter(({ disposition }) => isPublished(disposition)).length;
  if (published > 0) return `Found ${countOf(published, 'relevant RFP')}.`;
  const doubtful = results.filter(({ disposition }) => disposition === 'needs_review').length;
  if (doubtful > 0)
    return `Found ${countOf(doubtful, 'potential match that needs', 'potential matches that need')} verification.`;
  return total > 0
    ? `Reviewed ${countOf(total, 'candidate')}; none met your criteria.`
    : 'No candidates returned by the searches completed.';
}

/**
 * One pass over one character class, with the backslash in it, so that no escape is itself
 * escaped: a_b becomes a\_b. Line breaks turn into a space, since a new line could end the list
 * item.
 */
const escaped = (text: string) => text.replaceAll(/[\\`*_{}[\]<>|]/g, '\\$&').replaceAll(/[\r\n]+/g, ' ');

/** The report is Markdown. */
export const renderRfpRunReport = (settlement: Settlement): string =>
  [
    headingOf(settlement),
    '',
    settlement.partial
      ? 'Some sources or searches were unavailable; coverage is incomplete.'
      : 'Coverage reflects the searches completed; exhaustive coverage is not confirmed.',
    '',
    ...settlement.results.map(({ title, score, rationale }) => {
      // Tested against null, so a score of 0 is printed as a score.
      const scored = score === null ? 'Not scored' : `Score ${Math.round(score)}`;
      return `- **${escaped(title)}** — ${scored}. ${escaped(rationale)}`;
    }),
  ].join('\n');
