/** An opportunity's checklist: from the prose of its record, and from the pages that it links to. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { getDb, rfpRequirements as requirements, timestamp } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { discardBody, fetchWithTimeout } from '#main/web/index.ts';
import { generateId } from '#shared/ids.ts';
import { oneLine } from '#shared/oneLine.ts';
import { requireOpportunity, type OpportunityRow } from '../opportunities/opportunityRows.ts';
import { isPdf, MAX_NOTICE_BYTES, readRfpNotice } from './readRfpNotice.ts';
import { storedNotice } from './storedNotice.ts';

const log = createLogger('rfp-requirements');

const MINE_MAX_ROWS = 40;
const MINE_TIMEOUT_MS = 15_000;
/** A listing may name any number. The opportunity's own pages are tried in any case. */
const MAX_ATTACHMENTS = 5;
const MIN_SENTENCE_CHARS = 25;
const MAX_SENTENCE_CHARS = 300;
const CHARS_PER_TURN = 50_000;

const BULLET = /^(?:[-*•]|\d+[.)])\s+/;
const SENTENCE_END = /(?<=[.;]) /;
/** A mere line break ends nothing, in a page's source or in a PDF. */
const BLOCK_END = '\u2029';
const SENTENCE = /[^\u2029]+?(?:(?<=[.;])(?=\s)|(?=\u2029)|$)/g;
const MANDATORY = /\b(?:shall|must|mandatory|(?<!not (?:be )?)required)\b/i;
const WISHED = /\b(?:should|is expected to|preferred|at least|a minimum of)\b/i;
/** A site says "must" of its own matters too. */
const OF_THE_SITE = /\b(?:javascript|cookies|your browser|password|logged in|required fields?)\b/i;

export function splitRequirementsText(prose: string): string[] {
  const lines = prose.split(/\r\n?|\n/).map(oneLine);
  const bullets = lines.filter((line) => BULLET.test(line));
  if (bullets.length >= 2) return bullets.map((line) => line.replace(BULLET, ''));
  return oneLine(prose)
    .split(SENTENCE_END)
    .filter(({ length }) => length >= MIN_SENTENCE_CHARS);
}

async function requirementSentences(prose: string): Promise<string[]> {
  const kept = new Map<string, string>();
  let turnEnd = 0;
  for (const { 0: sentence, index } of prose.matchAll(SENTENCE)) {
    if (index >= turnEnd) turnEnd = await nextTurn(index + CHARS_PER_TURN);
    const text = oneLine(sentence);
    if (text.length < MIN_SENTENCE_CHARS || text.length > MAX_SENTENCE_CHARS) continue;
    if (!(MANDATORY.test(text) || WISHED.test(text)) || OF_THE_SITE.test(text)) continue;
    if (!kept.has(text.toLowerCase())) kept.set(text.toLowerCase(), text);
    if (kept.size === MINE_MAX_ROWS) break;
  }
  return [...kept.values()];
}

/** No pattern here reads a stretch of the page twice, whatever a stranger has left unclosed. */
export async function extractRequirementSentences(html: string): Promise<string[]> {
  const shown = await nextTurn(html.replace(/<(script|style)\b.*?(?:<\/\1>|$)/gis, ' '));
  const blocks = await nextTurn(
    shown.replace(/<\/(?:li|p|h[1-6]|tr|div|td)\s*>|<(?:br|li)\b[^<>]*>/gi, BLOCK_END),
  );
  return requirementSentences(blocks.replace(/<[^<>]*>|&#?\w+;/g, ' '));
}

/** What a text demands of a bidder, by its own words. */
export const demandsOf = async (text: string): Promise<{ text: string; mandatory: boolean }[]> =>
  (await requirementSentences(text)).map((sentence) => ({
    text: sentence,
    mandatory: MANDATORY.test(sentence),
  }));

function solicitationFetchUrls({ url, payload }: OpportunityRow): string[] {
  const { attachmentUrls, sourceUrl, source_url, discoveryUrl } = payload ?? {};
  const attachments: unknown[] = Array.isArray(attachmentUrls)
    ? attachmentUrls.slice(0, MAX_ATTACHMENTS)
    : [];
  const addresses = [...attachments, sourceUrl, source_url, url, discoveryUrl].flatMap((named) => {
    const address = typeof named === 'string' ? URL.parse(named) : null;
    return address && /^https?:$/.test(address.protocol) ? address.href : [];
  });
  return [...new Set(addresses)];
}

const rowsOf = (opportunityId: string) =>
  getDb()
    .select({ orderIdx: requirements.orderIdx, source: requirements.source })
    .from(requirements)
    .where(eq(requirements.opportunityId, opportunityId))
    .all();

/** A sentence that the opportunity has already, by whichever way it came, is passed over. */
function addRequirements(
  opportunityId: string,
  texts: readonly string[],
  source: 'payload' | 'solicitation',
) {
  return getDb().transaction((db) => {
    // Its workspace may have been deleted while a page was read.
    const { workspaceId } = requireOpportunity(opportunityId);
    const before = rowsOf(opportunityId);
    const next = Math.max(-1, ...before.map(({ orderIdx }) => orderIdx)) + 1;
    const shared = { workspaceId, opportunityId, source, createdAt: timestamp(), updatedAt: timestamp() };
    let added = 0;
    for (const [position, text] of texts.entries()) {
      const orderIdx = source === 'payload' ? position : next + added;
      const keyHash = hashJson(text.toLowerCase().replace(/[.;]$/, ''));
      added += db
        .insert(requirements)
        .values({ ...shared, id: generateId(), keyHash, text, mandatory: MANDATORY.test(text), orderIdx })
        .onConflictDoNothing()
        .run().changes;
    }
    return { added, total: before.length + added };
  });
}

export function syncRequirementsFromPayload(opportunityId: string): { added: number; total: number } {
  const prose = requireOpportunity(opportunityId).payload?.requirements;
  return addRequirements(
    opportunityId,
    typeof prose === 'string' ? splitRequirementsText(prose) : [],
    'payload',
  );
}

/** Undefined when the address could not be read. */
async function sentencesAt(url: string): Promise<string[] | undefined> {
  const signal = AbortSignal.timeout(MINE_TIMEOUT_MS);
  // The rest of an address may hold a key.
  const { host } = new URL(url);
  try {
    const response = await fetchWithTimeout(url, { signal, maxBytes: MAX_NOTICE_BYTES });
    if (!response.ok) {
      await discardBody(response);
      log.warn({ host, status: response.status }, 'solicitation fetch returned an error status');
      return undefined;
    }
    const text = await readRfpNotice(response, signal);
    return await (isPdf(response) ? requirementSentences(text) : extractRequirementSentences(text));
  } catch (error) {
    log.warn({ host, reason: String(error) }, 'solicitation fetch failed');
    return undefined;
  }
}

interface Mining {
  fetched: boolean;
  added: number;
  total: number;
  reason?: 'no_url' | 'fetch_failed' | 'no_requirements_found';
}

/** The first page that states any requirement ends the search. */
export async function mineRequirementsFromSolicitation(opportunityId: string): Promise<Mining> {
  const opportunity = requireOpportunity(opportunityId);
  const urls = solicitationFetchUrls(opportunity);
  let fetched = false;
  for (const url of urls) {
    const sentences = await sentencesAt(url);
    if (sentences) fetched = true;
    if (!sentences?.length) continue;
    const counts = addRequirements(opportunityId, sentences, 'solicitation');
    log.info({ opportunityId, ...counts }, 'mined requirements from solicitation');
    return { fetched, ...counts };
  }
  // The searches may have read what is closed now.
  const { workspaceId, dedupKey } = opportunity;
  const stored = await requirementSentences(storedNotice(workspaceId, dedupKey));
  if (stored.length > 0) return { fetched, ...addRequirements(opportunityId, stored, 'solicitation') };
  const reason = fetched ? 'no_requirements_found' : urls.length > 0 ? 'fetch_failed' : 'no_url';
  return { fetched, added: 0, total: rowsOf(opportunityId).length, reason };
}

/** Fetches nothing once a mining has succeeded. */
export async function autoMineRequirementsFromSolicitation(
  opportunityId: string,
): Promise<Mining & { skipped: boolean }> {
  const known = rowsOf(opportunityId);
  return known.some(({ source }) => source === 'solicitation')
    ? { skipped: true, fetched: false, added: 0, total: known.length }
    : { skipped: false, ...(await mineRequirementsFromSolicitation(opportunityId)) };
}

/** So that the checklist stands when the owner asks for a draft. */
export const mineRequirementsInBackground = (opportunityId: string): void =>
  void autoMineRequirementsFromSolicitation(opportunityId).catch((err: unknown) =>
    log.warn({ err, opportunityId }, 'The requirements of an opportunity could not be mined'),
  );
