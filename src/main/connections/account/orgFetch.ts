/*
 * Sends requests to the organization paths of the account service with the signed-in owner's
 * token. The token comes from `ensureFreshAccessToken`; a 401 leads to one refresh and one repeat,
 * and a request that fails without an answer becomes a `ServiceError`. `assertCurrent` is called
 * again after token work, since the owner may change during an await.
 */
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ensureFreshAccessToken, refreshAccessToken } from './accessToken.ts';
import { authServiceUrl } from './accountSettings.ts';

const log = createLogger('organization');

/**
 * Counted for each `send`, so a call that is repeated can take longer than this in all.
 */
const REQUEST_TIMEOUT_MS = 30_000;

export interface OrgFetchOptions {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
  /** Fails when the work no longer belongs to whoever is signed in. */
  assertCurrent?: () => void;
}

/** A request to the owner's organization. Null when signed out; a refusal is an answer like any other. */
export async function orgFetch(path: string, options: OrgFetchOptions = {}): Promise<Response | null> {
  const { assertCurrent } = options;
  assertCurrent?.();
  const accessToken = await ensureFreshAccessToken();
  // Getting the token may have waited for a refresh, so the check is made again before anything is
  // sent.
  assertCurrent?.();
  if (!accessToken) return null;
  try {
    const response = await send(path, accessToken, options);
    // Other refusals, such as 403 or 500, go back at once: a new token is tried only for a 401.
    if (response.status !== 401) return response;
    const renewed = await refreshAccessToken();
    assertCurrent?.();
    // Without a renewed token the caller gets the first 401 response.
    return renewed ? await send(path, renewed, options) : response;
  } catch (err) {
    log.warn({ err, path }, 'Organization request failed');
    throw new ServiceError(
      'INTERNAL_SERVER_ERROR',
      "Can't reach Tavrin. Check your connection and try again.",
      { cause: err },
    );
  }
}

async function send(
  path: string,
  accessToken: string,
  { method = 'GET', body, signal }: OrgFetchOptions,
): Promise<Response> {
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  return fetch(`${await authServiceUrl()}/v1/org${path}`, {
    method,
    headers: {
      Authorization: `Bearer ${accessToken}`,
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
}
