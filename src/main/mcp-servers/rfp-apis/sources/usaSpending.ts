/*
 * Finds past federal awards for a search. It builds filters from the keywords, the codes and the
 * dates, asks the service for one page of contracts, newest start first, and maps each award to a
 * notice. The keys of AwardSchema do double duty: they check the answer and also name the fields
 * to request.
 */
import { z } from 'zod';
import { recordsOf } from '../../common/recordsOf.ts';
import { dayAfter, keywordsOf, loose, type RfpSource } from '../source.ts';

/** The service searches no further back. */
const EARLIEST_DAY = '2007-10-01';
const CONTRACTS = ['A', 'B', 'C', 'D'];

const AwardSchema = z.object({
  'Award ID': loose.text,
  'Recipient Name': loose.name,
  Description: loose.text,
  'Awarding Agency': loose.name,
  'Award Amount': loose.amount,
  'Start Date': loose.date,
  generated_internal_id: loose.id,
});
const AnswerSchema = z.object({
  results: recordsOf(AwardSchema),
  page_metadata: z.object({ hasNext: z.boolean() }),
});

export const usaSpending: RfpSource = {
  description: 'Federal contracts that were awarded in the past: who buys what, from whom',
  homepageUrl: 'https://www.usaspending.gov/',
  // Its period is that of any payment, and a contract may have begun long before.
  traits: { ignoresPostedDates: true },
  async search({ search, position, ask }) {
    const { postedSince, postedUntil, naics } = search;
    // Answered before anything is asked, so a search by deadline costs no request.
    if (search.dueAfter || search.dueBefore) {
      return { notices: [], note: 'Left out: past awards have no deadline.' };
    }
    const keywords = keywordsOf(search);
    // A filter without a value is left out altogether, not sent empty. A period open at one end is
    // closed here: with only postedUntil it starts on 2007-10-01, with only postedSince it ends at
    // dayAfter(0).
    const filters = {
      award_type_codes: CONTRACTS,
      ...(keywords && { keywords: [keywords] }),
      ...(naics.length > 0 && { naics_codes: { require: naics } }),
      ...((postedSince || postedUntil) && {
        time_period: [{ start_date: postedSince ?? EARLIEST_DAY, end_date: postedUntil ?? dayAfter(0) }],
      }),
    };
    const api = process.env.USASPENDING_API_URL ?? 'https://api.usaspending.gov';
    const body = {
      filters,
      fields: Object.keys(AwardSchema.shape),
      // Otherwise the service goes by the award's number.
      sort: 'Start Date',
      order: 'desc',
      limit: search.limit,
      page: position + 1,
    };
    const { results, page_metadata } = await ask(
      `${api}/api/v2/search/spending_by_award/`,
      { body },
      AnswerSchema,
    );
    // Positions run one behind the service's pages: position 2 reads page 3, and the next
    // position, 3, reads page 4.
    return {
      next: page_metadata.hasNext ? position + 1 : undefined,
      unread: results.unread,
      notices: results.records.map((award) => ({
        text: award.Description ?? '',
        record: {
          externalId: award.generated_internal_id,
          title: `Award to ${award['Recipient Name'] ?? 'an unnamed recipient'}`,
          agency: award['Awarding Agency'],
          type: 'award',
          solicitationNumber: award['Award ID'],
          postedDate: award['Start Date'],
          estimatedValue: award['Award Amount'],
          url: `https://www.usaspending.gov/award/${encodeURIComponent(award.generated_internal_id)}`,
        },
      })),
    };
  },
};
