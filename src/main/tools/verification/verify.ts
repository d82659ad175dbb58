import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isMadeUpRecord } from '../evidence/isMadeUpRecord.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { findUrls } from '../evidence/urlsInText.ts';
import { runStaging } from '../records/runStaging.ts';
import { criticCall } from './criticCall.ts';
import type { VerificationIssue, VerificationResult, VerificationWarning } from './findings.ts';
import { sourcesOfAuthor } from './sourcesOfAuthor.ts';
import { extractUrls, partitionTraceUrls, textsOfResults } from './urlsOfContent.ts';
import { countJsonArrayItems, countMarkdownTableRows, validateFormat } from './validateFormat.ts';

const log = createLogger('output-verification');

const RECENCY =
  /\b(recently|latest|currently|newly|as of now|this (week|month|quarter|year)|just (announced|released|launched|published))\b/i;
const DATE =
  /\b((19|20)\d{2}|\d{1,2}[./]\d{1,2}\b|(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.? \d|\d{1,2}\.? (jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec))/i;
const MAX_EXCERPT_CHARS = 200;

export interface VerificationRequest {
  workspaceId: string;
  content: string;
  /** A type of document, or "context_file". */
  artifactType: string;
  /** The form that the playbook declares for the text. */
  format?: string | undefined;
  citations?: readonly { index: number }[] | undefined;
  /** Where the task's evidence stands. Without one nothing is verified. */
  scopeId: string | null;
  incognito?: boolean | undefined;
  /** The text comes from work on the private route. */
  isPrivate?: boolean | undefined;
  trace: readonly AgentEvent[];
  /** What the owner asked for, in his words. */
  wish?: string | undefined;
  /** All that its author has read, the newest first. */
  textsRead?: (() => string[]) | undefined;
  /** Whether a web address was given to the author, such as by the owner, or found by him. */
  isGivenAddress?: ((url: string) => boolean) | undefined;
  /** 1 for the first try. */
  attempt: number;
  /** What the text replaces: its addresses are not new. */
  originalContent?: string | undefined;
}

type Evidence = ReturnType<typeof runWorkbench.listEvidenceContent>;

/** Compares a text with what its author gathered. */
export async function verify(request: VerificationRequest): Promise<VerificationResult> {
  const { scopeId, content, format, incognito = false } = request;
  if (!scopeId) return { ok: true, issues: [], warnings: [] };

  const evidence = runWorkbench.listEvidenceContent(scopeId, incognito);
  const urls = checkUrls(request, new Set(runWorkbench.listEvidenceUrls(scopeId, incognito)), evidence);
  const issues = [
    ...(format ? validateFormat(content, format) : []),
    ...urls.issues,
    ...checkCitations(request),
  ];
  const warnings = [...adviseOnRows(request, scopeId), ...urls.warnings];
  if (request.attempt === 1 && issues.length === 0 && evidence.length > 0) {
    warnings.push(...(await askCritic(request, evidence)));
  }
  const excerpt = detectUndatedRecencyClaim(content);
  if (excerpt) warnings.push({ kind: 'undated_claim', excerpt });
  return { ok: issues.length === 0, issues, warnings };
}

/** The first sentence that says something is new and not as of when. */
function detectUndatedRecencyClaim(content: string): string | null {
  const sentences = content.split(/(?<=[.!?])\s+|\n+/);
  const claim = sentences.find((sentence) => RECENCY.test(sentence) && !DATE.test(sentence));
  return claim?.trim().slice(0, MAX_EXCERPT_CHARS) ?? null;
}

function checkUrls(request: VerificationRequest, allowed: Set<string>, evidence: Evidence) {
  const { content, artifactType, originalContent = '', trace } = request;
  const issues: VerificationIssue[] = [];
  const warnings: VerificationWarning[] = [];
  const declared = extractUrls(content, artifactType);
  if (declared.size === 0) return { issues, warnings };

  const { evidenceToolUrls, otherToolUrls } = partitionTraceUrls(trace);
  // What a fetched page quotes has a source too.
  const known = [evidenceToolUrls, extractUrls(originalContent, artifactType)].concat(
    evidence.map((page) => findUrls(page.content)),
  );
  const read = [...allowed, ...evidence.map((page) => page.content), ...textsOfResults(trace)];
  for (const url of declared) {
    if (allowed.has(url) || known.some((found) => found.has(url))) continue;
    if (otherToolUrls.has(url)) warnings.push({ kind: 'url_from_unverified_tool', url });
    else if (request.isGivenAddress?.(url)) continue;
    else if (isMadeUpRecord(url, read)) issues.push({ kind: 'fabricated_url', url });
    else warnings.push({ kind: 'fabricated_url', url, downgraded: true });
  }
  return { issues, warnings };
}

function checkCitations({ content, citations = [] }: VerificationRequest): VerificationIssue[] {
  const known = new Set(citations.map(({ index }) => index));
  return Array.from(content.matchAll(/\[cite:(\d+)\]/g), ([, index]) => Number(index))
    .filter((index) => !known.has(index))
    .map((index) => ({ kind: 'unresolved_citation', index }));
}

const LISTING_TYPES = new Set(['document', 'report', 'note']);

/** Where some records were checked and finalized, a list with more rows than these has rows that nobody checked. */
function adviseOnRows(
  { content, artifactType }: VerificationRequest,
  scopeId: string,
): VerificationWarning[] {
  if (!LISTING_TYPES.has(artifactType)) return [];
  const rows = countMarkdownTableRows(content) + countJsonArrayItems(content);
  if (rows === 0) return [];
  try {
    const finalized = runStaging.listFinalized(scopeId, '*').length;
    if (finalized === 0 || rows <= finalized) return [];
    return [{ kind: 'unstaged_rows', count: rows - finalized, collection: '*' }];
  } catch (err) {
    log.debug({ err }, 'Staged-records advisory check skipped');
    return [];
  }
}

async function askCritic(request: VerificationRequest, evidence: Evidence): Promise<VerificationWarning[]> {
  const { content, workspaceId, isPrivate } = request;
  try {
    const sources = sourcesOfAuthor(request, evidence);
    const { unsupported } = await criticCall(content, sources, workspaceId, isPrivate);
    return unsupported.map(({ excerpt, reason }) => ({ kind: 'unsupported_claim', excerpt, reason }));
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    return [{ kind: 'verifier_unavailable', reason }];
  }
}
