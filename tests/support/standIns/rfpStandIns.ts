/*
 * Answers for five procurement services from one HTTP server and one list of notices, each in its
 * own shape of paging, dates, errors and missing values. The start of the request path picks the
 * service, and a trouble set for that service replaces its answer. The handlers turn the same
 * notices into their own records on each request, with dates reckoned from the current day.
 * Request counts per key, troubles and the record counter last as long as the started server, so
 * tests that share one also share these.
 */
import { startApi, type ApiAnswer, type ApiRequest } from '#main/mcp-servers/common/serverProgram.fixture.ts';

export interface PublicNotice {
  id: string;
  /** Some come without one. */
  title: string | null;
  text: string;
  /** Days from today; null for a notice without a deadline. */
  dueIn: number | null;
  naics: string;
  state: string;
  /** Was published again, with a change. */
  isAmended?: boolean;
}

const NOTICES: PublicNotice[] = [
  {
    id: '101',
    title: 'Roof replacement',
    text: '<p>Roofing &amp; gutters of the town hall.</p>',
    dueIn: 30,
    naics: '238160',
    state: 'TX',
    isAmended: true,
  },
  {
    id: '102',
    title: 'Roof inspection',
    text: 'Yearly inspection, with an asbestos survey.',
    dueIn: 2,
    naics: '541350',
    state: 'OH',
  },
  {
    id: '103',
    title: 'IT help desk',
    text: 'Support for 200 users.',
    dueIn: null,
    naics: '541513',
    state: 'TX',
  },
  {
    id: '104',
    title: 'Kitchen items – pots & pans',
    text: 'For a school.',
    dueIn: 60,
    naics: '423440',
    state: 'TX',
  },
  { id: '105', title: null, text: 'To be announced.', dueIn: null, naics: '', state: '' },
];

const TRIAL_REQUESTS = 25;
/**
 * The mere presence of one of these names in a trial key's query brings a 402, whatever its value.
 */
const PAID_FILTERS = ['date_from', 'date_to', 'due_after', 'due_before', 'naics_multiple'];

/**
 * Prefixes that tell the services apart on one address. None may be the beginning of another,
 * since the first match wins.
 */
const SOURCE_PATHS = {
  'govcon.api': '/api/v1/opportunities/',
  'highergov.api': '/api-external/',
  'grants.gov': '/v1/api/',
  'federal-register': '/api/v1/documents',
  usaspending: '/api/v2/',
};
type SourceId = keyof typeof SOURCE_PATHS;

/**
 * Gives a UTC date as YYYY-MM-DD, so near midnight it can differ from the local day. day(-1) is
 * yesterday.
 */
const day = (fromToday: number) => new Date(Date.now() + fromToday * 86_400_000).toISOString().slice(0, 10);
const dueDay = ({ dueIn }: PublicNotice) => (dueIn === null ? null : day(dueIn));
/**
 * Turns '2026-02-04' into '02/04/2026', and null into an empty string.
 */
const americanDay = (iso: string | null) => iso?.replace(/(\d+)-(\d+)-(\d+)/, '$2/$3/$1') ?? '';
/**
 * The ampersand goes first; the other way round, the & of the new &ndash; would itself be encoded.
 * 'pots & pans' becomes 'pots &amp; pans'.
 */
const encoded = (text: string | null) => text?.replaceAll('&', '&amp;').replaceAll('–', '&ndash;') ?? null;
const refuse = (status: number, detail: string): ApiAnswer => ({ status, body: { detail } });

/**
 * The five procurement services, which all know the same notices. They take every key but one that begins with
 * "wrong"; one that begins with "trial" has GovCon's trial plan.
 */
export async function startRfpStandIns(notices: readonly PublicNotice[] = NOTICES) {
  const troubles = new Map<string, ApiAnswer>();
  const requestsOfKey = new Map<string, number>();
  const counted = { higherGovRecords: 0 };
  /** Any of the words is enough for them. */
  const find = (keywords = '') =>
    notices.filter(({ title, text }) =>
      keywords.split(' ').some((word) => `${title} ${text}`.toLowerCase().includes(word)),
    );

  function govcon({ query, headers }: ApiRequest): ApiAnswer {
    const key = headers.authorization?.replace('Bearer ', '') ?? '';
    const { keywords, limit = 20, offset = 0 } = query;
    if (!key || key.startsWith('wrong')) return refuse(401, 'Invalid API key');
    // Counts accepted keys before the checks below, so a request refused with 402 or 400 still
    // uses up part of the trial.
    requestsOfKey.set(key, (requestsOfKey.get(key) ?? 0) + 1);
    if (key.startsWith('trial')) {
      // The count includes the present request: the 25th still passes and the 26th gets 429.
      if ((requestsOfKey.get(key) ?? 0) > TRIAL_REQUESTS) return refuse(429, 'Daily limit reached');
      if (PAID_FILTERS.some((name) => name in query) || Number(limit) > 50)
        return refuse(402, 'Upgrade your plan');
    }
    // Paging alone is no filter. A query with no parameters is refused as well, because `every`
    // holds for an empty list.
    if (Object.keys(query).every((name) => name === 'limit' || name === 'offset'))
      return refuse(400, 'Give a filter');
    if (keywords !== undefined && keywords.length < 3) return refuse(400, 'Keywords need 3 characters');
    // An amended notice appears twice, the newer version first. Notice 101 gives sam-101, posted
    // yesterday, and sam-101-first, posted two days ago, both with the solicitation number PW-101.
    const found = find(keywords).flatMap((notice) => [
      { ...notice, version: 1 },
      ...(notice.isAmended ? [{ ...notice, version: 0 }] : []),
    ]);
    // Counted in versions, not notices: the five default notices make six entries, so a limit of 5
    // at offset 0 still reports a next page.
    const end = Number(offset) + Number(limit);
    const data = found.slice(Number(offset), end).map((notice) => ({
      notice_id: `sam-${notice.id}${notice.version === 0 ? '-first' : ''}`,
      title: notice.title,
      agency: 'Public Works',
      notice_type: 'Solicitation',
      solicitation_number: `PW-${notice.id}`,
      posted_date: day(notice.version - 2),
      response_deadline: dueDay(notice) && `${dueDay(notice)}T17:00:00-05:00`,
      naics: [notice.naics],
      description_text: notice.text,
      sam_url: null,
      performance_state_code: notice.state,
    }));
    return { body: { data, pagination: { has_next: end < found.length } } };
  }

  /** It knows no keywords, and ignores what it does not know. */
  function higherGov({
    query: { api_key: key, captured_date, page_size = '10', page_number = '1' },
  }: ApiRequest): ApiAnswer {
    if (!key || key.startsWith('wrong')) return refuse(403, 'Invalid API key');
    // Notices count as captured yesterday, by UTC; any other captured_date, or none, gives an
    // empty result.
    const ofDay = captured_date === day(-1) ? notices : [];
    // A larger page size is cut to 100 without an error, and the page count below uses the cut
    // size.
    const size = Math.min(Number(page_size), 100);
    const results = ofDay
      .slice((Number(page_number) - 1) * size, Number(page_number) * size)
      .map((notice) => ({
        opp_key: notice.title === null ? null : `hg-${notice.id}`,
        title: notice.title,
        description_text: notice.text,
        source_id: `PW-${notice.id}`,
        posted_date: day(-9),
        due_date: dueDay(notice),
        agency: { agency_name: 'Public Works' },
        naics_code: { naics_code: notice.naics },
        psc_code: null,
        val_est_high: '250000',
        pop_state: notice.state,
        path: `https://www.highergov.com/sl/contract-opportunity/${notice.id}/`,
        source_path: '',
        document_path: `https://www.highergov.com/api-external/document/?api_key=${key}&related_key=r${notice.id}`,
      }));
    // Adds up records handed out, not distinct notices, so fetching the same page twice counts
    // twice. A test can read from it how much a client has drawn.
    counted.higherGovRecords += results.length;
    return { body: { results, meta: { pagination: { pages: Math.ceil(ofDay.length / size) } } } };
  }

  // Handles both search and details, told apart by the end of the path. A missing opportunity is
  // reported by errorcode 1 in the body, with no error status set.
  function grantsGov({ path, body }: ApiRequest): ApiAnswer {
    const asked = JSON.parse(body) as {
      opportunityId?: number;
      keyword?: string;
      rows: number;
      startRecordNum: number;
    };
    if (path.endsWith('/fetchOpportunity')) {
      const notice = notices.find(({ id }) => Number(id) === asked.opportunityId);
      if (!notice) return { body: { errorcode: 1, msg: 'Not found' } };
      return {
        body: { errorcode: 0, data: { synopsis: { synopsisDesc: notice.text, awardCeiling: 'none' } } },
      };
    }
    const found = find(asked.keyword);
    // startRecordNum is an offset from 0, not a page number: 2 with 2 rows gives the third and
    // fourth hit. Title and agency arrive with HTML entities, which the reader has to decode.
    const oppHits = found.slice(asked.startRecordNum, asked.startRecordNum + asked.rows).map((notice) => ({
      id: notice.id,
      number: `G-${notice.id}`,
      title: encoded(notice.title),
      agency: encoded('Housing & Rural Development'),
      openDate: americanDay(day(-1)),
      closeDate: americanDay(dueDay(notice)),
    }));
    return { body: { errorcode: 0, msg: 'Webservice Succeeds', data: { hitCount: found.length, oppHits } } };
  }

  function federalRegister({ query }: ApiRequest): ApiAnswer {
    // Without a term the search word is the empty string, which every text contains, so all
    // notices are found.
    const found = find(query['conditions[term]']);
    // Pages count from 1: page 2 with 2 per page ends at 4 and takes slice(2, 4).
    const end = Number(query.page) * Number(query.per_page);
    const results = found.slice(end - Number(query.per_page), end).map((notice) => ({
      document_number: `2026-${notice.id}`,
      title: notice.title,
      abstract: notice.text,
      html_url: `https://www.federalregister.gov/d/2026-${notice.id}`,
      publication_date: day(-1),
      agency_names: ['Energy Department'],
      comments_close_on: dueDay(notice),
    }));
    // When nothing is left this is `false`, which spreads to no key at all. `results` likewise is
    // absent, not empty, when nothing was found.
    const more = end < found.length && { next_page_url: 'https://www.federalregister.gov/next' };
    return { body: { count: found.length, ...(found.length > 0 && { results }), ...more } };
  }

  function usaSpending({ body }: ApiRequest): ApiAnswer {
    const { filters, page, limit, fields, sort, order } = JSON.parse(body) as {
      filters: { award_type_codes?: string[]; keywords?: string[] };
      fields: string[];
      sort?: string;
      order?: 'asc' | 'desc';
      page: number;
      limit: number;
    };
    if (!filters.award_type_codes?.length) return refuse(422, "Missing value: 'filters|award_type_codes'");
    const found = find(filters.keywords?.join(' '));
    // Without a sort field the first requested one is used, and whichever applies must be among
    // the requested fields.
    const sortedBy = sort ?? fields[0] ?? '';
    if (!fields.includes(sortedBy))
      return refuse(400, `Sort value '${sortedBy}' not found in requested fields`);
    // Start dates go back one day per position, so sorting by them gives a definite order: 400
    // days ago for the first, 401 for the second.
    const awards = found.map(({ id, title, text }, index): Record<string, string | number | null> => ({
      'Award ID': `A${id}`,
      'Recipient Name': 'ACME LLC',
      Description: `${title}: ${text}`.toUpperCase(),
      'Award Amount': 90_000,
      'Start Date': day(-400 - index),
      generated_internal_id: title === null ? null : `CONT_AWD_${id}`,
    }));
    const sign = order === 'asc' ? 1 : -1;
    // Values are compared as text, descending unless 'asc' is asked for. ISO dates sort correctly
    // that way, and equal values such as the award amounts keep their order.
    awards.sort((a, b) => sign * String(a[sortedBy]).localeCompare(String(b[sortedBy])));
    const results = awards.slice((page - 1) * limit, page * limit);
    return { body: { results, page_metadata: { hasNext: page * limit < found.length } } };
  }

  const services: Record<SourceId, (request: ApiRequest) => ApiAnswer> = {
    'govcon.api': govcon,
    'highergov.api': higherGov,
    'grants.gov': grantsGov,
    'federal-register': federalRegister,
    usaspending: usaSpending,
  };
  const api = await startApi((request) => {
    const [id] = Object.entries(SOURCE_PATHS).find(([, path]) => request.path.startsWith(path)) ?? [];
    // A trouble stands in for the whole handler, so such a request raises neither the count of its
    // key nor the record counter.
    return id ? (troubles.get(id) ?? services[id as SourceId](request)) : undefined;
  });
  // All five variables get the same address; the paths alone separate the services.
  const variables = ['GOVCON', 'HIGHERGOV', 'GRANTS_GOV', 'FEDERAL_REGISTER', 'USASPENDING'];
  return {
    ...api,
    counted,
    env: Object.fromEntries(variables.map((name) => [`${name}_API_URL`, api.url])),
    /** From now on the source answers so; undefined mends it. */
    trouble: (id: SourceId, answer: ApiAnswer | undefined) =>
      answer ? troubles.set(id, answer) : troubles.delete(id),
  };
}
