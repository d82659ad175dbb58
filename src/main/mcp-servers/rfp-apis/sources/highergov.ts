/*
 * Answers searches from a list of the newest opportunities held in memory. A search takes the list
 * from the cache or has it read day by day and page by page, filters it with the caller's
 * `matches` and cuts its page from what is left. The cache belongs to the module, so all searches
 * with the same key and saved search share one list.
 */
import { z } from 'zod';
import { recordsOf } from '../../common/recordsOf.ts';
import { dayAfter, loose, placeOf, type Notice, type RfpSource, type SourceRequest } from '../source.ts';

// The service has no search by keyword and counts each record against 10,000 a month. So the newest are read once,
// kept for further keywords, and searched here.

const SITE = 'https://www.highergov.com';
const MAX_RECORDS = 300;
const PAGE_SIZE = 100;
const MAX_DAYS = 7;
const KEPT_MS = 6 * 3_600_000;

/**
 * Takes one field out of a nested object as a cleaned name. A missing object or an empty field
 * gives null, so the row itself stays readable.
 */
const within = (field: string) =>
  z
    .record(z.string(), z.unknown())
    .transform((record) => loose.name.parse(record[field]))
    .catch(null);

const RowSchema = z.object({
  opp_key: loose.id,
  title: loose.title,
  description_text: loose.text,
  source_id: loose.text,
  posted_date: loose.date,
  due_date: loose.date,
  agency: within('agency_name'),
  naics_code: within('naics_code'),
  psc_code: within('psc_code'),
  opp_type: within('description'),
  primary_contact_email: within('contact_email'),
  set_aside: loose.text,
  val_est_high: loose.amount,
  pop_state: loose.text,
  pop_city: loose.text,
  path: loose.text,
  source_path: loose.url,
  document_path: loose.url,
});
const AnswerSchema = z.object({
  results: recordsOf(RowSchema),
  meta: z.object({ pagination: z.object({ pages: z.number() }) }),
});

interface Newest {
  notices: Notice[];
  unread: number;
}

/**
 * Holds the promise rather than its result, so searches that come while a list is still being read
 * wait for it instead of spending the allowance twice.
 */
const kept = new Map<string, { at: number; newest: Promise<Newest> }>();

export const highergov: RfpSource = {
  description: 'State and local opportunities',
  homepageUrl: `${SITE}/`,
  optionalFields: [
    { key: 'searchId', label: 'Id of a search saved at HigherGov (optional)', optional: true },
  ],
  traits: { lacksKeywords: true, hasNaicsCodes: true, ignoresPostedDates: true },
  // The single-record read goes past the cache, so its list of one is never kept for real
  // searches.
  async search(request) {
    const { search, position, credentials, matches } = request;
    // Whoever wants one record of any kind only tries the key.
    if (search.limit === 1 && search.words.length === 0) return readNewest(request, 1);
    const { notices, unread } = await keptNewest(request);
    // Filtering comes before slicing, so positions count matching notices, not the service's rows.
    // With 60 matches and a limit of 25, pages start at 0, 25 and 50.
    const found = notices.filter(matches);
    const end = position + search.limit;
    const advice = credentials.searchId ? '' : ' Save a search at HigherGov and enter its id to cover more.';
    // Without a saved search the list is only a sample of the newest. With one, it counts as cut
    // only when it reaches the maximum.
    const isCut = !credentials.searchId || notices.length >= MAX_RECORDS;
    return {
      notices: found.slice(position, end),
      unread: position === 0 ? unread : 0,
      next: end < found.length ? end : undefined,
      note: isCut ? `Only the newest ${notices.length} records were searched.${advice}` : undefined,
    };
  },
};

function keptNewest(request: SourceRequest): Promise<Newest> {
  // The saved search is part of the key because it changes which records the service returns.
  const key = JSON.stringify([request.apiKey, request.credentials.searchId]);
  const earlier = kept.get(key);
  if (earlier && Date.now() - earlier.at < KEPT_MS) return earlier.newest;
  // A failed read is forgotten, so the next search tries again instead of getting the same error
  // for hours. Those already waiting for it get the error.
  const newest = readNewest(request, MAX_RECORDS).catch((error: unknown) => {
    kept.delete(key);
    throw error;
  });
  kept.set(key, { at: Date.now(), newest });
  return newest;
}

async function readNewest(
  { apiKey, credentials: { searchId }, ask }: SourceRequest,
  most: number,
): Promise<Newest> {
  const url = `${process.env.HIGHERGOV_API_URL ?? SITE}/api-external/opportunity/`;
  const notices = new Map<string, Notice>();
  let unread = 0;
  // Unreadable records count too, since they were paid for like the others.
  const isEnough = () => notices.size + unread >= most;
  // Goes back one day at a time from today and stops as soon as there is enough, at the latest
  // after seven days.
  for (let daysAgo = 0; daysAgo < MAX_DAYS && !isEnough(); daysAgo++) {
    // The number of pages is known only after the first answer, so the loop starts with one and is
    // corrected inside.
    for (let page = 1, pages = 1; page <= pages && !isEnough(); page++) {
      const query = {
        api_key: apiKey,
        ...(searchId ? { search_id: searchId } : { source_type: 'sled' }),
        captured_date: dayAfter(-daysAgo),
        ordering: '-captured_date',
        page_size: Math.min(PAGE_SIZE, most),
        page_number: page,
      };
      const { results, meta } = await ask(url, { query }, AnswerSchema);
      // Compared after the rows are added: a page that brings no new key sets `pages` to 0, which
      // ends this day and moves on to the one before.
      const known = notices.size;
      for (const row of results.records) notices.set(row.opp_key, noticeOf(row));
      unread += results.unread;
      // Each record counts against the allowance, also one that comes again.
      pages = notices.size > known ? meta.pagination.pages : 0;
    }
  }
  // The last page may overshoot: 250 notices and a page of 100 new ones make 350, of which 300 are
  // kept.
  return { notices: [...notices.values()].slice(0, most), unread };
}

function noticeOf(row: z.output<typeof RowSchema>): Notice {
  // A relative path is resolved against the site. A missing or unusable one leads to the site's
  // front page.
  const url = withoutKey(URL.parse(row.path ?? '/', SITE)?.href ?? SITE);
  return {
    text: row.description_text ?? '',
    state: row.pop_state ?? undefined,
    record: {
      externalId: row.opp_key,
      title: row.title,
      agency: row.agency,
      type: row.opp_type,
      solicitationNumber: row.source_id,
      postedDate: row.posted_date,
      responseDeadline: row.due_date,
      naicsCodes: row.naics_code ? [row.naics_code] : [],
      pscCodes: row.psc_code ? [row.psc_code] : [],
      setAside: row.set_aside,
      estimatedValue: row.val_est_high,
      url,
      discoveryUrl: url,
      sourceUrl: row.source_path,
      locations: placeOf(row.pop_city, row.pop_state),
      attachmentUrls: row.document_path ? [withoutKey(row.document_path)] : [],
      contactEmail: row.primary_contact_email,
    },
  };
}

/** The service writes the owner's key into the address of a record's documents. */
function withoutKey(address: string): string {
  // The constructor throws on an invalid address, so callers pass only addresses that have already
  // been parsed or checked.
  const url = new URL(address);
  url.searchParams.delete('api_key');
  return url.href;
}
