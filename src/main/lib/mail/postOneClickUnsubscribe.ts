import { request } from 'node:https';
import type { LookupFunction } from 'node:net';
import { isPrivateAddress, lookUpWith, resolveAll, type Resolver } from '../net/publicAddress.ts';
import { safeUrlShape } from './unsubscribeMethod.ts';

export type OneClickOutcome = { ok: true } | { ok: false; error: string };

interface Post {
  url: string;
  lookup: LookupFunction;
  body: string;
  timeoutMs: number;
}

export interface OneClickOptions {
  resolve?: Resolver;
  /** Answers with the status code. */
  post?: (post: Post) => Promise<number>;
  timeoutMs?: number;
}

const NOT_FOUND = "The unsubscribe link's host could not be found.";
const PRIVATE_TARGET = 'The unsubscribe link leads to a private or local network.';

/** Leaves a mailing list by its one-click link, which may lead nowhere but to the public web. */
export async function postOneClickUnsubscribe(
  url: string,
  { resolve = resolveAll, post = httpsPost, timeoutMs = 10_000 }: OneClickOptions = {},
): Promise<OneClickOutcome> {
  if (!safeUrlShape(url)) return { ok: false, error: 'The unsubscribe link is not a public https address.' };
  const guard = guardedLookup(resolve);
  try {
    const status = await post({
      url,
      lookup: guard.lookup,
      body: 'List-Unsubscribe=One-Click',
      timeoutMs,
    });
    if (status >= 200 && status < 300) return { ok: true };
    return { ok: false, error: `The sender's unsubscribe page answered ${status}.` };
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return {
      ok: false,
      error: guard.refusal() || message || 'The unsubscribe link could not be reached.',
    };
  }
}

/** Stands in for the client's own: the addresses that were checked are those that it connects to. */
function guardedLookup(resolve: Resolver) {
  let refusal = '';
  const find = async (host: string) => {
    const addresses = await resolve(host).catch(() => []);
    if (addresses.length === 0) refusal = NOT_FOUND;
    else if (addresses.some(isPrivateAddress)) refusal = PRIVATE_TARGET;
    if (refusal) throw Object.assign(new Error(refusal), { code: 'ENOTFOUND' });
    return addresses;
  };
  return { lookup: lookUpWith(find), refusal: () => refusal };
}

/** Follows no redirect: it would have to be checked all over. */
function httpsPost({ url, lookup: guarded, body, timeoutMs }: Post): Promise<number> {
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(timeoutMs);
    const headers = {
      'Content-Type': 'application/x-www-form-urlencoded',
      'Content-Length': Buffer.byteLength(body),
    };
    // Its own connection: one that is kept open was not looked up here.
    request(url, { method: 'POST', headers, lookup: guarded, signal, agent: false }, (response) => {
      response.destroy();
      resolve(response.statusCode ?? 0);
    })
      .on('error', (error) =>
        reject(signal.aborted ? new Error('The unsubscribe page took too long to answer.') : error),
      )
      .end(body);
  });
}
