import { auth } from '@modelcontextprotocol/sdk/client/auth.js';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { createLogger } from '#main/log/index.ts';
import { needsReauth } from '../errors/errorFacts.ts';
import { orAborted } from '../lifetime.ts';
import { CONNECT_TIMEOUT_MS } from '../limits.ts';
import { DesktopOAuthProvider } from '../signIn/DesktopOAuthProvider.ts';
import { ReauthRequiredError } from '../signIn/reauthRequiredError.ts';
import type { RemoteConfig } from './remoteConfig.ts';
import {
  createRemoteTransport,
  initializeRemoteTransport,
  shouldAttemptSseFallback,
  type RemoteTransportSetup,
} from './remoteTransport.ts';
import { remoteFetch } from './remoteFetch.ts';
import { shakeHands, type Attempt } from './shakeHands.ts';

const log = createLogger('remote-connection');

/** Connects to a remote server with the stored sign-in; `refreshTokens` renews it first, good or not. */
export async function openRemoteClient(
  connectionId: string,
  config: RemoteConfig,
  refreshTokens: boolean,
  attempt: Attempt,
): Promise<Client> {
  const setup = await initializeRemoteTransport(connectionId, config, remoteFetch);
  const { oauthProvider, normalizingFetch, oauthClientSecret = '' } = setup;
  attempt.secrets.addValues({ oauthClientSecret });
  if (refreshTokens && DesktopOAuthProvider.hasRefreshToken(connectionId)) {
    const { resourceMetadataUrl } = oauthProvider;
    const renewal = auth(oauthProvider, {
      serverUrl: config.url,
      fetchFn: normalizingFetch,
      ...(resourceMetadataUrl && { resourceMetadataUrl }),
    });
    await orAborted(renewal, AbortSignal.any([attempt.signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]));
  }
  try {
    return await connectOver(setup, config, attempt);
  } catch (error) {
    // The stream of an older server hands on only the words of an error.
    const isRefused = oauthProvider.challenge !== undefined && needsReauth(error);
    throw isRefused ? new ReauthRequiredError(connectionId, oauthProvider.challenge) : error;
  }
}

async function connectOver(
  setup: RemoteTransportSetup,
  config: RemoteConfig,
  attempt: Attempt,
): Promise<Client> {
  const { oauthProvider, remoteTemplate, activeProto, transport } = setup;
  try {
    return await shakeHands(transport, attempt);
  } catch (error) {
    attempt.signal.throwIfAborted();
    if (!shouldAttemptSseFallback(config, remoteTemplate, activeProto, error, true)) throw error;
    log.info({ connectionId: oauthProvider.connectionId }, 'No Streamable HTTP — trying SSE');
    const older = createRemoteTransport(config.url, 'sse', oauthProvider, setup.normalizingFetch);
    try {
      return await shakeHands(older, attempt);
    } catch (sseError) {
      // A server that speaks neither failed the first way; only a sign-in says something about the second.
      throw needsReauth(sseError) ? sseError : error;
    }
  }
}
