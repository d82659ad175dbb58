/*
 * Searches federal contract opportunities with the filters that the key's plan allows. A request
 * with all filters goes first, and when the plan refuses it, a reduced one follows and the key is
 * remembered as a trial key for as long as the process runs. Rows are then cut down to the newest
 * version of each solicitation. Filters that a trial can't send are left to the caller's filter,
 * and a note tells when that may hide matches.
 */
import { z } from 'zod';
import { recordsOf } from '../../common/recordsOf.ts';
import { keywordsOf, loose, placeOf, SourceError, type Notice, type RfpSource } from '../source.ts';

/**
 * The keys are sent as the filter, the values become the record's type. A type not listed keeps
 * the service's own wording.
 */
const NOTICE_TYPES = new Map([
  ['Solicitation', 'rfp'],
  ['Combined Synopsis/Solicitation', 'rfp'],
  ['Presolicitation', 'presolicitation'],
  ['Sources Sought', 'sources_sought'],
]);
const TRIAL_ROWS = 50;

const RowSchema = z.object({
  notice_id: loose.id,
  title: loose.title,
  agency: loose.name,
  notice_type: loose.text,
  solicitation_number: loose.text,
  posted_date: loose.date,
  response_deadline: loose.date,
  naics: loose.texts,
  psc: loose.texts,
  set_aside_type: loose.text,
  description_text: loose.text,
  contact_email: loose.text,
  sam_url: loose.url,
  performance_state_code: loose.text,
  performance_city_name: loose.text,
  resource_links_array: loose.texts,
});
const AnswerSchema = z.object({
  data: recordsOf(RowSchema),
  pagination: z.object({ has_next: z.boolean() }).optional(),
});

/** A trial has 25 requests a day: none is spent on learning twice that it is one. */
const trialKeys = new Set<string>();

export const govcon: RfpSource = {
  description: 'Federal contract opportunities',
  homepageUrl: 'https://govconapi.com/',
  traits: { hasNaicsCodes: true },
  async search({ search, position, apiKey, ask }) {
    const url = `${process.env.GOVCON_API_URL ?? 'https://govconapi.com'}/api/v1/opportunities/search`;
    const { naics, limit } = search;
    const basic = {
      // The service wants at least one filter.
      notice_type: [...NOTICE_TYPES.keys()].join(','),
      keywords: keywordsOf(search),
      naics: naics.length === 1 ? naics[0] : undefined,
      state: search.state,
      offset: position,
    };
    // Several codes need the paid parameter, while a single one goes with the basic filters, so a
    // trial can still use it.
    const paid = {
      date_from: search.postedSince,
      date_to: search.postedUntil,
      due_after: search.dueAfter,
      due_before: search.dueBefore,
      naics_multiple: naics.length > 1 ? naics.join(',') : undefined,
    };
    // By default a 403 means a bad key. Here it must read as `plan`, or the fallback to the trial
    // request would never start.
    const read = (query: object) =>
      ask(url, { query: { ...basic, ...query }, bearer: apiKey, kinds: { 403: 'plan' } }, AnswerSchema);
    // The key is remembered only once the reduced request has succeeded, so a failure there
    // doesn't mark it.
    const readAsTrial = async () => {
      const answer = await read({ limit: Math.min(limit, TRIAL_ROWS) });
      trialKeys.add(apiKey);
      return answer;
    };
    const { data, pagination } = trialKeys.has(apiKey)
      ? await readAsTrial()
      : await read({ ...paid, limit }).catch((error: unknown) => {
          if (error instanceof SourceError && error.kind === 'plan') return readAsTrial();
          throw error;
        });
    // The offset moves by the rows received, not by the notices left after merging: 50 rows at
    // position 50 lead to 100. An empty page ends the search, since its offset would repeat.
    const next = pagination?.has_next && data.count > 0 ? position + data.count : undefined;
    const isCut = next !== undefined && trialKeys.has(apiKey) && Object.values(paid).some(Boolean);
    return {
      notices: newestVersions(data.records).map(noticeOf),
      next,
      unread: data.unread,
      note: isCut
        ? `This plan can't filter by dates or several codes: only ${data.count} notices were looked at.`
        : undefined,
    };
  },
};

type Row = z.output<typeof RowSchema>;

/** Each amendment comes as a notice with an id of its own; only the solicitation's number is the same. */
function newestVersions(rows: readonly Row[]): Row[] {
  const versions = new Map<string, Row>();
  for (const row of rows) {
    const { solicitation_number: number, agency, notice_id, posted_date } = row;
    // The agency is part of the key because two agencies may use the same number. A row without a
    // number stands for itself.
    const key = number ? JSON.stringify([agency, number]) : notice_id;
    const other = versions.get(key);
    // ISO dates compare correctly as text, and a missing date counts as oldest. On equal dates the
    // row that came first stays.
    if (!other || (posted_date ?? '') > (other.posted_date ?? '')) versions.set(key, row);
  }
  return [...versions.values()];
}

const noticeOf = (row: Row): Notice => ({
  text: row.description_text ?? '',
  state: row.performance_state_code ?? undefined,
  record: {
    externalId: row.notice_id,
    title: row.title,
    agency: row.agency,
    type: NOTICE_TYPES.get(row.notice_type ?? '') ?? row.notice_type,
    solicitationNumber: row.solicitation_number,
    postedDate: row.posted_date,
    responseDeadline: row.response_deadline,
    naicsCodes: row.naics,
    pscCodes: row.psc,
    setAside: row.set_aside_type,
    url: row.sam_url ?? `https://sam.gov/opp/${encodeURIComponent(row.notice_id)}/view`,
    locations: placeOf(row.performance_city_name, row.performance_state_code),
    attachmentUrls: row.resource_links_array,
    contactEmail: row.contact_email,
  },
});
