import { and, eq, inArray, or, sql } from 'drizzle-orm';
import { getDb, rfpOpportunities as opportunities } from '#main/db/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { opportunityByKey } from '../../opportunities/opportunityRows.ts';
import type { CandidateRow } from '../identity/identityContext.ts';
import { isSameNotice, noticeMarks } from '../identity/sameNotice.ts';

/** A notice that another source has brought before is published into the opportunity that it already has. */
export function publicationKeyOf(candidate: CandidateRow): { key: string; isConflicting: boolean } {
  const { workspaceId, canonicalKey, fieldsJson: fields } = candidate;
  if (opportunityByKey(workspaceId, canonicalKey)) return { key: canonicalKey, isConflicting: false };
  const marks = noticeMarks(fields);
  const links = [...marks.links, ...[fields.sourceUrl, fields.url].flatMap((url) => textOf(url) ?? [])];
  // Finds the number however it is punctuated, and a few others, which the comparison below drops.
  const likeNumber = `%${marks.number.replaceAll(/./g, '$&%')}`;
  const [same, another] = getDb()
    .select({ dedupKey: opportunities.dedupKey, payload: opportunities.payload })
    .from(opportunities)
    .where(
      and(
        eq(opportunities.workspaceId, workspaceId),
        or(
          inArray(opportunities.url, links),
          marks.claimed ? sql`${opportunities.solicitationNumber} LIKE ${likeNumber}` : undefined,
        ),
      ),
    )
    .all()
    .filter(({ payload }) => payload && isSameNotice(marks, noticeMarks(payload)));
  return { key: same && !another ? same.dedupKey : canonicalKey, isConflicting: Boolean(another) };
}
