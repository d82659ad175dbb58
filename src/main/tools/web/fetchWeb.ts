/*
 * Requests one address, turns the answer into text, stores that text as evidence and hands back
 * its beginning. `run` checks the scheme and the wanted length, then leaves the request and the
 * choice between raw text and page extraction to `read`. Redaction sits between `read` and the
 * store, so the evidence and the snippet come from the same redacted text. Failures come back as
 * `{ error }`, whether `read` returns one or something throws on the way.
 */
import { z } from 'zod';
import { discardBody, extractFromResponse, fetchWithRetry, mediaType, readText } from '#main/web/index.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { count, requiredText } from '../support/parseInput.ts';

/**
 * Also printed in the description of `max_chars`, so the model is told the same default that `run`
 * applies.
 */
const SNIPPET_CHARS = 8000;
const MAX_SNIPPET_CHARS = 100_000;
/** Read as a page, these would lose their lines. */
const KEPT_AS_IT_IS = /[/+]json$|^text\/(?:plain|csv|markdown)$/;

/**
 * Spread first in each automatic repair, so that later keys win: `rate_limited` replaces the class
 * `api` with `rate_limit`.
 */
const retry = { failureClass: 'api', mode: 'auto', strategy: 'retry_with_backoff' } as const;

export const fetchWeb = defineTool({
  name: 'fetch_web',
  description:
    'Fetch a web page or API endpoint by URL. The full content is stored as evidence; a snippet is returned inline. Use read_evidence(evidenceId) to retrieve more.',
  input: z.object({
    url: requiredText.describe('The URL to fetch (must be http:// or https://)'),
    max_chars: count.describe(`Of the snippet (default ${SNIPPET_CHARS})`),
  }),
  outputSchema: z.object({
    evidenceId: z.string().optional(),
    url: z.string(),
    title: z.string().optional(),
    snippet: z.string().optional(),
    content: z.string().optional(),
    contentChars: z.number().optional(),
    truncated: z.boolean(),
  }),
  outputClass: 'raw',
  permissionCategory: 'send_external',
  sideEffects: 'external_read',
  reliability: 'idempotent_read',
  riskLevel: 'low',
  parallelSafe: true,
  producesExternalRecords: true,
  cacheableTtlSeconds: 300,
  failureModes: [
    { code: 'http_4xx', description: 'URL returned 4xx — wrong URL or auth required', retryable: false },
    { code: 'http_5xx', description: 'Upstream server error', retryable: true },
    { code: 'timeout', description: 'Request timed out', retryable: true },
    { code: 'rate_limited', description: '429 — backoff applied automatically once', retryable: true },
  ],
  repairStrategies: [
    { ...retry, failureMode: 'http_5xx', maxAttempts: 3, backoffMs: 1000 },
    { ...retry, failureMode: 'timeout', maxAttempts: 2, backoffMs: 2000 },
    { ...retry, failureMode: 'rate_limited', failureClass: 'rate_limit', maxAttempts: 3, backoffMs: 5000 },
    {
      failureMode: 'http_4xx',
      failureClass: 'data',
      mode: 'escalate',
      strategy: 'escalate_to_user',
      maxAttempts: 1,
      userPrompt: 'The URL returned a client error (404, 403, etc.). Edit the URL or skip this step.',
    },
  ],
  async run({ url, max_chars: wanted = SNIPPET_CHARS }, context) {
    if (!/^https?:\/\//.test(url)) return { error: 'Only http:// and https:// URLs are supported.' };
    // A wish for 250,000 characters yields 100,000. The limit concerns the snippet alone, as the
    // evidence gets the whole text.
    const size = Math.min(wanted, MAX_SNIPPET_CHARS);
    try {
      const { task, redact = String } = context;
      const shownUrl = redact(url);
      // The request needs the real address. That redaction changed it is the sign that it holds a
      // secret, and `read` is stricter with such an address.
      const page = await read(url, shownUrl !== url, context);
      if ('error' in page) return page;
      // Before it is stored or cut: a part of a secret is no longer recognised.
      const content = redact(page.content);
      const title = page.title && redact(page.title);
      // Gives no id when the task has no scope to store under, which decides the form of the
      // answer below.
      const evidenceId = runWorkbench.writeEvidence({
        task,
        sourceTool: 'fetch_web',
        url: shownUrl,
        title,
        content,
      });
      const snippet = content.slice(0, size);
      // Compares with the redacted text, the one that was cut: 8,000 characters at the default
      // size are not truncated, 8,001 are.
      const truncated = content.length > size;
      // With no evidence to go back to, the text is returned as `content` and without
      // `contentChars`, since the rest could not be read later.
      if (!evidenceId) return { content: snippet, url, title, truncated };
      return { evidenceId, url, title, snippet, contentChars: content.length, truncated };
    } catch (error) {
      // Catches what `read` throws, such as for a file that is no page, as well as a failure to
      // store.
      return { error: `Failed to fetch ${url}: ${error instanceof Error ? error.message : String(error)}` };
    }
  },
});

/**
 * Gives the text of an address, or an error for any status outside 200 to 299. Network and
 * extraction failures are thrown and left to `run`.
 */
async function read(
  url: string,
  holdsSecret: boolean,
  { task, signal }: ToolExecutionContext,
): Promise<{ content: string; title?: string } | { error: string }> {
  const response = await fetchWithRetry(url, { signal, stayOnHost: holdsSecret });
  if (!response.ok) {
    await discardBody(response);
    return { error: `HTTP ${response.status}: ${response.statusText}` };
  }
  // The pattern ends at `json`, so it needs the bare type without a charset.
  // `application/problem+json` is kept as it is, while `text/html` goes on to extraction.
  if (KEPT_AS_IT_IS.test(mediaType(response))) return { content: await readText(response) };
  // What an incognito chat reads is not told to a third party, nor is an address with a secret.
  const allowRemoteFallback = !task.incognito && !holdsSecret;
  const page = await extractFromResponse(response, { signal, allowRemoteFallback });
  return { content: page.markdownClean, title: page.title };
}
