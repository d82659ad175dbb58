import { request } from 'node:https';
import { agentForStranger } from '../net/companyProxy.ts';
import { isPrivateAddress, lookUpWith, resolveAll, type Resolver } from '../net/publicAddress.ts';
import { safeUrlShape } from './unsubscribeMethod.ts';

export type OneClickOutcome = { ok: true } | { ok: false; error: string };

interface Post {
  url: string;
  /** Gives the addresses of a host, and fails for those that may not be reached. */
  judge: Resolver;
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
  const judge: Resolver = async (host) => {
    const addresses = await resolve(host).catch(() => []);
    if (addresses.length === 0) throw Object.assign(new Error(NOT_FOUND), { code: 'ENOTFOUND' });
    if (addresses.some(isPrivateAddress)) throw new Error(PRIVATE_TARGET);
    return addresses;
  };
  try {
    const status = await post({ url, judge, body: 'List-Unsubscribe=One-Click', timeoutMs });
    if (status >= 200 && status < 300) return { ok: true };
    return { ok: false, error: `The sender's unsubscribe page answered ${status}.` };
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return { ok: false, error: message || 'The unsubscribe link could not be reached.' };
  }
}

/** Follows no redirect: it would have to be checked all over. */
async function httpsPost({ url, judge, body, timeoutMs }: Post): Promise<number> {
  const agent = await agentForStranger(new URL(url), judge);
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(timeoutMs);
    const headers = {
      'Content-Type': 'application/x-www-form-urlencoded',
      'Content-Length': Buffer.byteLength(body),
    };
    // The addresses that were judged are those that it connects to.
    request(url, { method: 'POST', headers, lookup: lookUpWith(judge), signal, agent }, (response) => {
      response.destroy();
      resolve(response.statusCode ?? 0);
    })
      .on('error', (error) =>
        reject(signal.aborted ? new Error('The unsubscribe page took too long to answer.') : error),
      )
      .end(body);
  });
}
