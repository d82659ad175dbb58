/** Reads what the owner gave about the company, in the background, and puts the facts in it before them. */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { discardBody, fetchWithTimeout, readText } from '#main/web/index.ts';
import { getKnowledgeDoc } from '../docs/docStore.ts';
import { projectKnowledgeContent } from '../docs/docText.ts';
import { getUserProfile, upsertUserProfile } from '../memory/userProfile.ts';
import {
  extractCompanyFactsCached,
  extractionWindows,
  MAX_EXTRACT_CHARS,
  MAX_WINDOWS_PER_SOURCE,
} from './extractFacts.ts';
import { landCandidates } from './landCandidates.ts';
import { type ResearchRun, writeResearchRun } from './setupState.ts';

const log = createLogger('company-research');

/**
 * Counts the ids as given, before duplicates and documents of other workspaces drop out.
 */
export const MAX_DOCS_PER_RUN = 12;
const MAX_RUN_COST_USD = 0.5;
/** About what the small models cost that extract. */
const EST_USD_PER_INPUT_TOKEN = 1 / 1_000_000;
/**
 * For example, 100,000 tokens in and 10,000 out come to 0.10 + 0.05 = 0.15.
 */
const EST_USD_PER_OUTPUT_TOKEN = 5 / 1_000_000;
/** From the first request, over every redirect, to the last byte. */
const WEBSITE_FETCH_TIMEOUT_MS = 15_000;
const MAX_WEBSITE_BYTES = 4 * 1024 * 1024;
/**
 * The most text that the windows of one source can hold, so keeping more of a page would be of no
 * use.
 */
const MAX_SOURCE_CHARS = MAX_EXTRACT_CHARS * MAX_WINDOWS_PER_SOURCE;
const MIN_WEBSITE_CHARS = 100;
const MIN_SENTENCE_CHARS = 10;

/**
 * The first two keys are the values of `skipped` that extraction returns, and `readSources` looks
 * them up by it. The texts are stored as the run's error, so they are worded for the owner.
 */
const FAILURES = {
  no_model: 'No AI model is available. Add a key in Settings, then start the research again.',
  over_budget: "This month's budget is spent. Raise it in Settings, then start the research again.",
  nothing_read:
    'The AI model could not read any of it. Check your connection and your key in Settings, then start the research again.',
};

export interface ResearchRequest {
  workspaceId: string;
  /** The owner's description of the company. It becomes the text of their profile, where that has none yet. */
  sentence?: string | undefined;
  websiteUrl?: string | undefined;
  docIds?: readonly string[] | undefined;
}

/**
 * Only a document has a `docId`. A run stopped by its cost can therefore name unread documents,
 * but not an unread website or sentence.
 */
interface Source {
  label: string;
  text: string;
  docId?: string;
}

type ResearchStart = { started: true } | { started: false; reason: 'already running' | 'nothing to read' };

/**
 * The workspaces with a run in this process. It is lost at a quit while the stored record still
 * says `running`, which is why such records are ended separately at the next start.
 */
const inFlight = new Set<string>();

/** Does not wait for the run: `getSetupState` tells how it goes. */
export async function startResearch(request: ResearchRequest): Promise<ResearchStart> {
  const { workspaceId } = request;
  if (inFlight.has(workspaceId)) return { started: false, reason: 'already running' };
  // Must come before the first await. Otherwise a second call could pass the check above while the
  // first is still fetching the website.
  inFlight.add(workspaceId);
  // Tells who frees the workspace: this function when it returns early or throws, `research` once
  // it has been launched.
  let isUnderWay = false;
  try {
    const sources = await gatherSources(request);
    if (sources.length === 0) return { started: false, reason: 'nothing to read' };
    const run: ResearchRun = {
      status: 'running',
      startedAt: timestamp(),
      sourcesTotal: sources.length,
      sourcesRead: 0,
      factsProposed: 0,
      estSpendUsd: 0,
      inputTokens: 0,
      outputTokens: 0,
    };
    // Stored before the function returns, so a caller that asks for the state right away already
    // sees the run.
    writeResearchRun(workspaceId, run);
    isUnderWay = true;
    // Not awaited on purpose. `research` catches its own errors, so no rejection is left
    // unhandled.
    void research(workspaceId, sources, run);
    return { started: true };
  } finally {
    if (!isUnderWay) inFlight.delete(workspaceId);
  }
}

async function gatherSources({ workspaceId, docIds = [], ...given }: ResearchRequest): Promise<Source[]> {
  const sources: Source[] = [];
  const sentence = given.sentence?.trim() ?? '';
  try {
    // Done before the length check, so even a sentence too short to extract from can fill an empty
    // profile. A profile that already has text is left alone.
    if (sentence && !getUserProfile(workspaceId)?.profileText?.trim())
      upsertUserProfile({ workspaceId, profileText: sentence });
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-research: profile persist failed (non-fatal)');
  }
  if (sentence.length >= MIN_SENTENCE_CHARS) sources.push({ label: 'Your description', text: sentence });

  const address = given.websiteUrl?.trim();
  const page = address && (await fetchWebsiteText(address));
  if (address && page) sources.push({ label: address, text: page });

  // The cut comes before the duplicates are removed, so twelve ids with one repeated give eleven
  // documents.
  for (const docId of new Set(docIds.slice(0, MAX_DOCS_PER_RUN))) {
    const doc = getKnowledgeDoc(docId);
    // An unknown id and a document of another workspace are both skipped without an error.
    if (doc?.workspaceId !== workspaceId) continue;
    const text = projectKnowledgeContent(doc);
    if (text.trim()) sources.push({ label: doc.title, text, docId });
  }
  return sources;
}

/** Null when there is nothing worth reading. Never fails. */
export async function fetchWebsiteText(address: string): Promise<string | null> {
  try {
    const response = await fetchWithTimeout(/^https?:\/\//i.test(address) ? address : `https://${address}`, {
      signal: AbortSignal.timeout(WEBSITE_FETCH_TIMEOUT_MS),
      maxBytes: MAX_WEBSITE_BYTES,
    });
    if (!response.ok) {
      // An unread body can hold its connection open, so it is disposed of before leaving.
      await discardBody(response);
      return null;
    }
    const html = await readText(response);
    const { htmlToText } = await import('#shared/email/htmlToText.ts');
    const text = htmlToText(html);
    // The length is measured after the markup is gone. A page with much script and hardly any
    // words counts as empty.
    return text.length < MIN_WEBSITE_CHARS ? null : text.slice(0, MAX_SOURCE_CHARS);
  } catch (err) {
    log.warn({ err }, 'company-research: website fetch failed (non-fatal)');
    return null;
  }
}

/** Never fails. */
async function research(workspaceId: string, sources: readonly Source[], run: ResearchRun): Promise<void> {
  try {
    const ending = await readSources(workspaceId, sources, run);
    // `ending` is spread after `run` so that its status replaces `running`. The counts come from
    // `run`, which `readSources` has updated in place.
    writeResearchRun(workspaceId, { ...run, ...ending, finishedAt: timestamp() });
    const { sourcesRead, factsProposed } = run;
    log.info(
      { workspaceId, sourcesRead, factsProposed, spend: run.estSpendUsd.toFixed(4), status: ending.status },
      'company-research: run finished',
    );
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-research: run failed');
    recordFailure(workspaceId, run, err);
  } finally {
    // Runs after the final record is written, or has failed to be, so that a new run cannot start
    // and then have its record overwritten by this one.
    inFlight.delete(workspaceId);
  }
}

/** The failure may be that of the database, at a quit. The next start then ends the record. */
function recordFailure(workspaceId: string, run: ResearchRun, cause: unknown): void {
  const error = cause instanceof Error ? cause.message : String(cause);
  try {
    writeResearchRun(workspaceId, { ...run, status: 'error', error, finishedAt: timestamp() });
  } catch (err) {
    log.warn({ err, workspaceId }, 'company-research: the failure could not be recorded');
  }
}

/** Counts into `run` as it goes. The cap is tested before a window, so the last one can pass it. */
async function readSources(
  workspaceId: string,
  sources: readonly Source[],
  run: ResearchRun,
): Promise<Pick<ResearchRun, 'status' | 'remainingDocIds' | 'error'>> {
  // Covers the whole run: one window read without an error is enough for `done`, even if it held
  // no facts.
  let hasRead = false;
  for (const { label, text } of sources) {
    for (const piece of extractionWindows(text)) {
      if (run.estSpendUsd >= MAX_RUN_COST_USD) {
        // `sourcesRead` grows only when a source is finished, so it is also the index of the
        // current one. A document stopped halfway is thus listed as remaining.
        const remainingDocIds = sources.slice(run.sourcesRead).flatMap(({ docId }) => docId ?? []);
        return { status: 'stopped_budget', remainingDocIds };
      }
      const { facts, error, skipped, inputTokens, outputTokens } = await extractCompanyFactsCached(
        workspaceId,
        piece,
      );
      // No model or no budget ends the whole run, unlike a failed call, which costs only its
      // window. Facts landed before this point stay proposed.
      if (skipped) return { status: 'error', error: FAILURES[skipped] };
      hasRead ||= !error;
      run.inputTokens += inputTokens;
      run.outputTokens += outputTokens;
      // A remembered window reports zero tokens, so repeating a run over the same texts moves it
      // no closer to the cap.
      run.estSpendUsd += inputTokens * EST_USD_PER_INPUT_TOKEN + outputTokens * EST_USD_PER_OUTPUT_TOKEN;
      if (error)
        log.warn({ workspaceId, label }, 'company-research: part of a source was not read (non-fatal)');
      else run.factsProposed += landCandidates(workspaceId, facts).landed;
    }
    // Counts a source as gone through, even if some or all of its windows failed.
    run.sourcesRead++;
    // Stored after each source, so the state shows progress and an interrupted run keeps its
    // counts.
    writeResearchRun(workspaceId, run);
  }
  return hasRead ? { status: 'done' } : { status: 'error', error: FAILURES.nothing_read };
}
