import { and, eq, isNull, sql } from 'drizzle-orm';
import { feedItems, getDb } from '#main/db/index.ts';
import { RunSummarySchema } from '#shared/feed/index.ts';

/** Behind the headline of a run's news, or in its teaser where that would be too long. */
export const NOT_ALL_DONE = { headline: ' (not all done)', teaser: 'Not all done.' };

/** The owner has decided on what was left, or it was done since: the run's news stays, and no longer says so. */
export function callAllDone(runId: string): void {
  const { headline, teaser, recordType } = feedItems;
  getDb()
    .update(feedItems)
    .set({
      headline: sql`replace(${headline}, ${NOT_ALL_DONE.headline}, '')`,
      teaser: sql`trim(replace(${teaser}, ${NOT_ALL_DONE.teaser}, ''))`,
    })
    .where(and(eq(feedItems.runId, runId), isNull(recordType)))
    .run();
}

/** What a run has found, for a card that itself says what is left of it. */
export function foundBy(runSummary: unknown): string | undefined {
  const { data: summary } = RunSummarySchema.safeParse(runSummary);
  if (!summary || summary.silent) return undefined;
  const headline = summary.headline.replace(NOT_ALL_DONE.headline, '');
  const teaser = summary.teaser.replace(NOT_ALL_DONE.teaser, '').trim();
  return `${headline}${/[.!?]$/.test(headline) ? '' : '.'} ${teaser}`.trim();
}
