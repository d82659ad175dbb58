/** The text of a listing's solicitation documents, as HigherGov has extracted it. */
import { z } from 'zod';
import {
  ensureManagedHigherGovConfigWarm,
  getWorkspaceLevelSourceCredential,
  resolveManagedSource,
} from '#main/connections/index.ts';
import { credentialVault } from '#main/contracts/credentials.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';

const log = createLogger('highergov-documents');

const SITE = 'https://www.highergov.com';
const SOURCE = 'highergov.api';
const DOCUMENT_PATH = '/api-external/document';
const DOCUMENT_TEXT_CHARS = 120_000;
/**
 * An answer holds for half an hour, a failure for only half a minute, so that a passing fault does
 * not hide the documents for long.
 */
const OK_CACHE_MS = 30 * 60_000;
const FAILURE_CACHE_MS = 30_000;

type Lookup =
  | { status: 'ok'; documents: { fileName: string; text: string; truncated: boolean }[] }
  | { status: 'unavailable'; reason: string };

/**
 * A field that is missing, or a name that is empty, gets a stand-by value, so one poor row does
 * not cost the others. An answer whose list is no list still fails the parse.
 */
const [name, words] = [z.string().min(1).catch('document'), z.string().catch('')];
const OwnAnswerSchema = z.object({
  results: z.array(z.object({ file_name: name, text_extract: words })).nullish(),
});
const ManagedAnswerSchema = z.object({
  documents: z
    .array(z.object({ fileName: name, text: words, truncated: z.boolean().catch(false) }))
    .nullish(),
});

/**
 * These statuses have a settled meaning, which goes before whatever the body of the answer says.
 */
const MANAGED_REFUSALS: Readonly<Record<number, string>> = {
  403: "Tavrin's shared HigherGov access is off",
  404: "Tavrin's shared HigherGov access can't read documents yet",
  429: "today's shared HigherGov document allowance is used up",
};

const unavailable = (reason: string): Lookup => ({ status: 'unavailable', reason });

/**
 * A text of 120,001 characters loses its last one and is marked as truncated; one of exactly
 * 120,000 is whole. `wasCut` carries over a cut that the shared service has made already, which
 * the length here could not show.
 */
const documentOf = (fileName: string, text: string, wasCut = false) => ({
  fileName,
  text: text.slice(0, DOCUMENT_TEXT_CHARS),
  truncated: wasCut || text.length > DOCUMENT_TEXT_CHARS,
});

/**
 * The dot put before the host lets `highergov.com` and its subdomains pass by one test, while
 * `nothighergov.com` fails it. Null comes back for an address that is absent or malformed, lies
 * elsewhere, or has a blank `related_key`.
 */
export function higherGovDocumentKey(address: string | null | undefined): string | null {
  const url = URL.parse(address ?? '');
  if (!url || !`.${url.hostname}`.endsWith('.highergov.com') || !url.pathname.startsWith(DOCUMENT_PATH))
    return null;
  return url.searchParams.get('related_key')?.trim() || null;
}

async function withOwnKey(apiKey: string, relatedKey: string): Promise<Lookup> {
  // The owner's key travels in the address itself, so neither this address nor an error that
  // quotes it may reach the log.
  const query = new URLSearchParams({ api_key: apiKey, related_key: relatedKey, page_size: '20' });
  const response = await fetch(
    `${process.env.HIGHERGOV_API_URL ?? SITE}${DOCUMENT_PATH}/?${query.toString()}`,
    {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(25_000),
    },
  );
  if (response.ok) {
    const results = OwnAnswerSchema.parse(await response.json()).results ?? [];
    return { status: 'ok', documents: results.map((row) => documentOf(row.file_name, row.text_extract)) };
  }
  // The body of a refusal is not read; cancelling it lets the connection go.
  await response.body?.cancel();
  const { status } = response;
  if (status === 401 || status === 403)
    return unavailable('your HigherGov key does not allow document access');
  return unavailable(
    status === 429 ? "HigherGov's rate limit was reached" : `HigherGov returned an error (HTTP ${status})`,
  );
}

async function withManagedAccess(relatedKey: string): Promise<Lookup> {
  // The configuration has to be loaded before the next line, which looks the source up without
  // waiting.
  await ensureManagedHigherGovConfigWarm();
  const managed = resolveManagedSource(RFP_APIS_MCP_ID, SOURCE);
  if (!managed) return unavailable("Tavrin's shared HigherGov access isn't available on this account");
  // A freshly renewed token is preferred; the one from the configuration serves when the vault has
  // none.
  const token = (await credentialVault.ensureFreshAccessToken()) ?? managed.token;
  const response = await fetch(`${managed.endpoint}/documents`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ relatedKey }),
    signal: AbortSignal.timeout(30_000),
  });
  if (response.ok) {
    const documents = ManagedAnswerSchema.parse(await response.json()).documents ?? [];
    return {
      status: 'ok',
      documents: documents.map((row) => documentOf(row.fileName, row.text, row.truncated)),
    };
  }
  // An error page need not be JSON. It then counts as null, and the status alone decides the
  // reason.
  const body: unknown = await response.json().catch(() => null);
  const isRefused = isRecord(body) && body.code === 'highergov_documents_unavailable';
  // The table is asked first, then the code in the body, then the bare status. A 403 with the code
  // still says that shared access is off; a 502 with it says that HigherGov refused; a 502 without
  // it names the number.
  return unavailable(
    MANAGED_REFUSALS[response.status] ??
      (isRefused
        ? "HigherGov didn't allow document access"
        : `HigherGov couldn't be read (HTTP ${response.status})`),
  );
}

async function lookUp(workspaceId: string, relatedKey: string): Promise<Lookup> {
  try {
    // The workspace's own key goes first. When it is refused, the shared access is not tried in
    // its stead.
    const apiKey = getWorkspaceLevelSourceCredential(workspaceId, RFP_APIS_MCP_ID, SOURCE, 'apiKey');
    // The `await` keeps a rejection inside this `try`; without it the caller would get the error
    // in place of a `Lookup`.
    return await (apiKey ? withOwnKey(apiKey, relatedKey) : withManagedAccess(relatedKey));
  } catch (error) {
    // Only its name: the message may hold the address, and that holds the key.
    const kind = error instanceof Error ? error.name : 'unknown';
    log.warn({ kind }, 'HigherGov document lookup failed');
    // `AbortSignal.timeout` fails with a `TimeoutError`, which the pattern finds in the name.
    // Every other error, an answer of the wrong shape included, gets the second wording.
    return unavailable(
      /timeout|abort/i.test(kind) ? 'HigherGov took too long to answer' : "HigherGov couldn't be reached",
    );
  }
}

/**
 * Held in the memory of this process, so a restart empties it. `until` is a time in milliseconds.
 */
const cache = new Map<string, { lookup: Lookup; until: number }>();

/** A failure is an answer, whose reason fits into a sentence for the owner. */
export async function fetchHigherGovDocuments(workspaceId: string, relatedKey: string): Promise<Lookup> {
  // Clearing the expired entries first keeps the map from growing, and means that whatever is
  // found below still holds.
  for (const [old, { until }] of cache) if (until <= Date.now()) cache.delete(old);
  // As a JSON array the two ids cannot run together: "a" with "bc" and "ab" with "c" give
  // different keys.
  const key = JSON.stringify([workspaceId, relatedKey]);
  const cached = cache.get(key);
  if (cached) return cached.lookup;
  const lookup = await lookUp(workspaceId, relatedKey);
  cache.set(key, { lookup, until: Date.now() + (lookup.status === 'ok' ? OK_CACHE_MS : FAILURE_CACHE_MS) });
  return lookup;
}
