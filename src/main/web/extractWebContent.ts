import { createLogger } from '#main/log/index.ts';
import { WebError } from './errors.ts';
import { assertPublicHttpUrl, discardBody, fetchWithTimeout } from './guardedFetch.ts';
import { readInWorker, type ReadPage } from './page/pageReaders.ts';
import { assertSuccess, mediaType, readText } from './readText.ts';

const log = createLogger('web-content');

/** Characters of a page that are read. */
const MAX_BODY_BYTES = 2_000_000;
const READER_URL = 'https://r.jina.ai/';
const READER_TIMEOUT_MS = 20_000;
const TEXT_TYPE = /^$|^text\/|[/+](?:xml|json|javascript)$/;

export interface WebPageContent extends Omit<ReadPage, 'isIncomplete'> {
  /** Whether the page was converted here or by the remote reader. */
  strategy: 'turndown' | 'jina';
}

export interface ExtractionOptions {
  /** Also keeps the address from the remote reader. */
  allowPrivateNetwork?: boolean;
  allowRemoteFallback?: boolean;
  signal?: AbortSignal | undefined;
}

/** The main content of a page as Markdown. Fetches the page unless it is given; fails with a `WebError`. */
export async function extractWebContent(
  url: string,
  html?: string,
  options: ExtractionOptions = {},
): Promise<WebPageContent> {
  if (html === undefined) return extractFromResponse(await fetchWithTimeout(url, options), options);

  const job = { html: html.slice(0, MAX_BODY_BYTES), url };
  const { isIncomplete, ...local } = await readInWorker(job, options.signal);
  const remote = isIncomplete ? await askRemoteReader(url, options) : undefined;
  if (!remote) return { ...local, strategy: 'turndown' };
  const title = remote.title === 'Untitled' ? local.title : remote.title;
  return { ...remote, title, description: local.description };
}

/** As `extractWebContent()`, for whoever has fetched the page already and looked at its headers. */
export async function extractFromResponse(
  response: Response,
  options: ExtractionOptions = {},
): Promise<WebPageContent> {
  await assertSuccess(response);
  const type = mediaType(response);
  if (TEXT_TYPE.test(type)) return extractWebContent(response.url, await readText(response), options);

  await discardBody(response);
  const remote = type === 'application/pdf' ? await askRemoteReader(response.url, options) : undefined;
  if (remote) return remote;
  throw new WebError('unreadable', `The address holds a file (${type}), not a page that can be read.`);
}

/** A service that runs a page's scripts. Undefined when it may not be asked or does not help. */
async function askRemoteReader(
  url: string,
  { allowPrivateNetwork, allowRemoteFallback, signal }: ExtractionOptions,
): Promise<WebPageContent | undefined> {
  if (allowPrivateNetwork || allowRemoteFallback === false) return undefined;
  try {
    // A page that was handed in has not passed the guard.
    await assertPublicHttpUrl(url);
    const response = await fetchWithTimeout((process.env.TAVRIN_READER_URL || READER_URL) + url, {
      headers: { Accept: 'text/plain', 'User-Agent': 'Tavrin/1.0' },
      timeoutMs: READER_TIMEOUT_MS,
      signal,
    });
    await assertSuccess(response);
    const markdown = (await readText(response)).slice(0, MAX_BODY_BYTES);
    const { isIncomplete: _, ...page } = await readInWorker({ markdown }, signal);
    const title = /^Title:(.*)$/m.exec(markdown)?.[1]?.trim() || 'Untitled';
    return page.wordCount > 0 ? { ...page, title, strategy: 'jina' } : undefined;
  } catch (err) {
    signal?.throwIfAborted();
    log.debug({ err }, 'The remote reader did not help');
    return undefined;
  }
}
