import { and, eq, isNull, sql } from 'drizzle-orm';
import { feedItems, getDb } from '#main/db/index.ts';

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
