import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { createLogger } from '#main/log/index.ts';
import {
  deleteConnectionCredential,
  getConnectionCredential,
  storeConnectionCredential,
} from '../../vault/connectionCredentials.ts';
import type { DesktopOAuthProvider } from './DesktopOAuthProvider.ts';
import { ReauthRequiredError, type Challenge } from './reauthRequiredError.ts';

const log = createLogger('mcp-oauth');

const CHALLENGE_KEY = '__oauth_challenge__';
const JUST_RENEWED_MS = 60_000;

/** A server that refused a call may accept the next handshake all the same: only a sign-in settles this. */
export function rememberChallenge({ connectionId, challenge }: ReauthRequiredError): void {
  const earlier = pendingChallenge(connectionId);
  const merged = { ...earlier, ...challenge, scope: joinScopes(earlier?.scope, challenge.scope) };
  try {
    storeConnectionCredential(connectionId, CHALLENGE_KEY, JSON.stringify(merged));
  } catch (err) {
    log.warn({ err, connectionId }, 'What the server asked for could not be remembered');
  }
}

export const pendingChallenge = (connectionId: string): Challenge | null =>
  JSON.parse(getConnectionCredential(connectionId, CHALLENGE_KEY) ?? 'null') as Challenge | null;

export const forgetChallenge = (connectionId: string): void =>
  deleteConnectionCredential(connectionId, CHALLENGE_KEY);

export const joinScopes = (...scopes: (string | undefined)[]): string | undefined =>
  [...new Set(scopes.flatMap((scope) => scope?.split(' ') ?? []).filter(Boolean))].join(' ') || undefined;

/**
 * For the requests to the server itself. The client library gets to see a refusal only when renewing the
 * tokens may help; by itself it would renew them for ever, or for a scope that no renewal gives.
 */
export function answerChallenges(fetchFn: FetchLike, provider: DesktopOAuthProvider): FetchLike {
  const fetchChecked = async (
    url: string | URL,
    init: RequestInit | undefined,
    isRepeat: boolean,
  ): Promise<Response> => {
    const response = await fetchFn(url, init);
    const headers = new Headers(init?.headers);
    const isMessage = typeof init?.body === 'string' && init.body.includes('"jsonrpc"');
    if (!isMessage && headers.get('accept') !== 'text/event-stream') return response;
    const { scope, resourceMetadataUrl, error } = extractWWWAuthenticateParams(response);
    const lacksScope = response.status === 403 && error === 'insufficient_scope';
    if (response.status !== 401 && !lacksScope) {
      if (response.ok) provider.untriedSince = null;
      return response;
    }

    const tokens = provider.tokens();
    if (tokens && !isRepeat && headers.get('authorization') !== `Bearer ${tokens.access_token}`) {
      // Another request has renewed them meanwhile.
      await response.body?.cancel();
      headers.set('authorization', `Bearer ${tokens.access_token}`);
      return fetchChecked(url, { ...init, headers }, true);
    }
    provider.challenge = {
      scope,
      ...(resourceMetadataUrl && { resourceMetadataUrl: resourceMetadataUrl.href }),
    };
    const isJustRenewed = Date.now() - (provider.untriedSince ?? -Infinity) < JUST_RENEWED_MS;
    if (!lacksScope && tokens?.refresh_token && !isJustRenewed) return response;
    await response.body?.cancel();
    throw new ReauthRequiredError(provider.connectionId, provider.challenge);
  };
  return (url, init) => fetchChecked(url, init, false);
}
