/*
 * Builds the client transport for a remote MCP server, together with the OAuth provider and the
 * wrapped fetch that the transport works with. Setup goes from the catalog template to the
 * provider, then to the fetch around it, and last to the transport; all of them are handed back,
 * so a caller can build a second transport from the same pieces. The provider is also shared
 * state: the fetch wrapper records on it why a token renewal failed. If the first protocol fails,
 * a separate check decides whether SSE is worth an attempt.
 */
import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { readSignInClient } from '../../authorization/signInClient.ts';
import { needsReauth } from '../errors/errorFacts.ts';
import { answerChallenges } from '../signIn/answerChallenges.ts';
import { DesktopOAuthProvider, type OAuthProviderOptions } from '../signIn/DesktopOAuthProvider.ts';
import { resolveOAuthCredentials, type OAuthClient } from '../signIn/oauthClients.ts';
import { resolveRemoteTemplate, shouldUseDeepLink, type RemoteConfig } from './remoteConfig.ts';

export type RemoteProtocol = 'streamable-http' | 'sse';
export type RemoteTransport = StreamableHTTPClientTransport | SSEClientTransport;

export interface RemoteTransportSetup {
  transport: RemoteTransport;
  oauthProvider: DesktopOAuthProvider;
  remoteTemplate: IntegrationTemplate | null;
  oauthClientSecret: string | undefined;
  /**
   * The same function that the transport was given. A replacement transport built with it keeps
   * reporting failed renewals to the same `oauthProvider`.
   */
  normalizingFetch: FetchLike;
  activeProto: RemoteProtocol;
}

/** Prepares the way to a remote server with the stored sign-in. Nothing is sent yet. */
export async function initializeRemoteTransport(
  connectionId: string,
  config: RemoteConfig,
  fetchFn: FetchLike,
): Promise<RemoteTransportSetup> {
  const remoteTemplate = resolveRemoteTemplate(config);
  const oauthProvider = await createOAuthProvider(connectionId, config, { interactive: false });
  // The order matters: the inner wrapper sits directly on `fetchFn`, so it sees the plain status
  // or the thrown error before `answerChallenges` deals with the response.
  const normalizingFetch = answerChallenges(noteRefreshFailures(fetchFn, oauthProvider), oauthProvider);
  const activeProto = remoteTemplate?.remoteProtocol ?? 'streamable-http';
  return {
    transport: createRemoteTransport(config.url, activeProto, oauthProvider, normalizingFetch),
    oauthProvider,
    remoteTemplate,
    oauthClientSecret: clientOf(connectionId, config).clientSecret,
    normalizingFetch,
    activeProto,
  };
}

export function createOAuthProvider(
  connectionId: string,
  config: RemoteConfig,
  mode: Pick<OAuthProviderOptions, 'interactive' | 'signInAnew'>,
): Promise<DesktopOAuthProvider> {
  const remoteTemplate = resolveRemoteTemplate(config);
  // The two sources are not merged. A stored client replaces the catalog's as a whole, so one
  // stored with an id alone leaves the secret undefined, even where the integration has one.
  const { clientId, clientSecret } = clientOf(connectionId, config);
  return DesktopOAuthProvider.create({
    connectionId,
    serverUrl: config.url,
    preRegisteredClientId: clientId,
    preRegisteredClientSecret: clientSecret,
    callbackPort: remoteTemplate?.oauthCallbackPort ?? 0,
    oauthRedirectUrl: remoteTemplate?.oauthRedirectUrl,
    clientMetadataUrl: remoteTemplate?.clientMetadataUrl,
    useDeepLink: shouldUseDeepLink(remoteTemplate),
    ...mode,
  });
}

/** The owner's own where they brought one, else what the catalog and this build know. */
const clientOf = (
  connectionId: string,
  { integrationId, oauthClientId }: RemoteConfig,
): Partial<OAuthClient> =>
  readSignInClient(connectionId) ?? {
    ...(oauthClientId && { clientId: oauthClientId }),
    ...(integrationId && { clientSecret: resolveOAuthCredentials(integrationId)?.clientSecret }),
  };

export function createRemoteTransport(
  url: string,
  protocol: RemoteProtocol,
  authProvider: DesktopOAuthProvider,
  fetchFn: FetchLike,
): RemoteTransport {
  // Both classes take the same arguments here, so the protocol decides nothing but the class. A
  // bad address throws before any transport exists.
  const Transport = protocol === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport;
  return new Transport(parseRemoteUrl(url), { authProvider, fetch: fetchFn });
}

/** Older servers speak SSE only. The catalog knows its servers; a server that wants a sign-in has answered. */
export function shouldAttemptSseFallback(
  config: ConnectionConfig,
  remoteTemplate: IntegrationTemplate | null,
  activeProto: RemoteProtocol,
  error: unknown,
  hasOAuthProvider: boolean,
): boolean {
  // All conditions must hold. A server without a template that fails over streamable HTTP with an
  // ordinary error gets the second attempt; an `UnauthorizedError` does not, since another
  // protocol would not supply the sign-in. The check of `activeProto` also keeps a failed SSE
  // attempt from leading to another one.
  return (
    config.transport === 'remote' &&
    !remoteTemplate &&
    activeProto === 'streamable-http' &&
    hasOAuthProvider &&
    !(error instanceof UnauthorizedError) &&
    !needsReauth(error)
  );
}

export function parseRemoteUrl(text: string): URL {
  // `URL.parse` gives null for unreadable text instead of throwing, so that case and a foreign
  // scheme such as `file:` end in the same error.
  const url = URL.parse(text.trim());
  if (url?.protocol === 'https:' || url?.protocol === 'http:') return url;
  throw new Error('The address of this server is no web address. It begins with https://.');
}

/**
 * The client library takes every renewal that fails for a missing sign-in. A sign-in server that is down or
 * out of reach has refused nobody: the provider must know, or the owner would be asked to sign in again.
 */
function noteRefreshFailures(fetchFn: FetchLike, provider: DesktopOAuthProvider): FetchLike {
  return async (url, init) => {
    // Only a renewal counts. The exchange of an authorization code is also a form post, but its
    // `grant_type` differs, so it passes through untouched.
    const isRefresh =
      init?.body instanceof URLSearchParams && init.body.get('grant_type') === 'refresh_token';
    if (!isRefresh) return fetchFn(url, init);
    // Cleared before each renewal, so an earlier outage is not blamed for a later refusal.
    provider.refreshFailure = null;
    try {
      const response = await fetchFn(url, init);
      // A 503 or 429 is noted as a failure of the server; a 400 leaves null, which marks a real
      // refusal. The body is not read here, because the library still needs it.
      if (response.status >= 500 || response.status === 429) {
        provider.refreshFailure = new Error(`The sign-in server answered with status ${response.status}`);
      }
      return response;
    } catch (error) {
      // The provider gets a readable error with the original as its cause, while the caller still
      // receives the original.
      provider.refreshFailure = new Error('The sign-in server could not be reached', { cause: error });
      throw error;
    }
  };
}
