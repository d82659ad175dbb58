/*
 * One agent tool opens the links of staged records, judges link, deadline and title, and merges
 * the verdict back into each record. It reads one page of records and takes them singly through
 * verifyRecord, which leaves the network part to visit and the date to classifyDueDate, files the
 * fetched page as evidence and then stages the result. A stop signal ends the loop early, and the
 * answer says where the next call should begin. An RFP scan that is assessed takes another path
 * altogether, through rfpCandidates.
 */
import { z } from 'zod';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { discardBody, extractFromResponse, fetchWithTimeout, mediaType, readText } from '#main/web/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isConfirmedPastDeadline, parseRecordDate } from '#shared/packs/index.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { number, requiredText, textOrEmpty, textsOrOne } from '../support/parseInput.ts';
import { countSchema } from './recordInputs.ts';
import { runStaging, type RecordFields, type StagedRecord } from './runStaging.ts';

const DEFAULT_MAX_CHECK = 60;
/**
 * A larger `limit` is cut down to this without an error, and the caller goes on with `nextOffset`.
 */
const HARD_MAX_CHECK = 200;
const MIN_READABLE_CHARS = 200;
/**
 * The share of a needle's words that must be on the page: 3 of 5 is exactly enough, 1 of 2 is not.
 */
const TOKEN_OVERLAP_THRESHOLD = 0.6;
const MIN_NEEDLE_CHARS = 4;
const MIN_TOKEN_CHARS = 3;

/**
 * The verdict on one record as the agent gets it. `titleMatch` has three states: true, false, and
 * absent when there was nothing to judge by.
 */
const LineSchema = z.object({
  id: z.string(),
  url: z.string().nullable(),
  linkStatus: z.enum(['ok', 'http_4xx', 'http_5xx', 'timeout', 'missing']),
  dueDateStatus: z.enum(['future', 'past', 'missing', 'unparseable']),
  titleMatch: z.boolean().optional(),
  verified: z.boolean(),
  verificationLevel: z.enum(['confirmed', 'presumed', 'unconfirmed']),
});
type Line = z.infer<typeof LineSchema>;

const VerifyRecordsOutputSchema = z.object({
  collection: z.string(),
  checked: z.number(),
  total: countSchema,
  remaining: countSchema,
  nextOffset: countSchema.nullable(),
  verifiedCount: z.number(),
  records: z.array(LineSchema),
});

/**
 * The answer of an assessed RFP scan, which pages by cursor and not by offset.
 */
const AssessmentPageSchema = z.object({
  records: z.array(z.object({ key: z.string(), status: z.string(), score: z.number().nullable() })),
  assessed: countSchema,
  nextCursor: z.string().nullable(),
  incomplete: z.boolean(),
  note: z.string().optional(),
});

/**
 * Fractions and numbers that are too small are refused, not rounded: 2.5 fails for both uses, and
 * 0 is fine as an offset but not as a limit.
 */
const wholeNumberFrom = (least: 0 | 1) =>
  number.refine(
    (count) => Number.isInteger(count) && count >= least,
    `must be a ${least === 1 ? 'positive' : 'nonnegative'} integer`,
  );

export const verifyRecords = defineTool({
  name: 'verify_records',
  description: `Check staged opportunities before you finalize them: their links are opened, filed as evidence, and each record gets a \`verificationLevel\`:
- confirmed: the link works and its deadline lies ahead
- presumed: the link works, but the deadline could not be read. Tell the owner to look at the source, and do not call it verified
- unconfirmed: a broken link, a past deadline, or a page that contradicts the record. It stays staged: list it as needing a manual review
\`verified\` is true for the first two. Go on with \`nextOffset\` and the same ids until it is null.`,
  input: z.object({
    collection: requiredText,
    ids: textsOrOne.optional().describe('Default: the whole collection'),
    limit: wholeNumberFrom(1).optional().describe(`Default ${DEFAULT_MAX_CHECK}, at most ${HARD_MAX_CHECK}`),
    offset: wholeNumberFrom(0).optional(),
    after: textOrEmpty.describe('In an RFP scan: the `nextCursor` of the call before, until it is null'),
  }),
  outputSchema: z.union([VerifyRecordsOutputSchema, AssessmentPageSchema]),
  mockResponse: {
    collection: 'opportunities',
    checked: 1,
    total: 1,
    remaining: 0,
    nextOffset: null,
    verifiedCount: 1,
    records: [
      {
        id: 'rec_rehearsal_1',
        url: 'https://example.com/opportunity',
        linkStatus: 'ok',
        dueDateStatus: 'future',
        titleMatch: true,
        verified: true,
        verificationLevel: 'confirmed',
      },
    ],
  },
  // The fetch is the effect that counts; writing the verdict back is bookkeeping.
  sideEffects: 'external_read',
  permissionCategory: 'send_external',
  reliability: 'idempotent_read',
  parallelSafe: false,
  riskLevel: 'low',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { collection: 'static' },
  producesExternalRecords: true,
  async run({ collection, ids, limit, offset = 0, after }, context) {
    // On this path `ids` and `offset` play no part, and `after` is used nowhere else. An empty
    // `after` becomes undefined, which stands for no cursor.
    if (collection === RFP_COLLECTION && rfpCandidates.isAssessed(context.task)) {
      return rfpCandidates.assessPage(context, { after: after || undefined, limit });
    }
    const { rows, total } = runStaging.queryRecordsPage(context.task, collection, {
      ids,
      limit: Math.min(limit ?? DEFAULT_MAX_CHECK, HARD_MAX_CHECK),
      offset,
    });

    const records: Line[] = [];
    // The records are taken strictly one after another, so those finished before a stop form an
    // unbroken run from the start of the page. `nextOffset` relies on that.
    for (const row of rows) {
      const line = await verifyRecord(collection, row, context);
      if (!line) break;
      records.push(line);
    }
    // Only finished records count, so one that was cut off comes first in the next call. With
    // offset 60, 25 checked and a total of 100, nextOffset is 85 and remaining 15. An offset
    // beyond the total gives null and 0.
    const next = offset + records.length;
    return {
      collection,
      checked: records.length,
      total,
      remaining: Math.max(total - next, 0),
      nextOffset: next < total ? next : null,
      verifiedCount: records.filter(({ verified }) => verified).length,
      records,
    };
  },
});

/** Undefined once the call is stopped: a fetch that was cut off says nothing about its link. */
async function verifyRecord(
  collection: string,
  { id, key, fields }: StagedRecord,
  { task, signal, isGivenAddress = () => true }: ToolExecutionContext,
): Promise<Line | undefined> {
  // A call that has been stopped opens no further link.
  if (signal?.aborted) return undefined;
  const url = textOf(fields.url) ?? null;
  // A link that no source gave is the agent's invention, and could tell its website what the agent has read.
  const { linkStatus, page, titleMatch }: Visit =
    url && isGivenAddress(url) ? await visit(url, fields, signal) : { linkStatus: 'missing' };
  // Asked again because visit reports an aborted fetch as 'timeout', which would otherwise be
  // stored as a broken link.
  if (signal?.aborted) return undefined;
  // There is a page only when the link status is 'ok', so a failed visit files no evidence.
  const evidenceId = page && runWorkbench.writeEvidence({ task, sourceTool: 'verify_records', ...page });

  const dueDateStatus = classifyDueDate(fields.responseDeadline, Date.now());
  // The comparison with false is deliberate in its effect: an undefined titleMatch, as for a PDF,
  // does not count against the record. A missing or unreadable deadline passes too, but only as
  // 'presumed'.
  const verified = linkStatus === 'ok' && dueDateStatus !== 'past' && titleMatch !== false;
  const ifVerified = dueDateStatus === 'future' ? 'confirmed' : 'presumed';
  const verdict = {
    linkStatus,
    dueDateStatus,
    verified,
    verificationLevel: verified ? ifVerified : 'unconfirmed',
  } as const;
  // Merged, so that what was staged during the fetch stays. An undefined `titleMatch` removes an earlier one.
  const written = {
    ...verdict,
    titleMatch,
    verificationEvidenceIds: evidenceId ? [evidenceId] : [],
    verifiedAt: new Date().toISOString(),
  };
  runStaging.stageRecord(task, collection, key, written, { merge: true });
  return { id, url, ...verdict, ...(titleMatch !== undefined && { titleMatch }) };
}

/**
 * What a visit found out. `page` is set exactly when linkStatus is 'ok', and `titleMatch` only if
 * the page text was read and gave enough to judge by.
 */
interface Visit {
  linkStatus: Line['linkStatus'];
  page?: { url: string; content: string; title?: string | undefined };
  titleMatch?: boolean | undefined;
}

async function visit(url: string, fields: RecordFields, signal: AbortSignal | undefined): Promise<Visit> {
  // A failed fetch of whatever kind, not just a slow one, becomes undefined here and is reported
  // as 'timeout'.
  const response = await fetchWithTimeout(url, { signal }).catch(() => undefined);
  if (!response) return { linkStatus: 'timeout' };
  const type = mediaType(response);
  // A body that will not be read is discarded before any return, as an unread one can hold its
  // connection open.
  if (!response.ok || type === 'application/pdf') await discardBody(response);
  if (!response.ok) return { linkStatus: response.status >= 500 ? 'http_5xx' : 'http_4xx' };
  const withoutVerdict = (content: string): Visit => ({ linkStatus: 'ok', page: { url, content } });
  // A PDF is not read. A marker with its address serves as the evidence text, and the title is
  // left unjudged.
  if (type === 'application/pdf') return withoutVerdict(`[PDF] ${url}`);
  try {
    if (type === 'application/json') return withoutVerdict(await readText(response));
    const extracted = await extractFromResponse(response, { signal });
    const content = extracted.markdownClean || url;
    // The reader's word for a page without a title.
    const title = extracted.title === 'Untitled' ? undefined : extracted.title;
    const titleMatch = corroborates(content, fields, title ?? '', url);
    return { linkStatus: 'ok', page: { url, content, title }, titleMatch };
  } catch {
    // The server did answer with success, so a page that cannot be read still counts as a working
    // link, with its address as the content. An abort while reading also lands here, and
    // verifyRecord then drops the result.
    return withoutVerdict(url);
  }
}

/**
 * The blank test comes first, so " " is 'missing' while "Round 2" is 'unparseable'. 'future' means
 * no more than that the deadline is not confirmed as past.
 */
function classifyDueDate(value: unknown, now: number): Line['dueDateStatus'] {
  if (value === undefined || value === null || (typeof value === 'string' && !value.trim())) return 'missing';
  if (parseRecordDate(value) === undefined) return 'unparseable';
  return isConfirmedPastDeadline(value, now) ? 'past' : 'future';
}

/**
 * The text must already be lower-cased, because a capital would act as a separator. "rfp-24 of
 * 2025" gives "rfp" and "2025"; the shorter pieces are dropped.
 */
const tokensOf = (lowerCased: string): string[] =>
  lowerCased.split(/[^a-z\d]+/).filter(({ length }) => length >= MIN_TOKEN_CHARS);

/** Whether the page is about the record; undefined when there is too little to judge by. */
function corroborates(
  content: string,
  fields: RecordFields,
  pageTitle: string,
  url: string,
): boolean | undefined {
  // Needles under four characters are dropped, since something like "12" would turn up on nearly
  // any page.
  const needles = [fields.title, fields.solicitationNumber]
    .map((needle) => trimmedText(needle).toLowerCase())
    .filter(({ length }) => length >= MIN_NEEDLE_CHARS);
  if (needles.length === 0) return undefined;
  // Punctuation in the address becomes spaces, so a path such as /harbour-dredging can match the
  // title "Harbour dredging".
  const haystack = [pageTitle, content, url.replace(/[^a-z\d]+/gi, ' ')].join('\n').toLowerCase();
  if (needles.some((needle) => haystack.includes(needle))) return true;
  const onPage = new Set(tokensOf(haystack));
  const overlaps = (tokens: string[]) =>
    tokens.length > 0 &&
    tokens.filter((token) => onPage.has(token)).length / tokens.length >= TOKEN_OVERLAP_THRESHOLD;
  // Each needle is measured by itself, so words from the title and the solicitation number do not
  // add up to one match.
  if (needles.map(tokensOf).some(overlaps)) return true;
  // Little text and no title, as on a bare sign-in notice, yields no judgement. Otherwise the
  // answer is false, which makes the record unconfirmed.
  return content.trim().length < MIN_READABLE_CHARS && !pageTitle.trim() ? undefined : false;
}
