/*
 * Offers two read-only tools: one lists the sources with the credentials they take, the other
 * searches several sources at once. A search's input becomes one `Search` that the sources share,
 * while each source gets its own credentials, position and deadline. What a source answers is
 * filtered again, checked against the record schema and merged, and a source that fails becomes an
 * entry in `errors` instead of failing the call. The cursor holds only the page size and a
 * position for each source, so a caller must repeat the sources, credentials and criteria to get
 * the next page.
 */
import { z } from 'zod';
import { localDate } from '#shared/localDate.ts';
import { RFP_APIS_CREDENTIAL_FIELD_KEYS, rfpSourceMeta } from '#shared/rfpSources.ts';
import { RfpRecordSchema } from '#shared/schemas/rfpRecord.ts';
import { declaredAs, defineTool, type ServerTool } from '../common/serverTool.ts';
import { matchNotice, plainText } from './matchNotice.ts';
import {
  createAsk,
  SourceError,
  type ErrorKind,
  type Notice,
  type RfpSource,
  type Search,
} from './source.ts';
import { federalRegister } from './sources/federalRegister.ts';
import { govcon } from './sources/govcon.ts';
import { grantsGov } from './sources/grantsGov.ts';
import { highergov } from './sources/highergov.ts';
import { usaSpending } from './sources/usaSpending.ts';

/**
 * The ids also look up labels and credential fields and are the keys of a cursor's positions, so a
 * renamed id no longer fits cursors already handed out. The order here is that of the listing and
 * of the default search.
 */
const SOURCES: ReadonlyMap<string, RfpSource> = new Map([
  ['govcon.api', govcon],
  ['highergov.api', highergov],
  ['grants.gov', grantsGov],
  ['federal-register', federalRegister],
  ['usaspending', usaSpending],
]);

const DEFAULT_LIMIT = 25;
const MAX_LIMIT = 100;
const SUMMARY_CHARS = 400;
/** A slow source ends before the caller gives the whole call up, so that the others' results arrive. */
const SOURCE_DEADLINE_MS = 50_000;

/**
 * An id without an entry counts as needing no key.
 */
const needsKey = (id: string) => (RFP_APIS_CREDENTIAL_FIELD_KEYS.get(id)?.length ?? 0) > 0;

/**
 * Only the start is tested, so a full timestamp passes too: 2025-03-01T09:30 becomes 2025-03-01.
 */
const day = z
  .string()
  .refine((date) => /^\d{4}-\d\d-\d\d/.test(date), 'Not a date as YYYY-MM-DD')
  .transform((date) => date.slice(0, 10));
const days = z.int().min(0).max(3650);
/**
 * Blank entries are dropped after trimming: [" cloud ", ""] becomes ["cloud"].
 */
const texts = z.array(z.string()).transform((all) => all.map((one) => one.trim()).filter(Boolean));

const SourceSchema = z.looseObject({
  id: z.string(),
  credentials: z.record(z.string(), z.string()).optional(),
});

/**
 * NAICS codes may come as a list or as one string, from which each run of digits is taken:
 * "541511, 541512" gives two codes. A limit above the maximum is not refused here but lowered
 * later.
 */
const SearchInput = z.object({
  sources: declaredAs('array', z.array(z.union([z.string(), SourceSchema])))
    .optional()
    .describe('Ids from list_available_sources; those without a key when left out'),
  query: z.string().optional().describe('Every word must match, so one common word finds most'),
  postedSince: day.optional().describe('YYYY-MM-DD'),
  postedUntil: day.optional().describe('YYYY-MM-DD'),
  dueWithinDays: days.optional().describe('Only deadlines from today until then'),
  minDaysToRespond: days.optional().describe('Only deadlines at least so far away'),
  state: z.string().trim().toUpperCase().optional().describe('Two letters, such as TX'),
  naics: z
    .union([z.string().transform((codes) => codes.match(/\d+/g) ?? []), texts])
    .optional()
    .describe('NAICS codes: a hard filter'),
  negativeKeywords: texts.optional().describe('A record with any of these is left out'),
  limit: z
    .int()
    .min(1)
    .optional()
    .describe(`For each source: ${DEFAULT_LIMIT} when left out, at most ${MAX_LIMIT}`),
  cursor: z.string().optional().describe('The nextCursor of the same search'),
  requestTimeoutMs: z.int().min(1).max(SOURCE_DEADLINE_MS).default(15_000),
  requestRetries: z.int().min(0).max(3).default(1),
});
type SearchInput = z.output<typeof SearchInput>;

type RfpRecord = z.output<typeof RfpRecordSchema>;

/** Some sources count in pages, so the size of a page must stay. */
const CursorSchema = z.object({
  limit: z.int().min(1).max(MAX_LIMIT),
  positions: z.record(z.string(), z.int().min(0)),
});

/**
 * Bad JSON, a missing field and a negative position all end in the same input error, so the caller
 * never sees a parser's message.
 */
function readCursor(cursor: string) {
  try {
    return CursorSchema.parse(JSON.parse(Buffer.from(cursor, 'base64url').toString()));
  } catch {
    throw new TypeError('Invalid input: cursor: Not a nextCursor of an earlier answer');
  }
}

/**
 * Adds to the day of the month and lets `Date` roll over, so January 30 plus 3 is February 2.
 * Adding multiples of 24 hours could land on a wrong day when the clocks change.
 */
function ownersDayAfter(days: number): string {
  const now = new Date();
  return localDate(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));
}

function searchOf(input: SearchInput, limit: number): Search {
  // An upper bound alone also sets the lower one to today, which keeps out deadlines already past:
  // 14 means from today to today plus 14. With neither given, deadlines are not filtered at all.
  const { dueWithinDays, minDaysToRespond = dueWithinDays === undefined ? undefined : 0 } = input;
  return {
    words: input.query?.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [],
    postedSince: input.postedSince,
    postedUntil: input.postedUntil,
    dueAfter: minDaysToRespond === undefined ? undefined : ownersDayAfter(minDaysToRespond),
    dueBefore: dueWithinDays === undefined ? undefined : ownersDayAfter(dueWithinDays),
    state: input.state || undefined,
    naics: input.naics ?? [],
    negativeKeywords: input.negativeKeywords ?? [],
    limit,
  };
}

async function searchRfps(input: SearchInput, signal: AbortSignal) {
  const cursor = input.cursor ? readCursor(input.cursor) : undefined;
  // The cursor's page size wins over the input's. Without a cursor, 500 becomes 100 and nothing
  // becomes 25.
  const search = searchOf(input, cursor?.limit ?? Math.min(input.limit ?? DEFAULT_LIMIT, MAX_LIMIT));
  // An empty list counts as none given, so it searches the sources that need no key.
  const named = input.sources?.length ? input.sources : [...SOURCES.keys()].filter((id) => !needsKey(id));
  // A source named twice is asked once, with the credentials of its last mention.
  const credentialsOf = new Map(
    named.map((one) => (typeof one === 'string' ? [one, {}] : [one.id, one.credentials ?? {}])),
  );

  async function searchSource(id: string, credentials: Record<string, string>) {
    const source = SOURCES.get(id);
    const { label } = rfpSourceMeta(id);
    const { apiKey = '' } = credentials;
    if (!source)
      throw new SourceError('unknown_source', `There is no source "${id}". See list_available_sources.`);
    if (needsKey(id) && !apiKey) {
      throw new SourceError('missing_key', `Add your ${label} API key in Settings > Credentials.`);
    }
    // The deadline spans all of a source's requests together, while `timeoutMs` goes with each
    // attempt. With the defaults, one question may take two attempts of 15 seconds, so a source
    // with several questions could otherwise run far longer.
    const ask = createAsk(label, {
      signal: AbortSignal.any([signal, AbortSignal.timeout(SOURCE_DEADLINE_MS)]),
      timeoutMs: input.requestTimeoutMs,
      retries: input.requestRetries,
    });
    const matches = (notice: Notice) => matchNotice(notice, search, source);
    const position = cursor?.positions[id] ?? 0;
    const page = await source.search({ search, position, apiKey, credentials, ask, matches });
    const records: RfpRecord[] = [];
    const texts: [string, string][] = [];
    let unread = page.unread ?? 0;
    // Sources can't filter by every criterion, so each notice is checked here whatever was sent.
    // Those that don't match are dropped silently and don't count as unread.
    for (const notice of page.notices.filter(matches)) {
      const whole = plainText(notice.text);
      const summary = summaryOf(whole);
      // Adds the two fields that a source leaves out of its records. A record that fails the
      // schema costs only itself and is counted in the note.
      const record = RfpRecordSchema.safeParse({ ...notice.record, sourceId: id, summary }).data;
      if (!record) {
        unread++;
        continue;
      }
      records.push(record);
      if (whole) texts.push([record.externalId, whole]);
    }
    const odd = unread === 1 ? '1 record was' : `${unread} records were`;
    const notes = [page.note, unread > 0 && `${odd} left out, since the source gave too little of it.`];
    return {
      records,
      texts,
      next: page.next,
      notes: notes.filter((note) => typeof note === 'string').map((note) => `${label}: ${note}`),
    };
  }

  // A cursor has positions only for sources with more to give, so those that ended or failed are
  // not asked again.
  const asked = [...credentialsOf].filter(([id]) => !cursor || id in cursor.positions);
  // Settled results keep the order of `asked`, which is how the loop below finds the id that
  // belongs to each page.
  const pages = await Promise.allSettled(asked.map(([id, credentials]) => searchSource(id, credentials)));
  const results: RfpRecord[] = [];
  const errors: { source: string; kind: ErrorKind; error: string }[] = [];
  const notes: string[] = [];
  const noticeTexts = new Map<string, string>();
  const positions: Record<string, number> = {};
  for (const [index, page] of pages.entries()) {
    const [sourceId = ''] = asked[index] ?? [];
    if (page.status === 'rejected') {
      // Only a `SourceError` has a message meant for the caller. Anything else is reported in
      // general words.
      const { kind, message } =
        page.reason instanceof SourceError
          ? page.reason
          : new SourceError('unavailable', 'The source could not be read.');
      errors.push({ source: sourceId, kind, error: message });
      continue;
    }
    const { next } = page.value;
    if (next !== undefined) positions[sourceId] = next;
    notes.push(...page.value.notes);
    results.push(...page.value.records);
    for (const [externalId, text] of page.value.texts) noticeTexts.set(externalId, text);
  }
  // One source with more is enough for a next page.
  const hasMore = Object.keys(positions).length > 0;
  const nextCursor = hasMore
    ? Buffer.from(JSON.stringify({ limit: search.limit, positions })).toString('base64url')
    : null;
  return { results, errors, noticeTexts: Object.fromEntries(noticeTexts), notes, nextCursor };
}

function summaryOf(text: string): string | null {
  const line = text.replaceAll(/\s+/g, ' ');
  // The cut text and its ellipsis make exactly 400 characters. The cut may split a surrogate pair,
  // whose lone half `toWellFormed` replaces. Empty text gives null.
  return line.length > SUMMARY_CHARS ? `${line.slice(0, SUMMARY_CHARS - 1).toWellFormed()}…` : line || null;
}

export const rfpTools: ServerTool<AbortSignal>[] = [
  defineTool({
    name: 'list_available_sources',
    description: 'The sources that search_rfps can search, and the credentials that each needs.',
    input: z.object({}),
    isReadOnly: true,
    // The key's field is named `apiKey` because the search reads the credential under that name.
    run: () =>
      Promise.resolve({
        sources: [...SOURCES].map(([id, { description, homepageUrl, optionalFields = [] }]) => ({
          id,
          label: rfpSourceMeta(id).label,
          description,
          homepageUrl,
          credentialFields: [
            ...(needsKey(id) ? [{ key: 'apiKey', label: 'API key' }] : []),
            ...optionalFields,
          ],
        })),
      }),
  }),
  defineTool({
    name: 'search_rfps',
    description:
      'Search public solicitations, grants and notices. Report also the `errors` of sources, and the `notes` on what was not searched whole.',
    input: SearchInput,
    isReadOnly: true,
    run: searchRfps,
  }),
];
