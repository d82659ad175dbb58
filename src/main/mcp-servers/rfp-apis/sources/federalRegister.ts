/*
 * Asks the Federal Register for one page of notices, newest first, and maps each document to a
 * notice. Keywords and posting dates go with the request, while state, deadlines and NAICS codes
 * are left to the caller's filter.
 */
import { z } from 'zod';
import { recordsOf } from '../../common/recordsOf.ts';
import { keywordsOf, loose, type RfpSource } from '../source.ts';

/**
 * The names of these fields are also sent as the list of fields to return, so a field added here
 * is requested too. A document without a number, title or web address can't be read.
 */
const DocumentSchema = z.object({
  document_number: loose.id,
  title: loose.title,
  abstract: loose.text,
  html_url: z.url(),
  publication_date: loose.date,
  agency_names: loose.texts,
  comments_close_on: loose.date,
});

/** `results` is left out when there are none, and only then. */
const AnswerSchema = z
  .object({ count: z.number(), next_page_url: loose.text, results: recordsOf(DocumentSchema).optional() })
  .refine(({ count, results }) => results !== undefined || count === 0);

export const federalRegister: RfpSource = {
  description: 'Notices of federal agencies, such as requests for information',
  homepageUrl: 'https://www.federalregister.gov/',
  // Positions count pages from 0 but the service counts from 1: position 0 asks for page 1, and
  // its `next` of 1 asks for page 2.
  async search({ search, position, ask }) {
    const site = process.env.FEDERAL_REGISTER_API_URL ?? 'https://www.federalregister.gov';
    const query = {
      'conditions[term]': keywordsOf(search),
      'conditions[type][]': 'NOTICE',
      'conditions[publication_date][gte]': search.postedSince,
      'conditions[publication_date][lte]': search.postedUntil,
      'fields[]': Object.keys(DocumentSchema.shape),
      order: 'newest',
      per_page: search.limit,
      page: position + 1,
    };
    const { results, next_page_url } = await ask(`${site}/api/v1/documents.json`, { query }, AnswerSchema);
    return {
      next: next_page_url ? position + 1 : undefined,
      unread: results?.unread ?? 0,
      notices: (results?.records ?? []).map((row) => ({
        text: row.abstract ?? '',
        record: {
          externalId: row.document_number,
          title: row.title,
          agency: row.agency_names.join(', ') || null,
          type: 'notice',
          postedDate: row.publication_date,
          responseDeadline: row.comments_close_on,
          url: row.html_url,
        },
      })),
    };
  },
};
