/*
 * Builds and sends form-encoded POST requests for OAuth; a client that identifies itself by HTTP
 * Basic passes the result of `basicAuthorization` as `headers` to `postForm`.
 */
import type { OAuthClient } from '../bridge/signIn/oauthClients.ts';

const REQUEST_TIMEOUT_MS = 30_000;

export interface FormOptions {
  headers?: Record<string, string>;
  timeoutMs?: number;
}

export const basicAuthorization = ({ clientId, clientSecret }: OAuthClient) => ({
  Authorization: `Basic ${Buffer.from(`${clientId}:${clientSecret}`).toString('base64')}`,
});

/** One request to an OAuth endpoint. */
export function postForm(
  url: string,
  fields: Record<string, string>,
  { headers, timeoutMs = REQUEST_TIMEOUT_MS }: FormOptions = {},
): Promise<Response> {
  // The caller's headers are spread last, so they win over the defaults. A 400 answer still
  // resolves, while a network failure or the timeout rejects.
  return fetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/x-www-form-urlencoded',
      Accept: 'application/json',
      ...headers,
    },
    body: new URLSearchParams(fields).toString(),
    signal: AbortSignal.timeout(timeoutMs),
  });
}
