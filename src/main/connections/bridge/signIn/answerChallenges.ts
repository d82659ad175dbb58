import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { DesktopOAuthProvider } from './DesktopOAuthProvider.ts';
import { ReauthRequiredError } from './reauthRequiredError.ts';

const JUST_RENEWED_MS = 60_000;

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
