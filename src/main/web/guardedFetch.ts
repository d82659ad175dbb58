/**
 * The one way to read an address that a stranger may have chosen: only the public web, redirect by redirect,
 * and never for longer or for more than the limits allow.
 */
import { isIP } from 'node:net';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import type { Dispatcher } from 'undici';
import { isForProxyToFind, isPrivateAddress, type Resolver } from '#main/lib/index.ts';
import { PrivateNetworkError, WebError } from './errors.ts';
import { connectionTo, resolveHost } from './network.ts';

const MAX_REDIRECTS = 8;
const REDIRECT_STATUSES: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);
/** Of one request, from looking up the name to the last byte. */
const TIMEOUT_MS = 30_000;
const MB = 1024 * 1024;
const MAX_DOWNLOAD_BYTES = 8 * MB;
const USER_AGENT = 'Tavrin/1.0 (URL Context Sync)';
const RETRY_WAIT_MS = 2000;
const MAX_RETRY_WAIT_MS = 10_000;

export interface FetchOptions {
  /** Only for an address that the owner gave. The limits of time and size still hold. */
  allowPrivateNetwork?: boolean | undefined;
  resolve?: Resolver;
  /** With `manual` a redirect is the answer, with `error` a failure. */
  redirect?: 'follow' | 'manual' | 'error';
  /** For an address that holds a secret: no redirect leads to another host, or from https to http. */
  stayOnHost?: boolean;
  signal?: AbortSignal | undefined;
  headers?: Record<string, string>;
  timeoutMs?: number;
  /** Of the body once it is unpacked. */
  maxBytes?: number;
}

/** Fails unless the address may be fetched. */
export async function assertPublicHttpUrl(url: string, resolve: Resolver = resolveHost): Promise<void> {
  await checkedAddresses(new URL(url), { resolve });
}

async function checkedAddresses(
  url: URL,
  { allowPrivateNetwork, resolve = resolveHost }: FetchOptions,
): Promise<string[]> {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    const message = `Only http:// and https:// URLs are supported, not ${url.protocol}`;
    throw new WebError('unsupported_address', message);
  }
  if (url.username || url.password) {
    throw new WebError('unsupported_address', 'An address with a sign-in written into it cannot be read.');
  }
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (!allowPrivateNetwork && /(^|\.)localhost\.?$/.test(host)) throw new PrivateNetworkError(url.href);
  const found = isIP(host) ? [host] : await resolve(host).catch((error: NodeJS.ErrnoException) => error);
  if (found instanceof Error) {
    if (isForProxyToFind(url, found)) return [];
    const message = `No site named ${host} was found. Check the address and the internet connection.`;
    throw new WebError('unreachable', message, { cause: found });
  }
  if (found.length === 0 || (!allowPrivateNetwork && found.some(isPrivateAddress))) {
    throw new PrivateNetworkError(url.href);
  }
  return found;
}

/** One guarded GET, whose redirect is not followed. Read or cancel the body: it holds the connection. */
export async function fetchOnce(url: string, options: FetchOptions = {}): Promise<Response> {
  const { timeoutMs = TIMEOUT_MS, maxBytes = MAX_DOWNLOAD_BYTES, headers } = options;
  const target = new URL(url);
  const limit = new AbortController();
  const signal = AbortSignal.any([limit.signal, ...(options.signal ? [options.signal] : [])]);
  let connection: Dispatcher | undefined;
  const timer = setTimeout(() => {
    const message = `The request timed out: the page was not complete after ${timeoutMs / 1000} seconds.`;
    limit.abort(new WebError('timed_out', message));
    hangUp();
  }, timeoutMs).unref();
  function hangUp(): void {
    clearTimeout(timer);
    void connection?.destroy();
  }
  function fail(error: unknown): never {
    hangUp();
    signal.throwIfAborted();
    throw error instanceof WebError ? error : unreachable(target, error);
  }

  try {
    connection = await connectionTo(await untilAborted(checkedAddresses(target, options), signal));
    const { fetch } = await import('undici');
    const answer = await fetch(target, {
      headers: { 'User-Agent': USER_AGENT, ...headers },
      redirect: options.redirect === 'error' ? 'error' : 'manual',
      dispatcher: connection,
      signal,
    });
    const body = answer.body && capped(answer.body as ReadableStream<Uint8Array>, maxBytes, hangUp, fail);
    if (!body) hangUp();
    const response = new Response(body, { headers: [...answer.headers] });
    // Not through the constructor, which refuses the status 999 of some sites and knows no address.
    const { status, statusText, ok } = answer;
    for (const [name, value] of Object.entries({ status, statusText, ok, url: target.href })) {
      Object.defineProperty(response, name, { value });
    }
    return response;
  } catch (error) {
    return fail(error);
  }
}

/** The system's look-up of a name cannot be aborted, only left behind. */
function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise, resolve, reject } = Promise.withResolvers<T>();
  const abort = () => reject(signal.reason);
  if (signal.aborted) abort();
  signal.addEventListener('abort', abort);
  void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  return promise;
}

function unreachable({ host }: URL, error: unknown): WebError {
  const cause = (error instanceof Error && error.cause instanceof Error ? error.cause : error) as
    | NodeJS.ErrnoException
    | undefined;
  const message = `The network connection to ${host} failed (${cause?.code ?? cause?.message}).`;
  return new WebError('unreachable', message, { cause });
}

/** Counts what arrives as it is unpacked, so that a small download cannot swell to fill the memory. */
function capped(
  body: ReadableStream<Uint8Array>,
  maxBytes: number,
  hangUp: () => void,
  fail: (error: unknown) => never,
): ReadableStream<Uint8Array> {
  const reader = body.getReader();
  const cancel = async () => {
    // A body that has failed already has nothing left to cancel.
    await reader.cancel().catch(() => {});
    hangUp();
  };
  let bytes = 0;
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      // A fast sender would otherwise keep the main thread to itself.
      await nextTurn();
      const { done, value } = await reader.read().catch(fail);
      if (done) {
        hangUp();
        return controller.close();
      }
      bytes += value.byteLength;
      if (bytes <= maxBytes) return controller.enqueue(value);
      await cancel();
      const message = `The page is larger than ${maxBytes / MB} MB, so it was not read. Try a smaller page.`;
      throw new WebError('too_large', message);
    },
    cancel,
  });
}

export const discardBody = async (response: Response): Promise<void> =>
  response.body?.cancel().catch(() => {});

/**
 * A guarded GET that follows redirects, each under the same guard; `url` of the answer is where they ended.
 * Read or cancel the body: reading fails with a `WebError` when it takes too long or grows too large.
 */
export async function fetchWithTimeout(url: string, options: FetchOptions = {}): Promise<Response> {
  let current = url;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const response = await fetchOnce(current, options);
    const location = response.headers.get('location');
    if (options.redirect === 'manual' || !REDIRECT_STATUSES.has(response.status) || !location)
      return response;
    await discardBody(response);
    const next = URL.parse(location, current);
    if (!next)
      throw new WebError('unsupported_address', 'The page redirects to something that is no address.');
    if (options.stayOnHost && leavesHost(new URL(current), next)) {
      // Not named: the secret may be a part of it, in a form that is not masked.
      const message = 'The page redirects to another site, which is not approved for the saved credential.';
      throw new WebError('unsupported_address', message);
    }
    current = next.href;
  }
  throw new WebError('too_many_redirects', `Too many redirects fetching ${new URL(url).host}`);
}

const leavesHost = (from: URL, to: URL): boolean =>
  to.hostname !== from.hostname || (from.protocol === 'https:' && to.protocol !== 'https:');

/** Asks a second time when the site wants fewer requests. */
export async function fetchWithRetry(url: string, options: FetchOptions = {}): Promise<Response> {
  const response = await fetchWithTimeout(url, options);
  if (response.status !== 429) return response;
  await discardBody(response);
  await wait(retryWaitMs(response.headers.get('retry-after')), undefined, { signal: options.signal });
  return fetchWithTimeout(url, options);
}

/** The header holds seconds or a date. */
export function retryWaitMs(retryAfter: string | null): number {
  if (!retryAfter) return RETRY_WAIT_MS;
  const ms = /^[\d.]+$/.test(retryAfter) ? Number(retryAfter) * 1000 : Date.parse(retryAfter) - Date.now();
  return Number.isNaN(ms) ? RETRY_WAIT_MS : Math.min(Math.max(ms, 0), MAX_RETRY_WAIT_MS);
}
