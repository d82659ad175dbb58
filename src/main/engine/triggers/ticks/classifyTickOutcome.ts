/*
 * Sorts a run into failed, new items or no change. The status is tested first, then silence, then
 * signs of news, and the first match decides.
 */
import type { RunRow } from '../../runs.ts';

export type TickOutcome = 'new_items' | 'no_change' | 'failed';

/** What a run that a hook started has come to. */
export function classifyTickOutcome({
  status,
  runSummary,
  runMetrics,
}: Pick<RunRow, 'status' | 'runSummary' | 'runMetrics'>): TickOutcome {
  switch (status) {
    case 'failed':
    case 'completed_with_errors':
    case 'cancelled':
    case 'interrupted':
      return 'failed';
    default:
  }
  // Silence outweighs news: a silent run with an `unseenCount` of 2 is still 'no_change'.
  if (runSummary?.silent === true) return 'no_change';
  const unseen: unknown = runMetrics?.unseenCount;
  const highlights = runSummary?.highlights;
  const hasNews =
    (typeof unseen === 'number' && unseen > 0) || (Array.isArray(highlights) && highlights.length > 0);
  return hasNews ? 'new_items' : 'no_change';
}
