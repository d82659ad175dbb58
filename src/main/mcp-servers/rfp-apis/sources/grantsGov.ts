/*
 * Finds posted grants by keyword, then fetches the details of each hit, since description, award
 * ceiling and contact are taken from there. One search therefore costs one request plus one for
 * each hit.
 */
import { z } from 'zod';
import { recordsOf } from '../../common/recordsOf.ts';
import { inParallel } from '../../common/inParallel.ts';
import { keywordsOf, loose, SourceError, type Notice, type RfpSource } from '../source.ts';

/** A failure comes with the status 200 too. */
const succeeded = <T extends z.ZodType>(data: T) => z.object({ errorcode: z.literal(0), data });

const HitSchema = z.object({
  id: loose.id,
  number: loose.text,
  title: loose.title,
  agencyName: loose.name,
  agency: loose.name,
  openDate: loose.date,
  closeDate: loose.date,
});
/**
 * Any other `errorcode` fails the schema, which `ask` turns into a `SourceError` of the kind
 * `unavailable`.
 */
const HitsSchema = succeeded(z.object({ hitCount: z.number(), oppHits: recordsOf(HitSchema) }));
const DetailsSchema = succeeded(
  z.object({
    synopsis: z.object({
      synopsisDesc: loose.text,
      awardCeiling: loose.amount,
      agencyContactEmail: loose.text,
    }),
  }),
);

export const grantsGov: RfpSource = {
  description: 'Federal grants that are open for applications',
  homepageUrl: 'https://www.grants.gov/',
  async search({ search, position, ask }) {
    const api = `${process.env.GRANTS_GOV_API_URL ?? 'https://api.grants.gov'}/v1/api`;
    const body = {
      keyword: keywordsOf(search),
      oppStatuses: 'posted',
      rows: search.limit,
      startRecordNum: position,
    };
    const { hitCount, oppHits } = (await ask(`${api}/search2`, { body }, HitsSchema)).data;
    let undescribed = 0;
    const notices = await inParallel(oppHits.records, async (hit): Promise<Notice> => {
      const details = await ask(
        `${api}/fetchOpportunity`,
        { body: { opportunityId: Number(hit.id) } },
        DetailsSchema,
      ).catch((error: unknown) => {
        // A grant whose details fail is kept without description, value and contact, and only
        // counted for the note. An error that is not a `SourceError` still ends the whole search.
        if (!(error instanceof SourceError)) throw error;
        undescribed++;
      });
      const synopsis = details?.data.synopsis;
      return {
        text: synopsis?.synopsisDesc ?? '',
        record: {
          externalId: hit.id,
          title: hit.title,
          agency: hit.agencyName ?? hit.agency,
          type: 'grant',
          solicitationNumber: hit.number,
          postedDate: hit.openDate,
          responseDeadline: hit.closeDate,
          estimatedValue: synopsis?.awardCeiling,
          contactEmail: synopsis?.agencyContactEmail,
          url: `https://www.grants.gov/search-results-detail/${encodeURIComponent(hit.id)}`,
        },
      };
    });
    // Positions count hits. With 60 hits and 25 rows, the pages start at 0, 25 and 50, and the
    // last ends at 60, which is not below the total, so no `next` follows.
    const end = position + oppHits.count;
    return {
      notices,
      unread: oppHits.unread,
      next: oppHits.count > 0 && end < hitCount ? end : undefined,
      note:
        undescribed > 0
          ? `The description could not be read for ${undescribed} of ${notices.length}.`
          : undefined,
    };
  },
};
