/** Reads a candidate's notice where it stands, so that a judgment can cite more than a listing. */
import { z } from 'zod';
import type { RfpRunContext } from '#main/contracts/rfpCandidates.ts';
import { defineTool, optionalText, requiredText, runWorkbench } from '#main/tools/index.ts';
import { extractFromResponse, fetchWithTimeout, mediaType } from '#main/web/index.ts';
import {
  officialNoticeUrl,
  publicRfpLink,
  RFP_VERIFICATION_MS,
  RFP_VERIFY_TOOL,
  type RfpRetrievalAttempt,
} from '#shared/rfp/index.ts';
import { bodyText } from '../../sources/readPilotSourceDocument.ts';
import { isPdf, MAX_NOTICE_BYTES, readRfpNotice } from '../../sources/readRfpNotice.ts';
import { attachEvidence, resolveRfpCandidate } from '../identity/candidates.ts';
import type { CandidateRow } from '../identity/identityContext.ts';
import { rfpAssessmentContext, rfpAssessmentInputs, sightingsOf } from './assessmentRows.ts';

/**
 * Counts distinct addresses for one candidate, including those that were just read and need no
 * fetch.
 */
const MAX_PAGES = 3;
const TIMEOUT_MS = 20_000;
const MAX_NOTICE_CHARS = 60_000;
/** Less is a sign-in page, or the frame of a page that a script fills. */
const MIN_NOTICE_CHARS = 200;

/**
 * Reads one page and files its text as evidence of the candidate. A failure comes back as a failed
 * attempt instead of an exception, so that other pages go on; only the cancelling of the run
 * itself is thrown.
 */
async function fetchNotice(
  ctx: RfpRunContext,
  candidate: CandidateRow,
  url: string,
): Promise<RfpRetrievalAttempt> {
  const { workspaceId, task } = ctx;
  // Whichever comes first ends the work, the time limit or the run's own signal, and it covers
  // reading the body as well as the request.
  const signal = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(ctx.signal ? [ctx.signal] : [])]);
  try {
    const response = await fetchWithTimeout(url, { signal, maxBytes: MAX_NOTICE_BYTES });
    // An error response goes to extractFromResponse whatever its media type, since only a
    // successful one is taken for a file.
    const isFile = response.ok && !mediaType(response).includes('html');
    const { title, markdownClean } = isFile
      ? {
          title: undefined,
          markdownClean: await (isPdf(response) ? readRfpNotice : bodyText)(response, signal),
        }
      : await extractFromResponse(response, { signal });
    if (markdownClean.trim().length < MIN_NOTICE_CHARS) throw new Error('The page holds no readable notice.');
    const evidenceId = runWorkbench.writeEvidence({
      task: { ...task, workspaceId },
      sourceTool: RFP_VERIFY_TOOL,
      // Where the redirects ended: an official address that leads elsewhere proves nothing.
      url: response.url,
      title,
      content: markdownClean.slice(0, MAX_NOTICE_CHARS).toWellFormed(),
    });
    // Without this link the page would be stored but not tied to the candidate whose notice it is.
    if (evidenceId) attachEvidence(candidate.id, evidenceId);
    return { url, status: 'fetched' };
  } catch (error) {
    // A cancelled run must stop here, or its abort would be recorded as a failure of the page. The
    // time limit alone does not set ctx.signal, so a slow page is reported as failed.
    ctx.signal?.throwIfAborted();
    return { url, status: 'failed', error: error instanceof Error ? error.message : String(error) };
  }
}

/** The pages that its sightings name, no aggregator's among them, unless they were just read. */
export async function retrieveNotices(
  ctx: RfpRunContext,
  candidate: CandidateRow,
): Promise<RfpRetrievalAttempt[]> {
  const { evidence, now } = rfpAssessmentInputs(ctx.workspaceId, ctx.task.runId, candidate.canonicalKey);
  const records = [candidate.fieldsJson, ...sightingsOf(candidate)];
  // The order matters because of the cut to MAX_PAGES: the links of the records come before the
  // pages on which they were discovered.
  const named = [
    ...records.flatMap(({ sourceUrl, url }) => [sourceUrl, url]),
    // The issuer's page on which a portal's link was found proves that link.
    ...records.map(({ discoveryUrl }) => officialNoticeUrl(discoveryUrl)),
  ];
  // Uses the same span after which the verdict adds verification_expired, so a page too old to
  // count is fetched again.
  const isRead = (url: string) =>
    evidence.some(
      (page) =>
        page.sourceTool === RFP_VERIFY_TOOL &&
        page.url === url &&
        now - Date.parse(page.fetchedAt) < RFP_VERIFICATION_MS,
    );
  // Duplicates go before the cut, so one link repeated in five sightings takes one of the three
  // places. An address that publicRfpLink gives no url for is dropped.
  const urls = [...new Set(named.flatMap((url) => publicRfpLink({ url }).url ?? []))].slice(0, MAX_PAGES);
  // fetchNotice turns page failures into results, so one bad page does not lose the others.
  return Promise.all(
    urls.map(async (url): Promise<RfpRetrievalAttempt> =>
      isRead(url) ? { url, status: 'fetched' } : fetchNotice(ctx, candidate, url),
    ),
  );
}

export const rfpVerify = defineTool({
  name: RFP_VERIFY_TOOL,
  description:
    "Only in an RFP scan: read a candidate's notice and file it as evidence for its assessment. Pass url for a government page that links to the candidate's portal page, which proves that link. Call verify_records afterwards.",
  input: z.object({
    key: requiredText.describe("The candidate's canonicalKey"),
    url: optionalText.describe("An official page (default: the candidate's own links)"),
  }),
  sideEffects: 'external_read',
  permissionCategory: 'send_external',
  reliability: 'idempotent_read',
  parallelSafe: true,
  userOnlyInputs: [],
  // Without a url it reads the candidate's own links and skips those just read. A given url must
  // pass officialNoticeUrl, and is then fetched even if it was read a moment ago.
  async run({ key, url }, ctx) {
    const { workspaceId, task } = ctx;
    const candidate =
      rfpAssessmentContext(workspaceId, task.runId) && resolveRfpCandidate(workspaceId, task.runId, key);
    if (!candidate) return { error: 'This run belongs to no RFP scan. Read the page with fetch_web.' };
    if (!url) return { attempts: await retrieveNotices(ctx, candidate) };
    const official = officialNoticeUrl(url);
    if (!official) return { error: 'url must be the https page of one notice on a government site.' };
    return { attempts: [await fetchNotice(ctx, candidate, official)] };
  },
});
