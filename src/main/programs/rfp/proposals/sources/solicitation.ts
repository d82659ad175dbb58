/** Finds the text that a proposal may cite: what was handed in, else the best that the listing leads to. */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, rfpOpportunities as opportunities, rfpScanCandidates as candidates } from '#main/db/index.ts';
import { WebError, type WebFailure } from '#main/web/index.ts';
import { fetchHigherGovDocuments, higherGovDocumentKey } from '../../sources/higherGovDocuments.ts';
import { readPilotSourceDocument } from '../../sources/readPilotSourceDocument.ts';
import type { SolicitationSource } from '../../sources/segments.ts';
import { newPassages, storedNotice } from '../../sources/storedNotice.ts';
import type { ProposalRequest } from '../request.ts';
import {
  documentsSource,
  listingSource,
  sourceFromInline,
  withOwnerNote,
  withStoredNotice,
} from './sourceKinds.ts';

const MIN_REPLY_CHARS = 400;
const MIN_LISTING_CHARS = 400;
const MIN_PAGE_CHARS = 200;
/**
 * Counts the request's own address too, so at most one other posting is tried when that address is
 * present.
 */
const MAX_POSTINGS = 2;
/** An owner who writes down the scope in their own words gives a figure sooner than a "shall". */
const REQUIREMENT_WORDS =
  /\b(?:shall|must|requires?|required|requirements?|scope of work|deliverables?|(?:they|buyer|town|city|county) (?:needs?|wants?))\b|^(?=.*\d).{40}/is;
const HANDED_ON = /^(?:Attachment|Link|Forwarded email):/m;

const PARTIAL_DOCUMENTS =
  'Only the start of the solicitation documents fit; check the rest of them before submitting.';
const LISTING_ONLY =
  "Drafted from the data provider's listing description, because the solicitation documents couldn't be read. Check every requirement, form and date against the solicitation before you use this draft.";

/**
 * A source may carry a limitation to tell the owner. Without a source, the problems and file names
 * say what was tried.
 */
type Found =
  | { source: SolicitationSource; limitation?: string }
  | { source: null; problems: string[]; documentNames: string[] };

/**
 * Tries the sources in falling order of trustworthiness for citing: text handed in, then what the
 * listing leads to, then a short answer that states demands.
 */
export async function solicitationSource(
  request: ProposalRequest,
  given: string,
  signal: AbortSignal,
): Promise<Found> {
  const answer = given.trim();
  // An answer of 400 characters, or one with a line that begins like "Attachment:", is taken as
  // the solicitation itself. Anything shorter is only a note, added to the source found.
  const isSourceText = answer.length >= MIN_REPLY_CHARS || HANDED_ON.test(answer);
  const inline = sourceFromInline(request, isSourceText ? answer : '');
  if (inline) return { source: isSourceText ? inline : withOwnerNote(inline, answer) };
  const provided = await providerSource(request, signal);
  if (provided.source) return { ...provided, source: withOwnerNote(provided.source, answer) };
  // Used only when nothing else was found. Without a demand word, the answer needs 40 characters
  // and a digit: "Paint 12 rooms" alone is too short.
  const told = REQUIREMENT_WORDS.test(answer) && sourceFromInline(request, answer);
  return told ? { source: told } : provided;
}

const distinctTexts = (values: unknown[]): string[] => [
  ...new Set(values.filter((value): value is string => typeof value === 'string' && value.trim() !== '')),
];

function rfpListing(workspaceId: string, opportunityId: string) {
  const db = getDb();
  const row = db
    .select()
    .from(opportunities)
    .where(and(eq(opportunities.id, opportunityId), eq(opportunities.workspaceId, workspaceId)))
    .get();
  if (!row) return null;
  const payload = row.payload ?? {};
  // The most recently updated candidate with the same key fills in what the opportunity lacks.
  // With no candidate, the fields are empty and the payload stands alone.
  const { fields = {} } =
    db
      .select({ fields: candidates.fieldsJson })
      .from(candidates)
      .where(and(eq(candidates.workspaceId, workspaceId), eq(candidates.canonicalKey, row.dedupKey)))
      .orderBy(desc(candidates.updatedAt))
      .get() ?? {};
  // The longest of the four texts wins, and with none of them the description is an empty string.
  const [description = ''] = distinctTexts([
    payload.description,
    payload.summary,
    fields.description,
    fields.summary,
  ]).toSorted((a, b) => b.length - a.length);
  // Either value may be a list or absent: flat evens out the lists, and distinctTexts drops what
  // is not text.
  const attachments = distinctTexts([payload.attachmentUrls, fields.attachmentUrls].flat());
  return {
    dedupKey: row.dedupKey,
    description,
    documentKeys: distinctTexts(attachments.map((url) => higherGovDocumentKey(url))),
    postingUrls: distinctTexts([
      payload.officialUrl,
      payload.sourceUrl,
      fields.sourceUrl,
      row.url,
      fields.url,
    ]).filter((url) => /^https?:\/\//i.test(url) && !higherGovDocumentKey(url)),
  };
}

async function providerSource(request: ProposalRequest, signal: AbortSignal): Promise<Found> {
  const { workspaceId, opportunityId, solicitation } = request;
  const {
    dedupKey = '',
    description = '',
    documentKeys = [],
    postingUrls = [],
  } = rfpListing(workspaceId, opportunityId) ?? {};
  const problems: string[] = [];
  const documentNames: string[] = [];
  for (const key of documentKeys) {
    // The fetch below is not given the signal, so a cancelled run is noticed here, before each
    // key.
    signal.throwIfAborted();
    const answer = await fetchHigherGovDocuments(workspaceId, key);
    if (answer.status !== 'ok') {
      problems.push(`HigherGov's documents weren't available (${answer.reason})`);
      continue;
    }
    const { documents } = answer;
    documentNames.push(...documents.map(({ fileName }) => fileName));
    const source = documentsSource(request, documents);
    // The first documents that give a source end the search, even if they were cut; the limitation
    // then tells the owner so.
    if (source) return { source, ...(!source.complete && { limitation: PARTIAL_DOCUMENTS }) };
    if (documents.length > 0)
      problems.push("HigherGov's documents had no text I could read (they may be scanned)");
  }
  // The order decides which pages are read, since only the first two distinct addresses are tried,
  // beginning with the request's own.
  for (const url of distinctTexts([solicitation.url, ...postingUrls]).slice(0, MAX_POSTINGS)) {
    try {
      const source = await readPilotSourceDocument(url, { signal });
      // A posting may be a mere summary of what the searches have brought.
      if (source.totalCharacters >= MIN_PAGE_CHARS)
        return { source: withStoredNotice(source, storedNotice(workspaceId, dedupKey, source.content)) };
      problems.push(postingProblem(url, 'almost no text'));
    } catch (error) {
      // A cancelled read also lands here. It must go on as a cancellation and not be noted as a
      // page that couldn't be reached.
      signal.throwIfAborted();
      problems.push(postingProblem(url, error));
    }
  }
  const stored = storedNotice(workspaceId, dedupKey);
  // A listing often ends in the middle of a sentence that the stored text has whole.
  const listing = stored ? `${stored}\n\n${newPassages(description, stored)}`.trim() : description;
  // A short notice that states its demands is whole; a short summary is not.
  const isEnough = listing.length >= MIN_LISTING_CHARS || REQUIREMENT_WORDS.test(stored);
  // The length counts stored text and description together, but demand words count only in the
  // stored text. A short description that says "must" is therefore not enough by itself.
  if (!isEnough) return { source: null, problems, documentNames };
  return { source: listingSource(request, listing), limitation: LISTING_ONLY };
}

/**
 * The first match wins. Strings are compared with the code of a WebError, patterns with the
 * failure written as text, so the plain "almost no text" from above finds its entry too.
 */
const POSTING_PROBLEMS: readonly [RegExp | WebFailure, string][] = [
  ['private_network', "isn't a public web page"],
  ['timed_out', 'took too long to answer'],
  ['too_large', 'is too large to read'],
  [/HTTP 40[13]/, 'needs a sign-in or blocks automated readers'],
  [/HTTP 4(?:04|10)/, "wasn't found"],
  [/Unsupported/, "is a kind of file I can't read"],
  [/no readable text|almost no text/, 'had almost no readable text'],
];

function postingProblem(url: string, failure: unknown): string {
  const host = URL.parse(url)?.hostname.replace(/^www\./, '') ?? url;
  const known = POSTING_PROBLEMS.find(([sign]) =>
    typeof sign === 'string'
      ? failure instanceof WebError && failure.code === sign
      : sign.test(String(failure)),
  );
  return `${host} ${known?.[1] ?? "couldn't be reached"}`;
}
